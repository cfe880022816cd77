// A single long transform on several threads: the columns of a matrix go into a buffer, then its rows to the output.
#include "core/dft/long.h"

#include "core/dft/share.h"

namespace {

// In complex numbers: 131072 of them.
constexpr int64_t shortest = 1 << 17;
// Compared with len1, the number of rows. 128 rows make eight blocks of 16 to share out in the
// second pass.
constexpr int64_t fewest_rows = 128; // to keep all threads busy with whole cache lines

// Left undefined, so that a type without functions of its own fails to compile.
template <class T> struct functions;
#define FUNCTIONS(T, p, t, scal)                                                                                       \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto make_plan = zelk_dft_avx2_x##t##_init_data_1d_via_2d;                                        \
    static constexpr auto columns = zelk_dft_avx2_x##t##_4step_1_2;                                                    \
    static constexpr auto scatter = zelk_dft_avx2_scatter_##t##_##t;                                                   \
    static constexpr auto scale = zelk_dft_avx2_dft_##scal;                                                            \
    static constexpr auto forward = &dfti_node::kernel_##t##_fwd, backward = &dfti_node::kernel_##t##_bwd;             \
    static constexpr auto forward_hook = &dfti_node::hook_##t##_fwd, backward_hook = &dfti_node::hook_##t##_bwd;       \
    static constexpr auto forward_scale = &dfti_node::fwd_scale_##p, backward_scale = &dfti_node::bwd_scale_##p;       \
  };
FUNCTIONS(zelk_complex_float, s, c, csscal)
FUNCTIONS(zelk_complex_double, d, z, zdscal)

template <class T, bool forward>
int32_t transform(void *input, void *output, void *buffer, dfti_node *node, void *work) {
  using use = functions<T>;
  dfti_4step_data *const plan = node->fourstep;
  const int64_t len1 = plan->len1, len2 = plan->len2, one = 1;
  constexpr auto kernel = forward ? use::forward : use::backward;
  // Applied in the second pass only, so each number is scaled once.
  const auto scale = node->*(forward ? use::forward_scale : use::backward_scale);
  // 16 numbers take 128 bytes in single and 256 in double precision, whole cache lines if the
  // array begins on one.
  constexpr int64_t block = 16;
  T *const x = static_cast<T *>(input), *const y = static_cast<T *>(output), *const rows = static_cast<T *>(buffer);
  // First pass: each thread transforms its share of the len2 columns and writes them to the
  // buffer, where rows lie plan->ld2 apart. It has to end on all threads before the next pass, as
  // each row takes a number from every column.
  const int32_t status = share_out(node, len2, block, work, [&](int64_t first, int64_t count, void *area) {
    return use::columns(node, len1, len2, x + first, rows + first, plan->inner1->*kernel, count, area, plan, first,
                        forward);
  });
  // After a failure the buffer may be incomplete, so the rows are left alone.
  if (status) return status;
  // The second pass reads the buffer and no longer the input, so writing the output can't spoil
  // what is still needed, even if both are one array.
  return share_out(node, len1, block, work, [&](int64_t first, int64_t count, void *area) {
    // A share may hold many blocks. With `first` 32 and `count` 40 the loop takes rows 32 to 47,
    // 48 to 63 and 64 to 71.
    for (const int64_t end = first + count; first < end; first += block) {
      const int64_t together = std::min(block, end - first);
      for (int64_t r = first; r < first + together; ++r) {
        T *const row = rows + r * plan->ld2;
        if (const int32_t failure = (plan->inner2->*kernel)(row, row, plan->inner2, area)) return failure;
        if (scale != 1) use::scale(&len2, &scale, row, &one);
      }
      // Row r begins at y[r] and goes on in steps of len1. Taking 16 neighbouring rows together
      // fills runs of the output instead of single numbers.
      use::scatter(len2, together, rows + first * plan->ld2, plan->ld2, y + first, len1, 1);
    }
    return 0;
  });
}

// With the plan's buffer, or one of its own while another computation has that.
template <class T, bool forward> int32_t compute(const void *input, void *output, dfti_node *node, void *work) {
  dfti_4step_data *const plan = node->fourstep;
  zelk_serv_lock(&plan->lock);
  // The lock guards the flag only and isn't held while computing, so a second caller doesn't wait
  // but allocates.
  const bool shared = plan->buffer && !plan->busy;
  if (shared) plan->busy = 1;
  zelk_serv_unlock(&plan->lock);
  void *const buffer = shared ? plan->buffer : zelk_serv_allocate(plan->len1 * plan->ld2 * sizeof(T), 4096);
  // Only an allocation can have failed here, since a shared buffer isn't null. So `busy` needn't
  // be reset.
  if (!buffer) return DFT_NO_MEMORY;
  const int32_t status = transform<T, forward>(const_cast<void *>(input), output, buffer, node, work);
  if (!shared) {
    zelk_serv_deallocate(buffer);
    return status;
  }
  // Reached after a failed transform, too. Otherwise the plan's buffer would stay taken for good.
  zelk_serv_lock(&plan->lock);
  plan->busy = 0;
  zelk_serv_unlock(&plan->lock);
  return status;
}

template <class T> void install(dfti_node *node, int32_t threads) {
  using use = functions<T>;
  if (use::make_plan(node, node)) return; // it stays on one thread
  const dfti_4step_data &plan = *node->fourstep;
  // With too few rows the plan is given back and the hooks stay untouched.
  if (plan.len1 < fewest_rows) return node->fourstep_release(node);
  // share_out allocates this much for each further thread, and both inner transforms work in that
  // area.
  node->max_work_size = std::max({node->max_work_size, plan.inner1->work_size, plan.inner2->work_size});
  node->*use::forward_hook = compute<T, true>;
  node->*use::backward_hook = compute<T, false>;
  node->threads = threads;
}

} // namespace

void share_long_transform(dfti_node *node, int32_t threads) {
  // Whatever fails a test is left as it was. The last test keeps an existing plan from being
  // replaced.
  if (threads <= 1 || node->arena || node->domain != DFT_COMPLEX || node->internal_rank != 1 ||
      node->complex_storage != DFT_PAIRS || node->n_transforms != 1 || node->input_stride != 1 ||
      node->output_stride != 1 || node->workspace == DFT_WORKSPACE_AVOIDED || node->length < shortest || node->fourstep)
    return;
  node->precision == DFT_SINGLE ? install<zelk_complex_float>(node, threads)
                                : install<zelk_complex_double>(node, threads);
}
