// The lists of backends. The first that takes a descriptor has it, so special ones stand before general ones.
#include "dft/backends.h"

#include "core/zelk_core_dft.h"

namespace zelk::dft {

// The core library's, which takes what no other does and runs it on the kernels of the core commit. That one has no
// driver for split storage of more dimensions, which gets here only when its own backend has failed.
template <int32_t (*core_commit)(dfti_node *)> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  // The refusal comes before core_commit is called, so nothing has been set up for a node that is
  // turned away here. All three conditions must hold: real nodes pass at any rank, and so do
  // complex ones whose storage isn't split.
  if (node->domain == DFT_COMPLEX && node->complex_storage == DFT_SPLIT && node->internal_rank > 1)
    return DFT_UNSUPPORTED;
  const int32_t status = core_commit(node);
  // A failure returns before bkd and the flags are set below, and the caller gets the core's own
  // status.
  if (status) return status;
  node->bkd = record;
  // The walk starts at the node itself and ends at a null next, so a chain of three nodes gets the
  // flag three times. The bit is ored in, which keeps the flags that the core commit has set.
  for (dfti_node *dimension = node; dimension; dimension = dimension->next) dimension->flags |= DFT_ABREAST;
  return DFT_OK;
}
// Each core commit function makes a record of its own. The slot where other backends put their
// uncommit stays null.
template <int32_t (*core_commit)(dfti_node *)>
static constexpr dfti_bkd general = {commit<core_commit>, nullptr, nullptr};

// Ranges overlap, so order decides: 1024 points are offered to c1d_pow2 before c1d_small, which
// also covers them. The Bluestein backends stand behind the general one and get only what it
// declines. The null ends the list, and must stay last.
template <class T, auto core_commit> static constexpr const dfti_bkd *c1d[] = {
    &backends<T>::c1d_pow2,      &backends<T>::c1d_mixed_radix,   &backends<T>::c1d_n96,
    &backends<T>::c1d_n168,      &backends<T>::c1d_batched,       &split_many,
    &backends<T>::split_one,     &backends<T>::c1d_small,         &general<core_commit>,
    &backends<T>::c1d_bluestein, &backends<T>::c1d_bluestein_one, nullptr};

// Both precisions share this list, so cmd_small_s is also asked about double nodes and must
// decline them itself. Split storage with an internal rank above 1 gets nothing from the general
// entry: if the three split backends decline it, the list is exhausted.
template <class T, auto core_commit> static constexpr const dfti_bkd *cmd[] = {
    // pairs
    &backends<T>::cmd_cube3, &backends<T>::cmd_square2, &backends<T>::cmd_2d, &cmd_small_s, &backends<T>::cmd_3d,
    &backends<T>::cmd_4d,
    // split storage
    &cmd_split, &split_many, &backends<T>::split_one, &general<core_commit>, nullptr};

// An odd length above 4096, such as 5001, is outside the ranges of r1d_small and r1d_large and
// moves on to the entries below them. As for complex data, Bluestein comes after the general
// entry.
template <class T, auto core_commit> static constexpr const dfti_bkd *r1d[] = {
    // one transform, and batches side by side
    &backends<T>::r1d_small, &backends<T>::r1d_large, &backends<T>::r1d_batched, &general<core_commit>,
    // any length
    &backends<T>::r1d_bluestein, &backends<T>::r1d_bluestein_one, nullptr};

// The general entry is the last resort here, and its test for split storage never applies, since
// it asks for a complex domain.
template <class T, auto core_commit> static constexpr const dfti_bkd *rmd[] = {
    // one after another, and side by side
    &backends<T>::rmd_cube3,
    &backends<T>::rmd_square2,
    &backends<T>::rmd_3d,
    &backends<T>::rmd_2d_even,
    &backends<T>::rmd_batched2,
    &general<core_commit>,
    nullptr};

} // namespace zelk::dft

// A class: its letter, precision, domain, rank and list.
#define CLASS_1D(name, T, precision, domain, list, core_commit)                                                        \
  int32_t zelk_dft_avx2_dfti_create_##name ZELK_DFT_CREATE_1D_ARGS {                                                   \
    const int32_t status = zelk_dft_avx2_dfti_create_node(handle, precision, domain, 1, &length, arena);               \
    if (!status) (*handle)->bkdlist = zelk::dft::list<T, core_commit>;                                                 \
    return status;                                                                                                     \
  }                                                                                                                    \
  SET_LIST(name, T, list, core_commit)
// As in one dimension, but rank and lengths come from the caller. The list is attached only once
// the node has been created.
#define CLASS_MD(name, T, precision, domain, list, core_commit)                                                        \
  int32_t zelk_dft_avx2_dfti_create_##name ZELK_DFT_CREATE_MD_ARGS {                                                   \
    const int32_t status = zelk_dft_avx2_dfti_create_node(handle, precision, domain, rank, lengths, arena);            \
    if (!status) (*handle)->bkdlist = zelk::dft::list<T, core_commit>;                                                 \
    return status;                                                                                                     \
  }                                                                                                                    \
  SET_LIST(name, T, list, core_commit)
// Puts the class's list back on an existing node and changes nothing else in it. Both handle and
// *handle are dereferenced unchecked, so they must be valid. The list is static and shared by all
// nodes of the class; a node doesn't own it.
#define SET_LIST(name, T, list, core_commit)                                                                           \
  dfti_node *zelk_dft_avx2_dfti_set_bkdlist_##name(dfti_node **handle) {                                               \
    (*handle)->bkdlist = zelk::dft::list<T, core_commit>;                                                              \
    return *handle;                                                                                                    \
  }

// Each line defines a create function and a set_bkdlist function. The columns must agree with each
// other: all core commits have the same signature, so a wrong one would still compile.
CLASS_1D(sc1d, float, DFT_SINGLE, DFT_COMPLEX, c1d, zelk_dft_commit_node_s_c2c_1d_omp)
CLASS_MD(scmd, float, DFT_SINGLE, DFT_COMPLEX, cmd, zelk_dft_commit_node_s_c2c_md_omp)
CLASS_1D(sr1d, float, DFT_SINGLE, DFT_REAL, r1d, zelk_dft_commit_node_s_r2c_1d_omp)
CLASS_MD(srmd, float, DFT_SINGLE, DFT_REAL, rmd, zelk_dft_commit_node_s_r2c_md_omp)
CLASS_1D(dc1d, double, DFT_DOUBLE, DFT_COMPLEX, c1d, zelk_dft_commit_node_d_c2c_1d_omp)
CLASS_MD(dcmd, double, DFT_DOUBLE, DFT_COMPLEX, cmd, zelk_dft_commit_node_d_c2c_md_omp)
CLASS_1D(dr1d, double, DFT_DOUBLE, DFT_REAL, r1d, zelk_dft_commit_node_d_r2c_1d_omp)
CLASS_MD(drmd, double, DFT_DOUBLE, DFT_REAL, rmd, zelk_dft_commit_node_d_r2c_md_omp)
