// The records behind a sparse handle, and their allocation and release. The core library reads and fills them too:
// handle, matrix data, hints and workspace have a fixed layout. Every record and every array that belongs to a handle
// comes from zelk_serv_malloc.
#pragma once

#include "core/zelk_core.h"
#include "simd/width.h"
#include "zelk_avx2/jit.h"
#include "zelk_avx2/sparse.h"

namespace zelk::ZELK_WIDTH {

#if ZELK_INDEX_BITS == 32
using sparse_handle = sparse_handle_i4;
#else
using sparse_handle = sparse_handle_i8;
#endif

// ---- what the optimizers build ----
//
// It belongs to the matrix data that it was made from, also for the transposed form. Each record owns its `buffers`.
// When the matrix got new values after the record was built, `values_changed` tells where: 1 and the number of the only
// line, from 0, or -1.

// The whole matrix in slices of `slice_height` rows, zero-based. The entries of slice s lie at the positions
// slice_start[s] to slice_start[s + 1] - 1, one of each row after the other: entry j of its row r is at
// slice_start[s] + j * slice_height + r. Short rows are filled up with zeros in one of their own columns, and the last
// slice is stored at full height.
struct sparse_esb_data {
  index_t values_changed;
  index_t slice_height, rows, slices;
  index_t last_slice_rows; // 0 when the last slice is full
  union {
    struct {
      index_t *slice_start;
      index_t *col_indx;
      void *values;
    };
    void *buffers[5];
  };
};

// The whole matrix in tiles of 8 rows, zero-based. Entry p, of tile_start[t] <= p < tile_start[t + 1], is the part of a
// diagonal that lies in tile t: 8 values, of which the r-th stands in the tile's row r and in column first_col[p] + r,
// which may lie outside the matrix.
struct sparse_dia_data {
  index_t values_changed;
  index_t rows, tiles;
  index_t last_tile_rows; // 0 when the last tile is full
  union {
    struct {
      index_t *tile_start;
      index_t *first_col;
      void *values;
    };
    void *buffers[5];
  };
};

// One side of a matrix's diagonal in slices of 8 rows, as sweeps read it (see zelk_avx2/sparse_sweeps.h).
//
// Without an order the rows are those of the matrix. With one (see core/sparse/levels.h), slices begin anew at every
// level, places[i] is where row i of the matrix stands, and upper triangles are solved forwards, too. The reciprocals
// of the diagonal stand in that order, then.
struct sparse_triangle {
  index_t *start, *steps, *columns, *masks, *kinds;
  void *values, *inner;
  index_t *order, *places;
  void *inverse;
};

// The whole matrix but for its diagonal, as symmetric Gauss-Seidel steps read it: an entry of each of 8 rows is a step
// of a slice, and rows that have fewer are filled up with zeros. Slice s of a set has the steps slice_ptr[s] to
// slice_ptr[s + 1] - 1. Runs of rows are blocks, each with slices of its own.
struct sparse_symgs_data {
  index_t values_changed;
  index_t nrows; // the matrix's order; 8 and 64 only with a dense_block, which has all of it by columns
  index_t slice_height, nslices;
  index_t tasks;
  index_t from_lower; // which triangle of the matrix stands for both
  union {
    struct {
      index_t *block_ptr, *task_ptr, *block_list; // first rows; the blocks of each task
      void *dense_block;
      index_t *task_slice_start;
      // Left of the diagonal, for products and sweeps: what lies within a slice stands in its last steps, too.
      union {
        sparse_triangle lower;
        struct {
          index_t *lower_slice_ptr, *lower_steps, *lower_col_idx, *lower_masks, *lower_kinds;
          void *lower_values;
        };
      };
      union {
        sparse_triangle upper;
        struct {
          index_t *upper_slice_ptr, *upper_steps, *upper_col_idx, *upper_masks, *upper_kinds;
          void *upper_values;
        };
      };
      index_t *upper_rev_slice_ptr, *upper_rev_col_idx; // the last slice first
      void *upper_rev_values;
      sparse_triangle upper_sweep;
    };
    void *buffers[38];
  };
};

struct sparse_solve_data {
  index_t values_changed;
  // The matrix's order. With 8 or 64, dense_diag holds the whole matrix as one dense block, by columns. A matrix of
  // such an order that isn't stored so has 0 here.
  index_t dense_block;
  index_t has_diagonal; // every row has an entry there whose reciprocal can be used
  union {
    struct {
      void *dense_diag;
      sparse_triangle lower, upper;
    };
    void *buffers[27];
  };
  sparse_symgs_data *symgs;
};

struct sparse_kernel_data {
  index_t values_changed;
  zelk_jit_gemm_generator *kernel;
  void *buffers[7];
};

// Rows without their diagonal, and that by itself, for the LU smoother (see zelk_avx2/sparse_smooth.h).
struct sparse_packed_rows {
  index_t values_changed;
  union {
    struct {
      uint8_t *counts; // inner_count, then outer_count
      int16_t *offsets;
      void *values, *diagonal;
    };
    void *buffers[4];
  };
};

// The split form of over-relaxation, in the same header.
struct sparse_split_form {
  index_t values_changed;
  union {
    struct {
      index_t *row_ptr, *col_indx;
      void *values;
      uint8_t *outer_count;
      int16_t *offsets;
      void *outer_values;
    };
    void *buffers[7];
  };
};

struct sparse_opt_data {
  sparse_esb_data *esb[2]; // of `values` and of `conj_values`
  sparse_solve_data *solve;
  sparse_kernel_data *kernel;
  sparse_packed_rows *packed;
  void *plain[3];
  sparse_dia_data *dia[2]; // of `values` and of `conj_values`
  sparse_split_form *split;
  // Lines in ranges of about equal work: range r has the lines range_start[r] to range_start[r + 1] - 1. New values
  // change nothing about them.
  index_t ranges;
  index_t *range_start;
};

// What solves row by row need to know about the indices of a matrix: in every row the position, from 0, of the first
// entry that isn't left of the diagonal; and the rows in their order.
struct sparse_index_buffers {
  union {
    struct {
      index_t *diagonal, *rows;
    };
    void *buffers[3];
  };
};

// The diagonal, its reciprocals, and for BSR the factors of the diagonal blocks with their pivots. Arrays over rows
// begin with the first row, whatever the index base.
struct sparse_diag_data {
  union {
    struct {
      void *diagonal, *inverse, *factors;
      int64_t *pivots;
    };
    void *buffers[4];
  };
};

struct sparse_matrix_side {
  int64_t core_words[wide_index ? 4 : 2];
  index_t owns_diag_arrays;
  sparse_index_buffers *indices;
  sparse_diag_data *diag;
  sparse_diag_data *diag2; // complex types only
};

// ---- the matrix ----

// Compressed storage: CSR, BSR with square blocks, and CSC, which is the CSR form of the transposed matrix but keeps
// the matrix's own rows and cols. A `line` is a row, a block row, or a column.
struct sparse_matrix_data {
  index_t core_word;
  index_t rows, cols;
  index_t nnz; // -1: not yet known
  index_t base;
  index_t block_size; // 1 but for BSR
  index_t block_col_major;
  index_t owned;       // the four arrays belong to the handle ...
  index_t copyable;    // ... or may be replaced by copies that do
  index_t shared;      // the arrays are never released
  index_t three_array; // rows_end is rows_start + 1
  index_t *rows_start, *rows_end, *col_indx;
  void *values;
  void *conj_values; // conjugated values, for the conjugate transpose
  sparse_matrix_side *side;
  sparse_opt_data *opt;
};

struct sparse_coo_data {
  index_t core_word;
  index_t rows, cols, nnz, base, owned, copyable, shared;
  index_t *row_indx, *col_indx;
  void *values;
  sparse_index_buffers *indices;
};

// ---- hints ----

struct sparse_hint_node;

// What the optimizers of one run share: three buffers, released when the run ends.
struct sparse_opt_workspace {
  sparse_index_buffers *slots;
  index_t count;
};

using sparse_optimizer = sparse_status (*)(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *);

struct sparse_hint_node {
  int32_t operation = 0; // 0 in a SOR hint
  sparse_descr descr;
  index_t expected_calls;
  int32_t layout = 0;
  index_t columns = 0;
  int32_t sor_type = 0;
  sparse_optimizer optimizer = nullptr;
  void *result = nullptr; // set by an optimizer that has built something
  int64_t core_word = 0;
  int32_t done = 0;
  sparse_hint_node *next = nullptr;         // of all hints of the handle, the newest first
  sparse_hint_node *next_applied = nullptr; // of the hints of one kind whose optimizer succeeded
  sparse_hint_node **applied = nullptr;     // that list
  int64_t core_words[3] = {};
};

// The hints that were prepared for, a list for each operation, linked by next_applied.
struct sparse_applied_hints {
  sparse_hint_node *sv, *sm, *mv, *dotmv, *mm, *symgs, *lu_smoother, *sorv;
};

// Belongs to the core library's QR routines; released here word by word.
struct sparse_qr_data {
  union {
    void *words[65];
    struct {
      void *before_flag[52];
      index_t hint_flag;
    };
  };
};

} // namespace zelk::ZELK_WIDTH

#if ZELK_INDEX_BITS == 32
struct sparse_handle_i4 {
#else
struct sparse_handle_i8 {
#endif
  int32_t data_type, format, memory_hint;
  int32_t preset_word; // 2, handed on to handles made from this one
  zelk::ZELK_WIDTH::index_t rows, cols;
  union {
    zelk::ZELK_WIDTH::sparse_matrix_data *data;
    zelk::ZELK_WIDTH::sparse_coo_data *coo;
  };
  zelk::ZELK_WIDTH::sparse_matrix_data *data_t; // the transposed matrix, once somebody needed it
  // The core library's. The first is the matrix in rows that solves can use, where BSR ones are out of order; new
  // values reach it when they need it.
  zelk::ZELK_WIDTH::sparse_matrix_data *data_aux[2];
  // Guards data_t and the conjugated values, which products with the handle make when they need them.
  int32_t lock;
  // Whether data_t is as optimize made it: then it has all new values, and others only read it. One that a product left
  // behind may be out of date, since the caller may write into his arrays.
  int32_t has_prepared_data_t;
  zelk::ZELK_WIDTH::sparse_hint_node *hints;
  zelk::ZELK_WIDTH::sparse_applied_hints applied;
  zelk::ZELK_WIDTH::sparse_qr_data *qr;
};

namespace zelk::ZELK_WIDTH {

static_assert(sizeof(sparse_handle) == (wide_index ? 152 : 144));
static_assert(sizeof(sparse_matrix_data) == (wide_index ? 144 : 104));
static_assert(sizeof(sparse_coo_data) == (wide_index ? 96 : 64));
static_assert(sizeof(sparse_matrix_side) == (wide_index ? 64 : 48));
static_assert(sizeof(sparse_opt_data) == 104);
static_assert(sizeof(sparse_hint_node) == (wide_index ? 128 : 112));
static_assert(sizeof(sparse_qr_data) == 520);

inline bool known_type(int32_t data_type) { return data_type >= sparse_double && data_type <= sparse_single_complex; }
inline bool is_complex_type(int32_t data_type) { return data_type >= sparse_double_complex; }

inline size_t element_size(int32_t data_type) {
  constexpr size_t sizes[] = {8, 4, 16, 8};
  return sizes[data_type];
}

inline bool known_operation(int32_t op) { return op >= sparse_as_is && op <= sparse_conjugate_transposed; }

// Of the stages of a product: whether an earlier call has counted it, and whether it has no values.
inline bool continues_count(int32_t request) {
  return request == sparse_finalize || request == sparse_finalize_structure;
}
inline bool structure_only(int32_t request) {
  return request == sparse_full_structure || request == sparse_finalize_structure;
}

// Whether one array of lines + 1 positions gives the start and the end of every line.
inline bool one_array(const index_t *rows_start, const index_t *rows_end) {
  return rows_start && rows_end == rows_start + 1;
}

// Whether type, fill and diagonal are codes that go together.
bool valid_descr(const sparse_descr &descr);

// The lines that a matrix is stored by.
inline index_t lines(int32_t format, const sparse_matrix_data &m) { return format == sparse_csc ? m.cols : m.rows; }

// Positions of the index and value arrays that the lines reach, gaps between them included.
index_t extent(int32_t format, const sparse_matrix_data &m);

// The entries of all lines, which may share them. -1 when there are more than an index can count.
index_t stored_entries(index_t lines, const index_t *rows_start, const index_t *rows_end);

// Whether one of a matrix's arrays over the entries is missing. Without entries, none needs to be there.
inline bool lacks(int32_t format, const sparse_matrix_data &m, const void *array) {
  return !array && extent(format, m) > 0;
}

// Values in one entry: a number, or a block.
inline size_t entry_values(const sparse_matrix_data &m) { return size_t(m.block_size) * size_t(m.block_size); }

// ---- allocation: page-aligned; null is an answer ----

void *allocate(size_t bytes);
void *allocate_zeroed(size_t bytes);
template <class T> T *allocate_array(size_t count) { return static_cast<T *>(allocate(count * sizeof(T))); }
template <class T> T *allocate_zeros(size_t count) { return static_cast<T *>(allocate_zeroed(count * sizeof(T))); }
template <class Record> Record *allocate_record() { return allocate_zeros<Record>(1); }

template <class P> void release(P *&p) {
  if (p) zelk_serv_free(p);
  p = nullptr;
}

// Releases a record whose pointers all lie in its array `buffers`.
template <class Record> void free_record(Record *&record) {
  if (!record) return;
  for (void *&buffer : record->buffers) release(buffer);
  release(record);
}

sparse_handle *alloc_handle(int32_t data_type);
// With its side record and empty optimization data.
sparse_matrix_data *alloc_matrix_data(bool complex);
// Gives a matrix those of the two that it lacks. False when memory is short.
bool complete_records(sparse_matrix_data &m, bool complex);

// ---- arrays ----

// Replaces the arrays of a matrix by copies that belong to it. The old ones are left to whoever owns them. False when
// memory is short, with the matrix as it was.
bool own_arrays(int32_t data_type, sparse_coo_data &coo);
bool own_arrays(int32_t format, int32_t data_type, sparse_matrix_data &m);

void free_arrays(sparse_matrix_data &m);

// Fills conj_values of a complex matrix. Values that are right stay where they are, for others may be reading them.
// False when there are no values or memory is short, with the matrix as it was.
bool conjugate_values(int32_t format, int32_t data_type, sparse_matrix_data &m);

// Holds a handle's lock.
struct handle_lock {
  int32_t *const word;
  explicit handle_lock(sparse_handle &handle) : word(&handle.lock) { zelk_serv_lock(word); }
  handle_lock(const handle_lock &) = delete;
  ~handle_lock() { zelk_serv_unlock(word); }
};

// ---- release: of a record and everything it owns; null does nothing; the pointer is cleared ----

void free_matrix_data(sparse_matrix_data *&m);
void free_matrix_side(sparse_matrix_side *&side);
void free_transposed(sparse_handle &handle);
void free_forms(sparse_handle &handle); // all but `data`
void free_coo_data(sparse_coo_data *&coo);
void free_hints(sparse_handle &handle);
// What was derived from the values has to be refilled before its next use.
void mark_changed(sparse_matrix_data *m, index_t line = -1);
// What an optimizer derived from the values. The records that only need new values stay, marked.
void drop_value_dependent(sparse_opt_data &opt);
// Everything that was derived from a matrix and its values. The records themselves stay.
void clear_prepared(sparse_matrix_data &m);
// All that was prepared for a compressed matrix, and the hints: for a handle that gets another matrix.
void drop_prepared(sparse_handle &handle);
sparse_status destroy_handle(sparse_handle *handle);

} // namespace zelk::ZELK_WIDTH
