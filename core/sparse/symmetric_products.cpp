// Drivers of the products of a sparse matrix with its own transpose, over the kernels that work some rows of the upper
// triangle.
#include <algorithm>

#include "core/sparse/outer_factors.h"
#include "sparse/kernels.h"

namespace zelk::ZELK_WIDTH {

#define PASS ZELK_CORE_ARGUMENTS

// Null values are fine as long as no row has entries, so an empty matrix doesn't count as lacking
// them. If there are values, the loop ends before its first round.
template <class T> static bool lacks_values(index_t rows, const csr_arrays<T> &m) {
  for (index_t i = 0; i < rows && !m.values; ++i) {
    if (m.rows_start[i] < m.rows_end[i]) return true;
  }
  return false;
}

// B with all its entries, from one triangle.
template <class T> struct middle_factor {
  // Points into the arrays below, with base 0. Set by the last step of expand, so it can be used
  // only once that has returned success.
  csr_arrays<T> matrix;
  sparse_matrix_data arrays = {};

  // Entries on the other side of the diagonal are skipped, so b may store both triangles and just
  // the one named by `fill` counts. Both passes of expand go through here: if their conditions
  // differed, the counts would no longer fit what is added.
  template <class Visit> static void visit_triangle(const sparse_matrix_data &b, int32_t fill, const Visit &visit) {
    for (index_t i = 0; i < b.rows; ++i) {
      each_entry(b, i, [&](index_t j, index_t p) {
        if (fill == sparse_lower ? j <= i : j >= i) visit(i, j, p);
      });
    }
  }

  // An entry is a block of size x size elements. `mirrored` ones lie on the other side of the diagonal; of those on it,
  // the elements on the other side are the mirrored ones.
  static void put_entry(const T *from, T *to, index_t size, const sparse_descr &descr, bool by_columns,
                        bool on_diagonal, bool mirrored, bool conjugated) {
    // In blocks stored by columns, the indices below have row and column swapped, so the side that
    // is stored swaps as well.
    const bool hermitian = descr.type == sparse_hermitian, lower = (descr.fill == sparse_lower) != by_columns;
    for (index_t i = 0; i < size; ++i) {
      for (index_t j = 0; j < size; ++j) {
        // For a 2 x 2 block on the diagonal of a lower triangle, stored by rows, element (0, 1)
        // turns and is read from from[1 * 2 + 0], which is element (1, 0). Element (1, 0) itself
        // is read where it stands. A mirrored block is turned as a whole.
        const bool turns = mirrored || (on_diagonal && i != j && lower == (i < j));
        T x = load<T>(from + (turns ? int64_t(j) * size + i : int64_t(i) * size + j));
        if constexpr (is_complex<T>) {
          // The diagonal of a Hermitian matrix is real, so an imaginary part stored there must not
          // reach the product.
          if (hermitian && on_diagonal && i == j) x.im = 0;
        }
        // Two conjugations cancel: a turned element of a Hermitian matrix needs one, a conjugated
        // product needs another.
        to[int64_t(i) * size + j] = conjugated != (turns && hermitian) ? conjugate(x) : x;
      }
    }
  }

  // Counts the entries of the full rows, turns the counts into starts, then fills. On failure,
  // what was made so far stays in `arrays` for the destructor to free.
  sparse_status expand(const sparse_matrix_data &b, const sparse_descr &descr, bool conjugated) {
    const index_t n = b.rows;
    const size_t area = entry_values(b);
    // One place more than row pointers need. For two rows with 2 and 1 entries, counting gives {0,
    // 0, 2, 1} and the pointers are {0, 0, 2, 3}. Filling moves start[i + 1] from the start of row
    // i to its end, which leaves {0, 2, 3, 3}, where row i lies between start[i] and start[i + 1].
    auto *start = arrays.rows_start = allocate_zeros<index_t>(n + 2);
    if (!start) return sparse_alloc_failed;
    // The starts move on while rows are filled, from one place further on.
    visit_triangle(b, descr.fill, [&](index_t i, index_t j, index_t) {
      ++start[i + 2];
      if (i != j) ++start[j + 2];
    });
    if (!counts_to_pointers(n, 0, start + 1)) return sparse_not_supported;
    arrays.col_indx = allocate_array<index_t>(start[n + 1]);
    if (!arrays.col_indx) return sparse_alloc_failed;
    T *to = nullptr;
    // Without values b gives its pattern alone, and matrix.values stays null.
    if (b.values) {
      arrays.values = to = allocate_array<T>(start[n + 1] * area);
      if (!to) return sparse_alloc_failed;
    }
    const auto add = [&](index_t i, index_t j, index_t p, bool mirrored) {
      const index_t at = start[i + 1]++;
      arrays.col_indx[at] = j;
      if (to)
        put_entry(static_cast<const T *>(b.values) + p * area, to + at * area, b.block_size, descr, b.block_col_major,
                  i == j, mirrored, conjugated);
    };
    // An entry off the diagonal goes into two rows, one on it into a single row. As rows are
    // visited in ascending order, the mirrored entries of a row come with ascending columns:
    // before its own ones for an upper triangle, after them for a lower one.
    visit_triangle(b, descr.fill, [&](index_t i, index_t j, index_t p) {
      add(i, j, p, false);
      if (i != j) add(j, i, p, true);
    });
    matrix = {0, to, arrays.col_indx, start, start + 1};
    return sparse_success;
  }

  // `matrix` points into these arrays, so the object must outlive the kernels that read it.
  ~middle_factor() { free_arrays(arrays); }
};

// ---- the stages ----

// Work arrays of the kernels: as many entries as the larger dimension has. Those of the row between two products are
// only touched as far as the widest one goes.
template <class T> struct work_arrays {
  // start_pass sets marker and skip; mid_cols and mid_values are never set here.
  index_t *marker, *mid_cols, *skip;
  T *mid_values;
  index_t n;

  // Failures show up in complete(), which has to be asked before use. syrk passes an area of 0,
  // and complete() still wants a pointer then, so allocate_array must not answer a request for no
  // elements with null.
  work_arrays(index_t n, int64_t area) : n(n) {
    marker = allocate_array<index_t>(n);
    mid_cols = allocate_array<index_t>(n);
    skip = allocate_array<index_t>(n);
    mid_values = allocate_array<T>(n * area);
  }
  bool complete() const { return marker && mid_cols && skip && mid_values; }
  // Counting and filling share these arrays, so both begin with this instead of what the other
  // pass left.
  void start_pass() {
    std::fill_n(marker, n, -1);
    std::fill_n(skip, n, 0);
  }
  ~work_arrays() {
    release(marker);
    release(mid_cols);
    release(skip);
    release(mid_values);
  }
};

// C's arrays, of which a failed call releases those that it has made.
struct result_arrays {
  // These point to the caller's own pointers. Null behind col_indx or values asks run_stages to
  // make the array; otherwise the one that is there gets used.
  index_t base;
  void **values;
  index_t **col_indx, **rows_start;
};

// count(work, counts, products) and fill(work, values, columns_present) work all rows. An entry has `area` elements,
// one of the row between two products `mid_area`.
template <class T, class Count, class Fill>
static sparse_status run_stages(int32_t request, index_t n, index_t k, int64_t area, int64_t mid_area,
                                const result_arrays &c, const Count &count, const Fill &fill) {
  if (request < sparse_full_product || request > sparse_finalize_structure) return sparse_invalid_value;
  // A request that continues a count takes the row pointers from the caller instead of counting
  // again.
  const bool counts = !continues_count(request), with_values = !structure_only(request);
  // Noted before anything is allocated: afterwards a pointer no longer tells whether the caller or
  // this call made the array.
  const bool columns_present = *c.col_indx, values_present = *c.values;
  work_arrays<T> work(std::max(n, k), mid_area);
  if (!work.complete()) return sparse_alloc_failed;

  // The caller gets row pointers only once they are complete. If this stage fails, both arrays are
  // released and *c.rows_start stays as it was.
  if (counts) {
    auto *pointers = allocate_zeros<index_t>(n + 1);
    auto *products = allocate_zeros<int64_t>(n + 1);
    sparse_status status = pointers && products ? sparse_success : sparse_alloc_failed;
    if (!status) {
      work.start_pass();
      count(work, pointers, products);
      if (!counts_to_pointers(n, c.base, pointers)) status = sparse_not_supported;
    }
    release(products);
    if (status) {
      release(pointers);
      return status;
    }
    *c.rows_start = pointers;
  }
  if (request == sparse_count) return sparse_success;

  // The last pointer includes the base: with c.base 1 and a last pointer of 6 there are 5 entries.
  // As a size_t it keeps the sizes in bytes below from being worked out in index_t.
  const size_t nnz = (*c.rows_start)[n] - c.base;
  if (!columns_present) *c.col_indx = allocate_array<index_t>(nnz);
  if (!values_present && with_values) *c.values = allocate(nnz * area * sizeof(T));
  // Takes back just what this call made; arrays from the caller or from an earlier count stay.
  if (!*c.col_indx || (!*c.values && with_values)) {
    if (!columns_present) release(*c.col_indx);
    if (!values_present) release(*c.values);
    if (counts) release(*c.rows_start);
    return sparse_alloc_failed;
  }
  work.start_pass();
  fill(work, static_cast<T *>(*c.values), columns_present);
  return sparse_success;
}

// Prepares the two factors, then counts and fills through run_stages. No row lies between two
// products here, hence the mid_area of 0. Blocks are counted by the same kernel as numbers, since
// the pattern is one of whole blocks.
template <class T> static sparse_status syrk(int32_t request, int32_t operation, index_t rows, index_t cols,
                                             const csr_arrays<T> &a, const csr_arrays<T> &t, const result_arrays &c,
                                             const block_form &blocks) {
  using kernels = row_kernels<T>;
  if (structure_only(request)) return sparse_not_supported;
  // Counting goes by the pattern, so values may still be missing then.
  if (request != sparse_count && (lacks_values(rows, a) || lacks_values(cols, t))) return sparse_internal_error;
  outer_factors<T> f;
  f.block_size = blocks.size;
  f.block_col_major = blocks.a_by_columns;
  if (sparse_status status = f.prepare(operation, rows, cols, a, t)) return status;
  if (sparse_status status = f.add_up_repeated()) return status;
  return run_stages<T>(
      request, f.n, f.k, blocks.area(), 0, c,
      [&](const work_arrays<T> &work, index_t *counts, int64_t *products) {
        kernels::count_syrk(work.marker, work.skip, 0, f.n, PASS(f.left), PASS(f.right), counts, products);
      },
      [&](const work_arrays<T> &work, T *values, bool) {
        if (blocks.size > 1)
          block_row_kernels<T>::syrk[blocks.a_by_columns](work.marker, work.skip, 0, f.n, PASS(f.left), PASS(f.right),
                                                          c.base, values, *c.col_indx, *c.rows_start, blocks.size);
        else
          kernels::syrk(work.marker, work.skip, 0, f.n, PASS(f.left), PASS(f.right), c.base, values, *c.col_indx,
                        *c.rows_start);
        // The kernels have then computed the conjugate of C. All elements have to be turned, not
        // just one per entry: 5 blocks of 2 x 2 are 20.
        if (f.conjugated) conjugate_all(((*c.rows_start)[f.n] - c.base) * blocks.area(), values);
      });
}

// Works as syrk does, with B spread out to both triangles in between. `middle` stays alive until
// run_stages returns, as both callbacks read its arrays.
template <class T> static sparse_status sypr(int32_t request, int32_t operation, index_t rows, index_t cols,
                                             const csr_arrays<T> &a, const csr_arrays<T> &t, const sparse_descr &descr,
                                             const sparse_matrix_data &b, const result_arrays &c,
                                             const block_form &blocks) {
  using kernels = row_kernels<T>;
  // The other requests go by the pattern, so null values do no harm there.
  const bool needs_values = request == sparse_full_product || request == sparse_finalize;
  if (needs_values && (lacks_values(rows, a) || lacks_values(cols, t) || lacks(sparse_csr, b, b.values)))
    return sparse_internal_error;
  outer_factors<T> f;
  f.block_size = blocks.size;
  f.block_col_major = blocks.a_by_columns;
  if (sparse_status status = f.prepare(operation, rows, cols, a, t)) return status;
  // The inner dimension f.k depends on the operation, so it is known only after prepare.
  if (b.rows != f.k || b.cols != f.k) return sparse_invalid_value;
  middle_factor<T> middle;
  // With f.conjugated the whole product is computed conjugated, so B has to go in conjugated too;
  // the end of the fill turns the result back.
  if (sparse_status status = middle.expand(b, descr, f.conjugated)) return status;
  return run_stages<T>(
      request, f.n, f.k, blocks.area(), blocks.area(), c,
      [&](const work_arrays<T> &work, index_t *counts, int64_t *products) {
        kernels::count_sypr(work.marker, work.mid_cols, work.skip, 0, f.n, PASS(f.left), PASS(middle.matrix),
                            PASS(f.right), counts, products);
      },
      [&](const work_arrays<T> &work, T *values, bool columns_present) {
        const bool structure = structure_only(request);
        // A caller who asks for the structure and brings the columns already has them, so nothing
        // is written.
        if (structure && columns_present) return;
        // Requests for the structure take the kernel for numbers whatever the block size, as they
        // place whole blocks.
        if (!structure && blocks.size > 1) {
          block_row_kernels<T>::sypr[blocks.a_by_columns][blocks.b_by_columns][columns_present](
              work.marker, work.mid_cols, work.mid_values, work.skip, 0, f.n, PASS(f.left), PASS(middle.matrix),
              PASS(f.right), c.base, values, *c.col_indx, *c.rows_start, blocks.size);
        } else {
          const auto fill = structure ? kernels::sypr_pattern : columns_present ? kernels::sypr_values : kernels::sypr;
          fill(work.marker, work.mid_cols, work.mid_values, work.skip, 0, f.n, 0, PASS(f.left), PASS(middle.matrix),
               PASS(f.right), c.base, values, *c.col_indx, *c.rows_start);
        }
        // For the structure alone there are no values to turn, and the pointer may be null.
        if (f.conjugated && !structure) conjugate_all(((*c.rows_start)[f.n] - c.base) * blocks.area(), values);
      });
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define GROUPS ZELK_CORE_GROUPS(a, t)

// The last arguments of each function are those that only BSR has.
#define SYRK(letter, T, format, blocks, ...)                                                                           \
  sparse_status ZELK_CORE_SPARSE(letter##_##format##__g_n_syrk)(                                                       \
      int32_t request, int32_t operation, index_t rows, index_t cols, GROUPS, index_t c_base, void **c_values,         \
      index_t **c_col_indx, index_t **c_rows_start __VA_OPT__(, ) __VA_ARGS__) {                                       \
    return syrk<T>(request, operation, rows, cols, ZELK_CORE_MATRIX(T, a), ZELK_CORE_MATRIX(T, t),                     \
                   {c_base, c_values, c_col_indx, c_rows_start}, blocks);                                              \
  }
// descr, b and b->data are followed without a check, so callers have to pass valid ones.
#define SYPR(letter, T, format, blocks, ...)                                                                           \
  sparse_status ZELK_CORE_SPARSE(letter##_##format##__g_n_sypr)(                                                       \
      int32_t request, int32_t operation, index_t rows, index_t cols, GROUPS, const sparse_descr *descr,               \
      sparse_handle *b, index_t c_base, void **c_values, index_t **c_col_indx,                                         \
      index_t **c_rows_start __VA_OPT__(, ) __VA_ARGS__) {                                                             \
    return sypr<T>(request, operation, rows, cols, ZELK_CORE_MATRIX(T, a), ZELK_CORE_MATRIX(T, t), *descr, *b->data,   \
                   {c_base, c_values, c_col_indx, c_rows_start}, blocks);                                              \
  }
// The block_form arguments of BSR stand in parentheses because the commas within their braces
// would otherwise split them into several macro arguments. What comes after them becomes trailing
// parameters, and __VA_OPT__ puts a comma in front only if there are any.
#define DRIVERS(letter, T)                                                                                             \
  SYRK(letter, T, csr, block_form{})                                                                                   \
  SYPR(letter, T, csr, block_form{})                                                                                   \
  SYRK(letter, T, bsr, (block_form{block_size, col_major != 0}), index_t col_major, index_t block_size)                \
  SYPR(letter, T, bsr, (block_form{block_size, a_col_major != 0, b_col_major != 0}), index_t a_col_major,              \
       index_t b_col_major, index_t block_size)

// Each of these lines defines four functions, syrk and sypr for CSR and for BSR.
DRIVERS(s, float)
DRIVERS(d, double)
DRIVERS(c, zelk_complex_float)
DRIVERS(z, zelk_complex_double)
