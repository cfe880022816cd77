/* Discrete Fourier transforms by descriptor.
 *
 * A descriptor is created, configured and committed through the functions that its record points to, then computes any
 * number of times, and is destroyed:
 *
 *   dfti_node *node = NULL;
 *   zelk_dft_avx2_dfti_create_dc1d(&node, 1000, NULL);
 *   node->methods->prepare_commit(node);
 *   node->compute_forward(node, data, NULL, NULL, NULL, NULL);
 *   node->destroy(node);
 *
 * Forward transforms use exp(-2 pi i jk/n), backward ones exp(+2 pi i jk/n); each multiplies by its scale, 1 unless
 * set. Lengths and strides begin with the dimension that varies fastest. All strides, distances and offsets count
 * elements: complex ones for complex data, real ones for real data, packed spectra and split storage.
 *
 * Transforms are in place unless DFT_OUT_OF_PLACE is assigned to `placement` before the commit.
 *
 * The spectrum of n real numbers is n/2 + 1 complex ones; in place, the array must have room for them. For a packed one
 * assign DFT_PACKED to `conj_even_storage`, and its format to `packed_format`.
 *
 * Real data in rows: set the strides of the spectrum. A new descriptor puts its rows as far apart as rows of W real
 * numbers, which overruns an array of H * (W/2 + 1). Input strides belong to what a direction reads. Where both sides
 * differ, as rows in place do, the way back needs them exchanged and another commit, or a second descriptor. A
 * direction whose rows would overlap returns DFT_INVALID, and so may one that would have to move rows in place.
 *
 * Committed nodes are only read by a computation: threads may share them, each with data of its own.
 */
#ifndef ZELK_AVX2_DFT_H
#define ZELK_AVX2_DFT_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* What functions return, unless it says otherwise. */
enum dfti_status {
  DFT_OK = 0,
  DFT_NO_MEMORY = 1,
  DFT_INVALID = 3, /* an argument, or settings that contradict each other */
  DFT_UNSUPPORTED = 6,
  DFT_FAILED = 7, /* internal */
  DFT_TOO_LONG = 9,
  DFT_DECLINED = 100,  /* a backend that doesn't take a descriptor */
  DFT_NO_FACTORS = 102 /* the same, for its length */
};

/* Values of the settings. */
enum dfti_setting {
  DFT_COMMITTED = 30,
  DFT_NOT_COMMITTED = 31,
  /* domain: what forward transforms read */
  DFT_COMPLEX = 32,
  DFT_REAL = 33,
  /* precision */
  DFT_SINGLE = 35,
  DFT_DOUBLE = 36,
  /* storage */
  DFT_PAIRS = 39,  /* complex numbers, the real part first; of a real signal's spectrum n/2 + 1 of them */
  DFT_PACKED = 40, /* a real signal's spectrum in the packed format */
  DFT_SPLIT = 42,  /* real and imaginary parts in arrays of their own; real data */
  /* placement */
  DFT_IN_PLACE = 43,
  DFT_OUT_OF_PLACE = 44,
  /* workspace */
  DFT_WORKSPACE_ALLOWED = 51,
  DFT_WORKSPACE_AVOIDED = 52,
  /* packed format of the spectrum X(0) .. X(n/2), each X as two reals unless it is named */
  DFT_CCS = 54,  /* n + 2 reals: all */
  DFT_PACK = 55, /* n reals: re X(0), X(1) .., re X(n/2) for even n */
  DFT_PERM = 56, /* n reals: re X(0), re X(n/2) for even n, X(1) .. */
  DFT_FORMAT_UNSET = 57,
  /* created so, and without effect */
  DFT_ORDERING = 48,
  DFT_TRANSPOSITION = 53
};

typedef struct dfti_node dfti_node;
typedef struct dfti_bkd dfti_bkd;
typedef struct dfti_4step_data dfti_4step_data;

/* ---- dimensions ---- */

/* A dimension; or, in a batch, a number of transforms and their distances. The strides by domain are 0 unless set. */
typedef struct {
  int64_t length;
  int64_t input_stride, output_stride;
  int64_t fwd_domain_stride, bwd_domain_stride;
} dfti_dim;

/* An array of them, the fastest varying one first. */
typedef struct {
  int32_t count;
  int32_t capacity; /* entries that there is room for */
  dfti_dim *entries;
} dfti_dims;

/* ---- memory of the caller's ---- */

/* Memory that is handed out in pieces from `cursor` on. One that isn't enabled only moves its cursor, to measure. */
typedef struct {
  char *cursor;
  intptr_t enabled;
} dfti_bump_state;

/* Where a descriptor takes its memory from instead of the heap: for records, dimensions and plans; for tables while
 * they are built; for work areas. A state may be missing. Mode 1 builds over the descriptor that is there already, and
 * only measures. */
typedef struct {
  dfti_bump_state *descriptor, *initialisation, *work;
  int32_t mode;
} dfti_mem_arena;

/* ---- functions behind pointers ---- */

/* Computes all transforms of a committed descriptor, `layout_mode` arrays being given:
 *   in place                  data, or real parts and imaginary parts
 *   out of place              input, output, or real and imaginary parts of the input, then of the output
 * The rest is null; also for data in place. `cursor` is null, or where work areas are taken from. */
typedef int32_t dfti_compute(dfti_node *node, void *data1, void *data2, void *data3, void *data4,
                             dfti_bump_state *cursor);

/* One transform along one dimension, on consecutive elements; input and output may be the same. For split storage each
 * is the address of a dfti_split. `work` has the node's work_size bytes. */
typedef int32_t dfti_kernel(const void *input, void *output, dfti_node *node, void *work);
typedef struct {
  void *re, *im;
} dfti_split;

/* One two-dimensional transform over a node and the next, with strides s of the input and t of the output. */
typedef int32_t dfti_2d(void *data, const int64_t *s1, const int64_t *s2, dfti_kernel *kernel1, dfti_kernel *kernel2,
                        dfti_node *node, void *work);
typedef int32_t dfti_2d_out(void *input, void *output, const int64_t *s1, const int64_t *s2, const int64_t *t1,
                            const int64_t *t2, dfti_kernel *kernel1, dfti_kernel *kernel2, dfti_node *node, void *work);
typedef int32_t dfti_2d_real(void *input, void *output, const int64_t *s1, const int64_t *s2, const int64_t *t1,
                             const int64_t *t2, dfti_node *node, void *work);

/* ---- services ---- */

/* Where threads meet: two counters, equal at the start, each on a cache line of its own. */
typedef struct {
  int64_t arrivals;
  char gap1[56];
  int64_t release;
  char gap2[56];
} dfti_barrier;

/* What threads run: `index` of `count`. Members of a team work at the same time and may wait for each other; groups are
 * teams side by side. Non-zero results are failures. */
typedef int32_t dfti_body(int32_t index, int32_t count, void *task);
typedef int32_t dfti_team_body(dfti_barrier *barrier, int32_t index, int32_t count, void *task);
typedef int32_t dfti_group_body(dfti_barrier *barrier, int32_t groups, int32_t group, int32_t group_size, int32_t rank,
                                void *task);

typedef int32_t dfti_run(int32_t limit, int32_t count, dfti_body *body, void *task);
typedef int32_t dfti_run_team(int32_t limit, int32_t count, dfti_team_body *body, void *task);
typedef int32_t dfti_run_groups(void *unused, int64_t limit, int64_t count, int64_t items, dfti_group_body *body,
                                void *task);

/* The core library's services for all descriptors. It fills the table when the first one is created. The runners return
 * when all bodies are done, with the status of one that failed, or 0. They may use fewer threads than `count`, and tell
 * the bodies how many. */
typedef struct {
  int32_t (*thread_mode)(void);
  void *unused1;
  int32_t (*thread_count)(void);       /* the default, and the most */
  int32_t (*group_threads)(void);      /* threads that share a cache */
  int32_t (*group_count)(void);        /* how many such groups there are */
  int64_t (*cache_size)(int selector); /* 0 the largest cache, 1 and 2 those of the first and second level, or 0 */
  dfti_run *parallel_run, *parallel_run2;
  dfti_run_team *parallel_team, *parallel_team2;
  dfti_run_groups *parallel_groups;
  void *unused11;
  int32_t (*on_one_thread)(const dfti_node *node); /* non-zero when the node must stay on one */
} dfti_services;

/* ---- configuration ---- */

/* Strides: the offset of the first element, then the stride of each dimension. Those of input and output place the
 * data. Nothing is computed with strides by domain: a commit returns DFT_UNSUPPORTED unless they repeat the others.
 * Setters of strides and scales uncommit the descriptor; the others take effect at the next commit. */
typedef struct {
  /* Makes the internal dimensions, checks them, and offers the descriptor to the backends of its list, one after
   * another, until one takes it. `kept` leaves the internal dimensions as they are. */
  int32_t (*prepare_commit)(dfti_node *node);
  int32_t (*prepare_commit_kept)(dfti_node *node);
  int32_t (*get_input_strides)(dfti_node *node, int64_t *strides);
  int32_t (*get_output_strides)(dfti_node *node, int64_t *strides);
  int32_t (*set_input_strides)(dfti_node *node, const int64_t *strides);
  int32_t (*set_output_strides)(dfti_node *node, const int64_t *strides);
  int32_t (*get_lengths)(dfti_node *node, int64_t *lengths);
  /* At most 10 characters, without a terminator. Shorter names are filled up with `fill`. */
  int32_t (*get_name)(dfti_node *node, char *name, int64_t length);
  int32_t (*set_name)(dfti_node *node, const char *name, int64_t length, int32_t fill);
  /* id: 4 the forward scale, 5 the backward one */
  int32_t (*get_scale)(dfti_node *node, double *scale, int32_t id);
  int32_t (*set_scale)(dfti_node *node, double scale, int32_t id);
  /* A descriptor with the same settings, on the heap and not committed. */
  int32_t (*copy)(dfti_node *node, dfti_node **copy);
  int32_t (*get_input_distance)(dfti_node *node, int64_t *distance);
  int32_t (*get_output_distance)(dfti_node *node, int64_t *distance);
  int32_t (*get_transforms)(dfti_node *node, int64_t *count);
  int32_t (*set_input_distance)(dfti_node *node, int64_t distance);
  int32_t (*set_output_distance)(dfti_node *node, int64_t distance);
  int32_t (*set_transforms)(dfti_node *node, int64_t count);    /* several need both distances set */
  int32_t (*get_thread_limit)(dfti_node *node, int64_t *limit); /* once committed, the threads that it uses */
  int32_t (*set_thread_limit)(dfti_node *node, int64_t limit);  /* 0: the default */
  int32_t (*get_rank)(dfti_node *node, int64_t *rank);
  int32_t (*set_fwd_domain_distance)(dfti_node *node, int64_t distance);
  int32_t (*set_bwd_domain_distance)(dfti_node *node, int64_t distance);
  void (*destroy)(dfti_node *node);
  int32_t (*nop)(dfti_node *node);
  int32_t (*get_fwd_domain_distance)(dfti_node *node, int64_t *distance);
  int32_t (*get_bwd_domain_distance)(dfti_node *node, int64_t *distance);
  int32_t (*get_fwd_domain_strides)(dfti_node *node, int64_t *strides);
  int32_t (*get_bwd_domain_strides)(dfti_node *node, int64_t *strides);
  int32_t (*set_fwd_domain_strides)(dfti_node *node, const int64_t *strides);
  int32_t (*set_bwd_domain_strides)(dfti_node *node, const int64_t *strides);
} dfti_node_methods;

/* ---- backends ---- */

/* `commit` returns DFT_DECLINED and leaves the node alone; or uncommits it if need be, makes its plan, stores `bkd`,
 * `plan`, the compute functions, `layout_mode` and `status`, and returns 0; or fails, after which the next backend is
 * tried. `uncommit`, which may be missing, releases the plan; it returns 7 for a node of another backend. */
struct dfti_bkd {
  int32_t (*commit)(const dfti_bkd *record, dfti_node *node);
  int32_t (*uncommit)(const dfti_bkd *record, dfti_node *node);
  void *unused;
};

/* ---- the descriptor ---- */

enum dfti_flags {
  DFT_KERNEL_ONLY = 0x01,  /* compute with the node's kernel alone */
  DFT_2D_ONLY = 0x02,      /* compute with the two-dimensional driver alone */
  DFT_4STEP_SINGLE = 0x04, /* a four-step node with one transform */
  DFT_4STEP_FACTOR = 0x08, /* a descriptor inside a four-step plan */
  DFT_ABREAST = 0x10,      /* lines may run side by side, with other last bits than the node's kernel gives */
  DFT_FWD_STRIDES_SET = 0x80
};
enum dfti_flags2 {
  DFT_BWD_STRIDES_SET = 0x01,
  DFT_FWD_DISTANCE_SET = 0x08,
  DFT_BWD_DISTANCE_SET = 0x10,
  DFT_IN_ARENA = 0x80 /* the record and its dimensions lie in the caller's arena */
};
enum dfti_options { DFT_INPUT_MAY_CHANGE = 0x10 };

/* A descriptor, or a dimension of one. The core commit makes a chain of internal_rank nodes, the descriptor first and
 * linked by `next`, one for each internal dimension, with that dimension's kernels and the descriptor's settings. Node
 * kernels read all they need from the node that they belong to. Other backends keep what they need in `plan`. */
struct dfti_node {
  dfti_compute *compute_forward, *compute_backward; /* null unless committed */
  const dfti_bkd *bkd;                              /* the backend that committed it */
  void *plan;                                       /* and its data */
  dfti_mem_arena *arena;
  const dfti_bkd *const *bkdlist; /* backends in the order in which they are asked, then null */
  int32_t layout_mode;            /* how many arrays a computation takes */
  uint8_t flags, flags2;
  char magic[4];
  int32_t status;

  dfti_dims dims, batch; /* as set: `rank` dimensions, and a batch of one entry */
  int32_t rank;
  int32_t internal_rank;
  dfti_dims idims, ibatch; /* as committed. Complex: by stride, without lengths of 1 unless there is nothing else */

  void (*uncommit)(dfti_node *node);
  void (*destroy)(dfti_node *node);
  const dfti_node_methods *methods;
  const dfti_services *services;

  char name[10];
  int32_t domain, precision;
  int64_t n_transforms; /* of ibatch entry 0, like both distances */
  int32_t complex_storage, real_storage, conj_even_storage;
  int32_t placement, packed_format;
  int64_t input_stride, output_stride; /* of the node's dimension, like `length` */
  int32_t workspace, ordering, transposition;

  int64_t dim_index; /* place in the chain */
  int64_t length;
  int64_t half_length; /* n/2 + 1 of the first length n, on all nodes of a real chain */
  void *aux_buffer0, *aux_buffer1;
  double fwd_scale_d, bwd_scale_d; /* what this node's kernels multiply by */
  float fwd_scale_s, bwd_scale_s;
  double forward_scale, backward_scale; /* as set */
  int64_t log2_length;                  /* rounded down */
  int64_t input_offset, output_offset;
  int64_t input_distance, output_distance;
  int32_t kernels_set;
  int64_t total_length;         /* product of all lengths */
  int64_t total_complex_length; /* half_length times the lengths of the other dimensions */
  dfti_node *prev, *next;

  dfti_kernel *kernel_c_bwd, *kernel_c_fwd, *kernel_z_bwd, *kernel_z_fwd;
  dfti_kernel *hook_c_bwd, *hook_c_fwd, *hook_z_bwd, *hook_z_fwd; /* a whole four-step transform on all threads */
  dfti_kernel *kernel_s_bwd, *kernel_s_fwd, *kernel_d_bwd, *kernel_d_fwd;
  union {
    dfti_2d *in_place;
    dfti_2d_out *out;
  } dft2d_c, dft2d_z; /* by `placement` */
  dfti_2d_real *dft2d_s_fwd, *dft2d_d_fwd, *dft2d_s_bwd, *dft2d_d_bwd;
  /* The engine's real transforms for the node's storage format. */
  int32_t (*real_bwd_s)(const float *input, float *output, const void *spec, void *work);
  int32_t (*real_fwd_s)(const float *input, float *output, const void *spec, void *work);
  int32_t (*real_bwd_d)(const double *input, double *output, const void *spec, void *work);
  int32_t (*real_fwd_d)(const double *input, double *output, const void *spec, void *work);

  int64_t buffer_length; /* the longest length of the chain, on all its nodes */
  int32_t kpx_hint;
  void *spec_c_s, *spec_c_d, *spec_split_s, *spec_split_d, *spec_r_s, *spec_r_d; /* the engine's */
  int64_t work_size;     /* bytes that this node's kernels need */
  int64_t max_work_size; /* and the most that one of the chain needs, on its first node */

  int32_t thread_setting;
  int32_t threads;      /* that a computation uses */
  int32_t thread_limit; /* as set */
  int32_t options;
  int32_t committed_data;
  dfti_4step_data *fourstep;
  void (*fourstep_release)(dfti_node *node);
  int32_t thread_mode;

  /* Words of the core library's. */
  int32_t core_word;    /* copied unless it is 0 */
  int32_t core_setting; /* 2 at creation */
  int32_t inner;        /* 1: made by a backend for its own use */
  int32_t core_words[3];
  int64_t fwd_domain_offset, bwd_domain_offset;
  int32_t last_core_word;
};

/* A descriptor for `rank` lengths, with the distance of dimension i the product of the lengths before it. On success it
 * is stored at `handle`. The arena may be null. Real domain: the strides of the spectrum are the caller's to set. */
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_node(dfti_node **handle, int32_t precision, int32_t domain, int32_t rank,
                                                   const int64_t *lengths, dfti_mem_arena *arena);

/* The same with a list of backends: s or d, c for complex or r for real, one or more dimensions. */
#define ZELK_DFT_CREATE_1D_ARGS (dfti_node * *handle, int64_t length, dfti_mem_arena * arena)
#define ZELK_DFT_CREATE_MD_ARGS (dfti_node * *handle, int32_t rank, const int64_t *lengths, dfti_mem_arena *arena)

ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_sc1d ZELK_DFT_CREATE_1D_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_scmd ZELK_DFT_CREATE_MD_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_sr1d ZELK_DFT_CREATE_1D_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_srmd ZELK_DFT_CREATE_MD_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_dc1d ZELK_DFT_CREATE_1D_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_dcmd ZELK_DFT_CREATE_MD_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_dr1d ZELK_DFT_CREATE_1D_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_create_drmd ZELK_DFT_CREATE_MD_ARGS;

/* Gives the descriptor the backends of a class, and returns it. */
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_sc1d(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_scmd(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_sr1d(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_srmd(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_dc1d(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_dcmd(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_dr1d(dfti_node **handle);
ZELK_EXPORT dfti_node *zelk_dft_avx2_dfti_set_bkdlist_drmd(dfti_node **handle);

/* In verbose mode, reports the descriptor in a line: FFT(dci1024,tLim=0,desc:0x...). */
ZELK_EXPORT void zelk_dft_avx2_dfti_verbose(dfti_node *node);
/* Copies the version's text, without a terminator. Returns 0. */
ZELK_EXPORT int32_t zelk_dft_avx2_dfti_get_version_string(char *buffer, int32_t length);

/* ---- the core commit ----
 *
 * Commits a prepared descriptor: the core library lays out its chain of nodes, which get the kernels of this library.
 * The third and fourth argument are handed to the core library. */
#define ZELK_DFT_COMMIT_ARGS (dfti_node * node, void *unused, void *third, void *fourth)

ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_s_c2c_1d ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_s_c2c_md ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_d_c2c_1d ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_d_c2c_md ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_s_r2c_1d ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_s_r2c_md ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_d_r2c_1d ZELK_DFT_COMMIT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_commit_descriptor_core_d_r2c_md ZELK_DFT_COMMIT_ARGS;

/* ---- drivers: `count` transforms of a committed chain, on the calling thread ----
 *
 * Data begin at their first element, offsets included. `work` has the chain's max_work_size bytes. */
#define ZELK_DFT_DRIVER_ARGS (dfti_node * node, void *data, int64_t count, void *work)
#define ZELK_DFT_DRIVER_OUT_ARGS (dfti_node * node, void *input, void *output, int64_t count, void *work)

/* Complex data. For split storage, of one dimension only, each array is given by the address of a dfti_split. */
ZELK_EXPORT int32_t zelk_dft_avx2_xcforward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xcbackward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzforward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzbackward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xcforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xcbackward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzbackward_out ZELK_DFT_DRIVER_OUT_ARGS;

/* Real data with a packed spectrum, of one or two dimensions. */
ZELK_EXPORT int32_t zelk_dft_avx2_xsforward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xsbackward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdforward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdbackward ZELK_DFT_DRIVER_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xsforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xsbackward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdbackward_out ZELK_DFT_DRIVER_OUT_ARGS;

/* Real data with a complex spectrum. In place, input and output lie in one array. */
ZELK_EXPORT int32_t zelk_dft_avx2_xscforward ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xcsbackward ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdzforward ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzdbackward ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xscforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xcsbackward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xdzforward_out ZELK_DFT_DRIVER_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xzdbackward_out ZELK_DFT_DRIVER_OUT_ARGS;

/* One two-dimensional transform. Complex data, in place: */
ZELK_EXPORT dfti_2d zelk_dft_avx2_xcdft2d;
ZELK_EXPORT dfti_2d zelk_dft_avx2_xzdft2d;
/* Real data and packed spectra: */
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xscdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xcsdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xdzdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xzddft2d;
/* Real data and complex spectra: */
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xsccdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xccsdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xdzzdft2d;
ZELK_EXPORT dfti_2d_real zelk_dft_avx2_xzzddft2d;

/* ---- bodies: a thread's share of a transform ----
 *
 * They are told where their share begins and how long it is, and stop at the first failure, which they store at
 * `status` or return. Threads need work areas of their own. */

/* `count` vectors along the node's dimension, `distance` apart. */
#define ZELK_DFT_VECTORS_ARGS                                                                                          \
  (void *data, const int64_t *stride, const int64_t *distance, const int64_t *count, dfti_kernel *kernel,              \
   dfti_node *node, int32_t *status, void *work)
#define ZELK_DFT_VECTORS_OUT_ARGS                                                                                      \
  (void *input, void *output, const int64_t *input_stride, const int64_t *input_distance,                              \
   const int64_t *output_stride, const int64_t *output_distance, const int64_t *count, dfti_kernel *kernel,            \
   dfti_node *node, int32_t *status, void *work)
/* `count` columns along the second dimension, or pairs of columns of packed spectra; the node is the first one. */
#define ZELK_DFT_COLUMNS_ARGS                                                                                          \
  (void *data, const int64_t *stride1, const int64_t *stride2, const int64_t *count, dfti_kernel *kernel,              \
   dfti_node *node, int32_t *status, void *work)
#define ZELK_DFT_COLUMNS_OUT_ARGS                                                                                      \
  (void *input, void *output, const int64_t *count, dfti_kernel *kernel, dfti_node *node, int32_t *status, void *work)
/* All planes of the first two dimensions, for `range` indices of the last dimension. */
#define ZELK_DFT_PLANES_ARGS                                                                                           \
  (void *data, const int64_t *range, dfti_kernel *kernel1, dfti_kernel *kernel2, dfti_node *node, void *work)
#define ZELK_DFT_PLANES_OUT_ARGS                                                                                       \
  (void *input, void *output, const int64_t *range, dfti_kernel *kernel1, dfti_kernel *kernel2, dfti_node *node,       \
   void *work)
#define ZELK_DFT_PLANES_BACKWARD_ARGS                                                                                  \
  (void *input, void *output, const int64_t *range, dfti_node *node, dfti_node *unused, void *work)
/* All lines along `dimension`, which counts from 0 and isn't the first, for `range` indices of the last other one. */
#define ZELK_DFT_LINES_ARGS                                                                                            \
  (void *data, const int64_t *range, const int64_t *dimension, dfti_node *node, dfti_kernel *kernel,                   \
   dfti_node *dimension_node, void *work)
#define ZELK_DFT_LINES_OUT_ARGS                                                                                        \
  (void *input, void *output, const int64_t *range, const int64_t *dimension, dfti_kernel *kernel, dfti_node *node,    \
   dfti_node *dimension_node, void *work)

/* Complex data. `_nd_par` lines have input strides, `_nd_out_par` ones output strides. */
ZELK_EXPORT void zelk_dft_avx2_c2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_z2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_c2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_z2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_c2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_z2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_c2_nd_par ZELK_DFT_PLANES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_z2_nd_par ZELK_DFT_PLANES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_c2_nd_out_par ZELK_DFT_PLANES_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_z2_nd_out_par ZELK_DFT_PLANES_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_c1_nd_par ZELK_DFT_LINES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_z1_nd_par ZELK_DFT_LINES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_c1_nd_out_par ZELK_DFT_LINES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_z1_nd_out_par ZELK_DFT_LINES_ARGS;

/* Real data and packed spectra: vectors forward and backward; pairs of columns in either direction. */
ZELK_EXPORT void zelk_dft_avx2_sc2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_dz2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_cs2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_zd2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_sc2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_cs2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_dz2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_zd2_r_dft ZELK_DFT_COLUMNS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_cs2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_zd2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS;

/* Real data and complex spectra: forward vectors; backward vectors in place; backward columns; planes; lines, forward
 * in the output and backward into a dense array. */
ZELK_EXPORT void zelk_dft_avx2_ssc2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_ddz2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_ccs2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_zzd2_c_dft ZELK_DFT_VECTORS_ARGS;
ZELK_EXPORT void zelk_dft_avx2_ccs2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS;
ZELK_EXPORT void zelk_dft_avx2_zzd2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ssc2_nd_out_par ZELK_DFT_PLANES_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ddz2_nd_out_par ZELK_DFT_PLANES_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ssc1_nd_out_par ZELK_DFT_LINES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ddz1_nd_out_par ZELK_DFT_LINES_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ccs2_nd_out_par ZELK_DFT_PLANES_BACKWARD_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_zzd2_nd_out_par ZELK_DFT_PLANES_BACKWARD_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_ccs1_nd_out_par ZELK_DFT_LINES_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_zzd1_nd_out_par ZELK_DFT_LINES_OUT_ARGS;

/* ---- long transforms in four steps ----
 *
 * A length of len1 * len2 runs as len2 transforms of len1 points over the columns of a len1 x len2 matrix, a product
 * with twiddle factors, len1 transforms of len2 points over its rows, and a transposition. */
struct dfti_4step_data {
  int64_t len1, len2;         /* the shorter factor first */
  int64_t ld1, ld2;           /* lengths of their vectors in buffers */
  dfti_node *inner1, *inner2; /* one descriptor when both factors are equal */
  void *twiddles;
  int32_t mode; /* 0 with `buffer`, 1 without */
  int32_t lock;
  int32_t busy; /* 1 while a computation holds `buffer` */
  void *buffer; /* len1 * ld2 elements */
};

/* Makes the plan of `node`, whose descriptor is `top`. Any status but 0 leaves the node without one. */
ZELK_EXPORT int32_t zelk_dft_avx2_xc_init_data_1d_via_2d(dfti_node *node, dfti_node *top);
ZELK_EXPORT int32_t zelk_dft_avx2_xz_init_data_1d_via_2d(dfti_node *node, dfti_node *top);

/* The first two steps for `count` columns from `first` on, where source and destination point. direction: 1 forward. */
#define ZELK_DFT_4STEP_1_2_ARGS                                                                                        \
  (dfti_node * node, int64_t len1, int64_t len2, void *source, void *destination, dfti_kernel *kernel, int64_t count,  \
   void *work, dfti_4step_data *plan, int64_t first, int32_t direction)
ZELK_EXPORT int32_t zelk_dft_avx2_xc_4step_1_2 ZELK_DFT_4STEP_1_2_ARGS;
ZELK_EXPORT int32_t zelk_dft_avx2_xz_4step_1_2 ZELK_DFT_4STEP_1_2_ARGS;
/* The third step for `count` rows, in place; element j of a row lies at data[len1 * j]. */
#define ZELK_DFT_4STEP_3_ARGS(R)                                                                                       \
  (void *data, int64_t len1, int64_t len2, int64_t ld2, dfti_kernel *kernel, int64_t count, dfti_node *inner,          \
   void *work, R scale)
ZELK_EXPORT int32_t zelk_dft_avx2_xc_4step_3 ZELK_DFT_4STEP_3_ARGS(float);
ZELK_EXPORT int32_t zelk_dft_avx2_xz_4step_3 ZELK_DFT_4STEP_3_ARGS(double);

/* ---- moving data ---- */

/* y[i * incy] = x[i * incx]; nothing when an increment is 0. Negative increments count from x and y as given. */
#define ZELK_DFT_COPY_ARGS(T) (const int64_t *n, const T *x, const int64_t *incx, T *y, const int64_t *incy)
ZELK_EXPORT void zelk_dft_avx2_dft_scopy ZELK_DFT_COPY_ARGS(float);
ZELK_EXPORT void zelk_dft_avx2_dft_dcopy ZELK_DFT_COPY_ARGS(double);
ZELK_EXPORT void zelk_dft_avx2_dft_ccopy ZELK_DFT_COPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_dft_avx2_dft_zcopy ZELK_DFT_COPY_ARGS(zelk_complex_double);

/* x[i * incx] *= alpha */
#define ZELK_DFT_SCAL_ARGS(R, T) (const int64_t *n, const R *alpha, T *x, const int64_t *incx)
ZELK_EXPORT void zelk_dft_avx2_dft_csscal ZELK_DFT_SCAL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_dft_avx2_dft_zdscal ZELK_DFT_SCAL_ARGS(double, zelk_complex_double);

/* n vectors of m elements, ld apart, to any strides: dst[j * ds + r * dv] = src[r * ld + j]. */
#define ZELK_DFT_SCATTER_ARGS(T) (int64_t m, int64_t n, const T *src, int64_t ld, T *dst, int64_t ds, int64_t dv)
ZELK_EXPORT void zelk_dft_avx2_scatter_c_c ZELK_DFT_SCATTER_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_dft_avx2_scatter_z_z ZELK_DFT_SCATTER_ARGS(zelk_complex_double);

ZELK_END

#endif
