// Products of a handle's matrix with a dense one.
#include <cstring>

#include "core/sparse/layouts.h"
#include "core/sparse/solves.h"
#include "dense/copies.h"
#include "frame/work.h"
#include "simd/unrolled.h"
#include "sparse/kernels.h"
#include "storage/mv_lines.h"

namespace zelk::ZELK_WIDTH {

// C := alpha·op(A)·B + beta·C. The layout says how B and C lie, both.
template <class T> struct dense_product {
  int32_t operation;
  sparse_descr descr;
  T alpha, beta;
  int32_t layout;
  index_t columns;
  const T *b;
  index_t ldb;
  T *c;
  index_t ldc;
};

// The arrays that hold op(A) by rows.
struct rows_of_matrix {
  const sparse_matrix_data *m;
  const void *values;
};

// They are the matrix's own, or those of its transposed form, which is brought up to date. CSC matrices are stored as
// their transposes.
static sparse_status find_rows(sparse_handle &a, int32_t operation, rows_of_matrix &rows) {
  if ((operation == sparse_as_is) == (a.format != sparse_csc)) {
    rows = {a.data, a.data->values};
    return sparse_success;
  }
  if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, operation)) return status;
  const bool conjugated = is_complex_type(a.data_type) && operation == sparse_conjugate_transposed;
  rows = {a.data_t, conjugated ? a.data_t->conj_values : a.data_t->values};
  return sparse_success;
}

// The blocks of some block rows. How they are cut changes no bit.
template <class T>
static void multiply_block_rows(line_range range, const rows_of_matrix &rows, const dense_product<T> &p) {
  const sparse_matrix_data &m = *rows.m;
  const bool by_columns = p.layout == sparse_column_major;
  const auto multiply = [&](int64_t begin, int64_t end, const index_t *row_ptr, T *c) {
    mm_kernels<T>::blocks(begin, end, 0, p.columns, m.block_size, m.block_col_major, row_ptr, m.col_indx,
                          static_cast<const T *>(rows.values), p.alpha, by_columns, p.b, p.ldb, p.beta, c, p.ldc,
                          m.base);
  };
  if (m.three_array) return multiply(range.begin, range.end, m.rows_start, p.c);
  // The kernel wants every end where the next row begins. So rows that lie back to back go together, but for the last.
  const int64_t step = int64_t(m.block_size) * (by_columns ? 1 : int64_t(p.ldc));
  for (index_t i = range.begin, first = i; i < range.end; ++i) {
    if (i + 1 < range.end && m.rows_end[i] == m.rows_start[i + 1]) continue;
    if (first < i) multiply(first, i, m.rows_start, p.c);
    const index_t both[] = {m.rows_start[i], m.rows_end[i]};
    multiply(0, 1, both, p.c + i * step);
    first = i + 1;
  }
}

template <class T>
static void multiply_rows(const sparse_handle &a, const rows_of_matrix &rows, const dense_product<T> &p) {
  const sparse_matrix_data &m = *rows.m;
  const int threads = threads_for(a, m, p.columns);
  if (a.format == sparse_bsr)
    return on_parts(threads,
                    [&](int thread) { multiply_block_rows(line_share(a.format, m, thread, threads), rows, p); });
  const bool by_rows = p.layout == sparse_row_major;
  const auto kernel = by_rows ? mm_kernels<T>::by_rows : mm_kernels<T>::by_columns;
  const T *const b = by_rows ? p.b : p.b - m.base; // as the kernels want it
  const auto multiply = [&](int part, int parts) {
    const auto [begin, end] = line_share(a.format, m, part, parts);
    kernel(begin, end, p.columns, p.alpha, static_cast<const T *>(rows.values), m.col_indx, m.rows_start, m.rows_end, b,
           p.ldb, p.c, p.ldc, p.beta, m.base);
    return sparse_success;
  };
  if (by_rows) {
    on_parts(threads, [&](int thread) { multiply(thread, threads); });
  } else { // The sums depend on where the rows are cut, so that mustn't depend on the threads.
    const int pieces = std::clamp<int64_t>(lines(a.format, m) / 8, 1, 256);
    each_column(pieces, threads, [&](int64_t piece) { return multiply(piece, pieces); });
  }
}

// Column by column, as products with vectors. The results get columns of their own, so that C changes only when all are
// there.
template <class T> static sparse_status multiply_apart(sparse_handle &a, const dense_product<T> &p) {
  const bool by_rows = p.layout == sparse_row_major, transposed = p.operation != sparse_as_is;
  const int64_t size = a.data->block_size, rows = (transposed ? a.cols : a.rows) * size,
                length = by_rows ? (transposed ? a.rows : a.cols) * size : 0; // of B's columns, if they are copied
  int64_t elements;
  if (__builtin_mul_overflow(rows + length, int64_t(p.columns), &elements)) return sparse_alloc_failed;
  const work<T> all = obtain<T>(elements);
  if (!all) return sparse_alloc_failed;
  T *const results = all.get(), *const copied = results + rows * p.columns;
  const strided<T> c = by_rows ? strided<T>(p.c, 1, p.ldc) : strided<T>(p.c, p.ldc);
  if (!is_zero(p.beta)) copy_block<output::buffer>(p.columns, rows, strided<T>(results, rows), strided<const T>(c));
  if (by_rows)
    copy_block<output::buffer>(p.columns, length, strided<T>(copied, length), strided<const T>(p.b, 1, p.ldb));
  const T *const b = by_rows ? copied : p.b;
  const int64_t ldb = by_rows ? length : p.ldb;
  // Several columns run side by side, a thread for each.
  const int threads = threads_for(a, *a.data, p.columns), threads_of_column = p.columns == 1 ? threads : 1;
  const sparse_status status = each_column(p.columns, threads, [&](int64_t j) {
    return multiply_vector<T>(p.operation, p.alpha, a, p.descr, b + j * ldb, p.beta, results + j * rows,
                              threads_of_column);
  });
  if (status == sparse_success) copy_block(p.columns, rows, c, strided<const T>(results, rows));
  return status;
}

// What a matrix's lines add to elements of y anywhere, for vectors that lie side by side. x and y count from its base.
template <class T, mv_form form> __attribute__((noinline)) static void
add_lines(mv_case me, csr_matrix<T> a, int64_t lines, rows_of_x<T> x, rows_of_y<T> y) {
  me = as_computed<T>(me);
  for (int64_t i = 0; i < lines; ++i) {
    const csr_row<T> row = a.row(i);
    const index_t own = index_t(i + a.first_column);
    a.prefetch_behind(row);
    prefetch_behind(x.element(own + rows_ahead, 0), y.last, 0);
    plain_lines::each_width<T>(
        0, y.last, [=]<class V>(V, int64_t k) __attribute__((always_inline)) {
          const rows_of_x<T> from{x.at + k, x.ld};
          const rows_of_y<T> to{y.at + k, y.ld};
          if constexpr (form == mv_form::mirror)
            mirror_line<V, T>(me, row, own, from, to);
          else
            scatter_line<V, T>(me, row, own, from, to);
        });
  }
}

// Products of CSR and CSC matrices whose entries add to elements of C anywhere. Columns go side by side, so that an
// entry is read once for all of them, and each is rounded as by itself.
template <class T, layout order> static sparse_status
spread_abreast(const sparse_handle &a, const sparse_matrix_data &m, mv_case me, const dense_product<T> &p) {
  constexpr bool turns = order == layout::column_major; // a register of columns at a time
  constexpr int64_t some = 32 / sizeof(T);
  const bool transposed = p.operation != sparse_as_is;
  const int64_t rows = transposed ? a.cols : a.rows, turned = turns ? (transposed ? a.rows : a.cols) : 0;
  const int64_t groups = (p.columns + some - 1) / some, parts = std::min<int64_t>(threads_for(a, m, p.columns), groups);
  const int64_t width = turns ? some : (groups + parts - 1) / parts * some;
  int64_t elements;
  if (__builtin_mul_overflow(rows + turned, width * parts, &elements)) return sparse_alloc_failed;
  const work<T> memory = obtain<T>(elements);
  if (!memory) return sparse_alloc_failed;
  on_parts(parts, [&](int part) {
    // Each has sums for all rows of C, and the rows of B if they are to be turned.
    T *const sums = memory.get() + part * (rows + turned) * width, *const b = sums + rows * width;
    for (int64_t j = part * width; j < p.columns; j += parts * width) {
      // The last columns take some before them along, which come out the same: whole registers are faster.
      const int64_t first = std::max<int64_t>(0, std::min(j, p.columns - width));
      const int64_t count = std::min(width, p.columns - first);
      rows_of_x<T> x{p.b + first, p.ldb};
      if (turns) {
        copy_block<output::buffer>(count, turned, strided<T>(b, 1, width),
                                   strided<const T>(p.b + first * p.ldb, p.ldb));
        x = {b, width};
      }
      std::memset(static_cast<void *>(sums), 0, rows * width * sizeof(T));
      const auto add = me.form == mv_form::mirror ? add_lines<T, mv_form::mirror> : add_lines<T, mv_form::scatter>;
      add(me, {static_cast<const T *>(m.values), m.col_indx, m.rows_start, m.rows_end, m.base}, lines(a.format, m),
          {x.at - m.base * x.ld, x.ld}, {sums - m.base * width, width, 0, count});
      const dense_columns<T, order> c{p.c, p.ldc};
      for (int64_t i = 0; i < rows; ++i) {
        each_register<T>(j - first, count, [&]<class V>(V, int64_t k) {
          const V s = load<V>(sums + i * width + k);
          c.store_row(i, first + k,
                      is_zero(p.beta) ? scaled_entry(p.alpha, s)
                                      : scaled_sum<scaling_order::y_alpha_s>(p.alpha, s, p.beta,
                                                                             c.template load_row<V>(i, first + k)));
        });
      }
    }
  });
  return sparse_success;
}

// What some lines of a matrix come to in products with row-major matrices: sums for their own rows of C, each rounded
// as by itself, or with a diagonal these rows.
template <class T, mv_case me>
static void multiply_lines(line_range range, csr_matrix<T> a, const dense_product<T> &p, T *sums) {
  const rows_of_x<T> b{p.b - int64_t(a.first_column) * p.ldb, p.ldb};
  for (int64_t i = range.begin; i < range.end; ++i) {
    const csr_row<T> row = a.row(i);
    const index_t own = index_t(i + a.first_column);
    a.prefetch_behind(row);
    if constexpr (me.form == mv_form::diagonal) {
      scale_line<T, me>(row, own, p.columns, p.alpha, b.element(own, 0), p.beta, p.c + i * p.ldc);
    } else {
      T *const to = sums + i * p.columns;
      plain_lines::each_width<T>(
          0, p.columns, [=]<class V>(V, int64_t k) __attribute__((always_inline)) {
            store(to + k, gather_line<V, T, me>(row, own, {b.element(0, k), b.ld}));
          });
    }
  }
}

template <class T> using lines_kernel = void (*)(line_range, csr_matrix<T>, const dense_product<T> &, T *);
template <class T, int number> constexpr lines_kernel<T> lines_kernel_for() {
  constexpr mv_case me = as_computed<T>(mv_case::numbered(number));
  if constexpr (me.accumulates() || me.conj_spread || (me.form == mv_form::diagonal && me.side != mv_side::whole))
    return nullptr;
  else
    return multiply_lines<T, me>;
}

// Products of CSR and CSC matrices whose lines finish their own rows of C, for row-major matrices.
template <class T> static sparse_status gather_abreast(const sparse_handle &a, const sparse_matrix_data &m, mv_case me,
                                                       const dense_product<T> &p) {
  static constexpr auto kernels = table_of<mv_case::count>([]<int number>() { return lines_kernel_for<T, number>(); });
  const bool has_sums = me.form == mv_form::gather;
  int64_t elements = 0;
  if (has_sums && __builtin_mul_overflow(lines(a.format, m), int64_t(p.columns), &elements)) return sparse_alloc_failed;
  const work<T> sums = obtain<T>(elements);
  if (!sums) return sparse_alloc_failed;
  const int threads = threads_for(a, m, p.columns);
  on_parts(threads, [&](int thread) {
    kernels[me.number()](line_share(a.format, m, thread, threads),
                         {static_cast<const T *>(m.values), m.col_indx, m.rows_start, m.rows_end, m.base}, p,
                         sums.get());
  });
  if (!has_sums) return sparse_success;
  // B may be C: so that changes when all sums are there.
  const auto put = [&]<scaling_order how>(line_range range) {
    for (int64_t i = range.begin; i < range.end; ++i) {
      each_register<T>(0, p.columns, [&]<class V>(V, int64_t k) {
        put_sum<how>(p.alpha, load<V>(sums.get() + i * p.columns + k), p.beta, p.c + i * p.ldc + k);
      });
    }
  };
  on_parts(threads, [&](int thread) {
    const line_range range = line_share(a.format, m, thread, threads);
    if (gather_scaling<T>(me) == scaling_order::alpha_s_y)
      put.template operator()<scaling_order::alpha_s_y>(range);
    else
      put.template operator()<scaling_order::s_alpha_y>(range);
  });
  return sparse_success;
}

template <class T> static sparse_status multiply(sparse_handle &a, const dense_product<T> &p) {
  const int32_t operation = is_complex<T> || p.operation == sparse_as_is ? p.operation : int32_t(sparse_transposed);
  // The conjugates of a CSC matrix aren't kept as it is stored.
  const bool takes_rows =
      p.descr.type == sparse_general && (a.format != sparse_csc || operation != sparse_conjugate_transposed);
  if (a.format != sparse_bsr) {
    const auto [m, by_columns] = choose_source(a, p.operation, p.descr);
    const mv_case me = find_mv_case(by_columns, p.operation, p.descr);
    const bool by_rows = p.layout == sparse_row_major;
    // General matrices whose entries add to rows anywhere do so for few columns: for many it is worth transposing them.
    if (me.accumulates() && (takes_rows ? p.columns * sizeof(T) <= 128 : p.columns >= 4))
      return by_rows ? spread_abreast<T, layout::row_major>(a, m, me, p)
                     : spread_abreast<T, layout::column_major>(a, m, me, p);
    if (!me.accumulates() && !takes_rows && by_rows && p.columns >= 2) return gather_abreast(a, m, me, p);
  }
  if (!takes_rows) return multiply_apart(a, p);
  rows_of_matrix rows;
  if (const sparse_status status = find_rows(a, operation, rows)) return status;
  multiply_rows(a, rows, p);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE_MM(int32_t operation, const void *alpha, sparse_handle *matrix, sparse_descr descr,
                                  int32_t layout, const void *b, index_t columns, index_t ldb, const void *beta,
                                  void *c, index_t ldc) {
  if (!matrix || !alpha || !b || !beta || !c) return sparse_not_initialized;
  if (layout != sparse_row_major && layout != sparse_column_major) return sparse_invalid_value;
  if (const sparse_status status = check_matrix(operation, *matrix, descr, true)) return status;
  const index_t size = matrix->data->block_size, rows = matrix->rows * size, cols = matrix->cols * size;
  const bool by_rows = layout == sparse_row_major, transposed = operation != sparse_as_is;
  if (columns < 0 ||
      ldb < (by_rows      ? columns
             : transposed ? rows
                          : cols) ||
      ldc < (by_rows      ? columns
             : transposed ? cols
                          : rows))
    return sparse_invalid_value;
  if (matrix->rows == 0 || columns == 0) return sparse_success;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return multiply<T>(*matrix, {operation, descr, scalar<T>(alpha), scalar<T>(beta), layout, columns,
                                 static_cast<const T *>(b), ldb, static_cast<T *>(c), ldc});
  });
}
