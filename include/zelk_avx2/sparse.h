/* Sparse matrices with an inspector: a handle describes the caller's arrays, hints tell what will be done with the
 * matrix, optimize prepares it, and many products follow. Those with vectors and dense matrices, solves and smoothers
 * are the core library's: core/zelk_core_handles.h declares them. Products of two sparse matrices are here.
 *
 * Every function exists for 32-bit and for 64-bit indices: zelk_sparse_NAME_i4_avx2 and zelk_sparse_NAME_i8_avx2, with
 * `I` for the index type and `H` for the handle below. Functions of an element type carry its letter s, d, c or z
 * before the name. Scalars and descriptors are passed by value.
 *
 * Every function here answers with a status. Arguments are checked in the order pointers, values, state of the handle.
 * Indices aren't: with a wrong base, products are wrong, or read outside their arrays.
 *
 * Threads may use one handle at the same time to copy and export it, to multiply, solve and smooth with it, transposed
 * or not. All that changes a handle needs it alone: set_value, update_values, hints and settings, optimize, destroy,
 * and a product that finalizes it.
 */
#ifndef ZELK_AVX2_SPARSE_H
#define ZELK_AVX2_SPARSE_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

typedef int32_t sparse_status;
enum {
  sparse_success = 0,
  sparse_not_initialized = 1, /* a required pointer is null */
  sparse_alloc_failed = 2,
  sparse_invalid_value = 3,
  sparse_internal_error = 5, /* the handle lacks what the call needs */
  sparse_not_supported = 6
};

enum { sparse_double, sparse_single, sparse_double_complex, sparse_single_complex };  /* element type */
enum { sparse_coo, sparse_csr, sparse_csc, sparse_bsr };                              /* storage format */
enum { sparse_as_is = 10, sparse_transposed = 11, sparse_conjugate_transposed = 12 }; /* operation */
enum { sparse_row_major = 101, sparse_column_major = 102 };                           /* dense and blocks */
enum { sparse_keep_arrays = 80, sparse_copy_arrays = 81 };                            /* memory hint */

/* What a matrix is taken for: its type, the triangle that is used, and whether its diagonal is taken as ones. A
 * general one is {sparse_general, 0, 0}. */
typedef struct {
  int32_t type, fill, diag;
} sparse_descr;
enum {
  sparse_general = 20,
  sparse_symmetric,
  sparse_hermitian,
  sparse_triangular,
  sparse_diagonal,
  sparse_block_triangular,
  sparse_block_diagonal
};
enum { sparse_lower = 40, sparse_upper, sparse_full };
enum { sparse_non_unit = 50, sparse_unit };

/* Stages of a sparse product: all in one call, or a count, which gives the row pointers, and later the rest. The last
 * two compute the structure without values. */
enum { sparse_full_product = 90, sparse_count, sparse_finalize, sparse_full_structure, sparse_finalize_structure };

/* Kinds of successive over-relaxation. */
enum { sparse_sor_first = 110, sparse_sor_last = 112 };

typedef struct sparse_handle_i4 sparse_handle_i4;
typedef struct sparse_handle_i8 sparse_handle_i8;

/* Declares a function for both widths. ARGS(I, H, T) is its argument list. */
#define ZELK_SPARSE_BOTH(result, name, ARGS, T)                                                                        \
  ZELK_EXPORT result zelk_sparse_##name##_i4_avx2 ARGS(int32_t, sparse_handle_i4, T);                                  \
  ZELK_EXPORT result zelk_sparse_##name##_i8_avx2 ARGS(int64_t, sparse_handle_i8, T);

/* The same for the four element types. */
#define ZELK_SPARSE_EACH(result, name, ARGS)                                                                           \
  ZELK_SPARSE_BOTH(result, s_##name, ARGS, float)                                                                      \
  ZELK_SPARSE_BOTH(result, d_##name, ARGS, double)                                                                     \
  ZELK_SPARSE_BOTH(result, c_##name, ARGS, zelk_complex_float)                                                         \
  ZELK_SPARSE_BOTH(result, z_##name, ARGS, zelk_complex_double)

/* ---- creation ----
 *
 * The handle refers to the caller's arrays, which must stay until it is destroyed. Indices and positions count from
 * `indexing`, 0 or 1. Row i of a compressed matrix lies at the positions rows_start[i] to rows_end[i] - 1; rows_end may
 * be rows_start + 1, one array for both. Values may be left out, and with one array for both the indices too.
 * A BSR matrix counts rows, cols and entries in blocks; with blocks of one element it is a CSR matrix.
 * A handle takes some 24 KB besides these arrays, and more than twice as much once it is optimized.
 * The internal forms take the number of entries (negative: count it), and with allow_empty an empty matrix.
 * When only the second of two allocations fails, *out has a handle without a matrix, to be destroyed. */
#define ZELK_SPARSE_CREATE_COO(I, H, T)                                                                                \
  (H * *out, int32_t indexing, I rows, I cols, I nnz, I * row_indx, I * col_indx, T * values)
#define ZELK_SPARSE_CREATE_CSR(I, H, T)                                                                                \
  (H * *out, int32_t indexing, I rows, I cols, I * rows_start, I * rows_end, I * col_indx, T * values)
#define ZELK_SPARSE_CREATE_CSC(I, H, T)                                                                                \
  (H * *out, int32_t indexing, I rows, I cols, I * cols_start, I * cols_end, I * row_indx, T * values)
#define ZELK_SPARSE_CREATE_BSR(I, H, T)                                                                                \
  (H * *out, int32_t indexing, int32_t block_layout, I rows, I cols, I block_size, I * rows_start, I * rows_end,       \
   I * col_indx, T * values)
#define ZELK_SPARSE_CREATE_COO_INTERNAL(I, H, T)                                                                       \
  (H * *out, int32_t indexing, I rows, I cols, I nnz, I * row_indx, I * col_indx, T * values, int32_t allow_empty)
#define ZELK_SPARSE_CREATE_CSR_INTERNAL(I, H, T)                                                                       \
  (H * *out, int32_t indexing, I rows, I cols, I nnz, I * rows_start, I * rows_end, I * col_indx, T * values,          \
   int32_t allow_empty)
#define ZELK_SPARSE_CREATE_CSC_INTERNAL(I, H, T)                                                                       \
  (H * *out, int32_t indexing, I rows, I cols, I nnz, I * cols_start, I * cols_end, I * row_indx, T * values,          \
   int32_t allow_empty)
#define ZELK_SPARSE_CREATE_BSR_INTERNAL(I, H, T)                                                                       \
  (H * *out, int32_t indexing, int32_t block_layout, I rows, I cols, I nnz, I block_size, I * rows_start,              \
   I * rows_end, I * col_indx, T * values, int32_t allow_empty)

ZELK_SPARSE_EACH(sparse_status, create_coo, ZELK_SPARSE_CREATE_COO)
ZELK_SPARSE_EACH(sparse_status, create_csr, ZELK_SPARSE_CREATE_CSR)
ZELK_SPARSE_EACH(sparse_status, create_csc, ZELK_SPARSE_CREATE_CSC)
ZELK_SPARSE_EACH(sparse_status, create_bsr, ZELK_SPARSE_CREATE_BSR)
ZELK_SPARSE_EACH(sparse_status, create_coo_internal, ZELK_SPARSE_CREATE_COO_INTERNAL)
ZELK_SPARSE_EACH(sparse_status, create_csr_internal, ZELK_SPARSE_CREATE_CSR_INTERNAL)
ZELK_SPARSE_EACH(sparse_status, create_csc_internal, ZELK_SPARSE_CREATE_CSC_INTERNAL)
ZELK_SPARSE_EACH(sparse_status, create_bsr_internal, ZELK_SPARSE_CREATE_BSR_INTERNAL)

/* ---- a handle's life ---- */

/* A second handle with arrays of its own: the matrix and the memory hint, no hints and nothing optimized. The
 * descriptor is checked and has no effect. */
#define ZELK_SPARSE_COPY(I, H, T) (const H *source, sparse_descr descr, H **out)
ZELK_SPARSE_BOTH(sparse_status, copy, ZELK_SPARSE_COPY, )

/* Ends a handle with all that belongs to it. The arrays it was created over stay. */
#define ZELK_SPARSE_OF_HANDLE(I, H, T) (H * handle)
ZELK_SPARSE_BOTH(sparse_status, destroy, ZELK_SPARSE_OF_HANDLE, )

/* The handle's own arrays, valid as long as the handle is unchanged. A CSR matrix also answers as BSR. The functions
 * of all element types are the same. */
#define ZELK_SPARSE_EXPORT_COO(I, H, T)                                                                                \
  (const H *handle, int32_t *indexing, I *rows, I *cols, I *nnz, I **row_indx, I **col_indx, void **values)
#define ZELK_SPARSE_EXPORT_CSR(I, H, T)                                                                                \
  (const H *handle, int32_t *indexing, I *rows, I *cols, I **rows_start, I **rows_end, I **col_indx, void **values)
#define ZELK_SPARSE_EXPORT_BSR(I, H, T)                                                                                \
  (const H *handle, int32_t *indexing, int32_t *block_layout, I *rows, I *cols, I *block_size, I **rows_start,         \
   I **rows_end, I **col_indx, void **values)
ZELK_SPARSE_EACH(sparse_status, export_coo, ZELK_SPARSE_EXPORT_COO)
ZELK_SPARSE_EACH(sparse_status, export_csr, ZELK_SPARSE_EXPORT_CSR)
ZELK_SPARSE_EACH(sparse_status, export_csc, ZELK_SPARSE_EXPORT_CSR)
ZELK_SPARSE_EACH(sparse_status, export_bsr, ZELK_SPARSE_EXPORT_BSR)

/* Gives one stored element a new value; indices count from the matrix's base. An element that isn't stored is an
 * invalid value, and so is a matrix of another type. Of an element stored twice the first one changes.
 * The caller's array has the new value, too, unless optimize has given the handle copies. */
#define ZELK_SPARSE_SET_VALUE(I, H, T) (H * handle, I row, I col, T value)
ZELK_SPARSE_EACH(sparse_status, set_value, ZELK_SPARSE_SET_VALUE)

/* Replaces all values of a CSR or BSR matrix; `nvalues` is their number, or 0. A handle over the caller's arrays then
 * refers to `values`; one with arrays of its own copies them. They lie as in the array that an export shows. Hints and
 * what was optimized are dropped. The index lists must be null. */
#define ZELK_SPARSE_UPDATE_VALUES(I, H, T) (H * handle, I nvalues, const I *indx, const I *indy, T *values)
ZELK_SPARSE_EACH(sparse_status, update_values, ZELK_SPARSE_UPDATE_VALUES)

/* ---- hints ----
 *
 * A hint records an operation that will be run on the matrix, and how often. One that the format or the type has no
 * preparation for is accepted and forgotten, and so is one that was optimized before. */
#define ZELK_SPARSE_HINT(I, H, T) (H * handle, int32_t operation, sparse_descr descr, I expected_calls)
#define ZELK_SPARSE_DENSE_HINT(I, H, T)                                                                                \
  (H * handle, int32_t operation, sparse_descr descr, int32_t layout, I columns, I expected_calls)
#define ZELK_SPARSE_SOR_HINT(I, H, T) (int32_t sor_type, H * handle, sparse_descr descr, I expected_calls)
ZELK_SPARSE_BOTH(sparse_status, set_mv_hint, ZELK_SPARSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_dotmv_hint, ZELK_SPARSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_sv_hint, ZELK_SPARSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_symgs_hint, ZELK_SPARSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_lu_smoother_hint, ZELK_SPARSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_mm_hint, ZELK_SPARSE_DENSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_sm_hint, ZELK_SPARSE_DENSE_HINT, )
ZELK_SPARSE_BOTH(sparse_status, set_sorv_hint, ZELK_SPARSE_SOR_HINT, )

/* Whether optimize may give the handle copies of the caller's arrays (80 no; 81 yes, the default), and whether a
 * QR factorization follows (0). */
#define ZELK_SPARSE_SETTING(I, H, T) (H * handle, int32_t value)
ZELK_SPARSE_BOTH(sparse_status, set_memory_hint, ZELK_SPARSE_SETTING, )
ZELK_SPARSE_BOTH(sparse_status, set_qr_hint, ZELK_SPARSE_SETTING, )

/* Prepares the matrix for every hint that is new. What couldn't be prepared runs unprepared.
 *
 * From now on, values change only through set_value and update_values: copies may have been made, and what is written
 * into the arrays themselves reaches some operations and not others. Before, the caller may write there between calls.
 *
 * Rows may be filled up with zeros, which are multiplied by elements of x that the row uses anyway. Where such an
 * element is infinite, an infinite sum becomes a NaN. */
ZELK_SPARSE_BOTH(sparse_status, optimize, ZELK_SPARSE_OF_HANDLE, )

/* Not supported, always. */
#define ZELK_SPARSE_VERBOSE(I, H, T) (int32_t mode)
ZELK_SPARSE_BOTH(sparse_status, set_verbose_mode, ZELK_SPARSE_VERBOSE, )
/* Only checks its pointers. */
#define ZELK_SPARSE_ERROR_INFO(I, H, T) (const H *handle, int32_t *info)
ZELK_SPARSE_BOTH(sparse_status, get_error_info, ZELK_SPARSE_ERROR_INFO, )
/* The defaults of the eigensolvers' 128 parameters. */
#define ZELK_SPARSE_EE_INIT(I, H, T) (I * parameters)
ZELK_SPARSE_BOTH(sparse_status, ee_init, ZELK_SPARSE_EE_INIT, )

/* ---- products of sparse matrices ---- */

/* C := op(A)·op(B), in stages (see above). Both matrices are taken as general. A stage that finalizes takes the handle
 * that an earlier one left in *c, and drops its hints; every other one puts a new handle there, also when the product
 * then fails. When A or B have new values, sparse_finalize brings a finished C up to date.
 * A and B have one element type, and C has A's format. CSR and CSC go together, COO has no products.
 *
 * The columns of a row of C aren't sorted. A later stage that fills in the values expects them in the order in which an
 * earlier one left them, so sort them only when nothing is finalized any more.
 *
 * An operand that is needed transposed gets a transposed form, which stays with its handle. Later products compare it
 * with the matrix, and make it anew when the caller has written into his arrays. An optimized one they take as it is:
 * set an mv hint for the operation. */
#define ZELK_SPARSE_SP2M(I, H, T)                                                                                      \
  (int32_t op_a, sparse_descr descr_a, H * a, int32_t op_b, sparse_descr descr_b, H * b, int32_t request, H * *c)
ZELK_SPARSE_BOTH(sparse_status, sp2m, ZELK_SPARSE_SP2M, )
/* C := op(A)·B in one stage. */
#define ZELK_SPARSE_SPMM(I, H, T) (int32_t op_a, H * a, H * b, H * *c)
ZELK_SPARSE_BOTH(sparse_status, spmm, ZELK_SPARSE_SPMM, )

/* The two steps of sp2m: an empty result for A and B, which are all that is read, and the product into it. Without
 * `allocate_arrays` the product uses the arrays that C already has. */
#define ZELK_SPARSE_SP2M_ALLOCATE(I, H, T)                                                                             \
  (int32_t op_a, sparse_descr descr_a, const H *a, int32_t op_b, sparse_descr descr_b, const H *b, H **c)
#define ZELK_SPARSE_SP2M_PRODUCT(I, H, T)                                                                              \
  (int32_t op_a, sparse_descr descr_a, H * a, int32_t op_b, sparse_descr descr_b, H * b, int32_t request, H * c,       \
   int32_t allocate_arrays)
ZELK_SPARSE_EACH(sparse_status, do_sp2m_allocate_C_handle, ZELK_SPARSE_SP2M_ALLOCATE)
ZELK_SPARSE_EACH(sparse_status, do_sp2m, ZELK_SPARSE_SP2M_PRODUCT)

/* For a result whose arrays the core library made: C takes its index base from A and B, and doesn't own its arrays. The
 * functions of all element types are the same. */
#define ZELK_SPARSE_UPDATE_C(I, H, T) (const H *a, const H *b, H *c)
ZELK_SPARSE_EACH(sparse_status, update_C_handle_data_for_matmat, ZELK_SPARSE_UPDATE_C)

/* The upper triangle of op(A)·op(A)ᵀ, for complex types with the conjugate transpose. A is CSR or BSR, and its rows may
 * have a column several times. */
#define ZELK_SPARSE_SYRK(I, H, T) (int32_t op_a, H * a, H * *c)
ZELK_SPARSE_BOTH(sparse_status, syrk, ZELK_SPARSE_SYRK, )
/* The upper triangle of op(A)·B·op(A)ᵀ, in stages. B is symmetric or Hermitian and stored as one triangle, or the unit
 * matrix (diagonal and unit; b may be null). */
#define ZELK_SPARSE_SYPR(I, H, T) (int32_t op_a, H * a, H * b, sparse_descr descr_b, H * *c, int32_t request)
ZELK_SPARSE_BOTH(sparse_status, sypr, ZELK_SPARSE_SYPR, )

/* Dense C := op(A)·B. Of block matrices, row-major ones with base 0 and column-major ones with base 1 are supported. */
#define ZELK_SPARSE_SPMMD(I, H, T) (int32_t op_a, H * a, H * b, int32_t layout, T * c, I ldc)
ZELK_SPARSE_EACH(sparse_status, spmmd, ZELK_SPARSE_SPMMD)

ZELK_END

#endif
