/*
 * Smooths one image twice with the same task, first by direct sums and then by Fourier transforms,
 * and compares one element with its exact value. The task is created, edited, run and deleted in
 * that order.
 */
#include "zelk_avx2/conv.h"

#include "examples/tour/tour.h"

using namespace zelk::bench;

void tour_conv() {
  // An image, element (i, j) = i + 10 j, and the mean over 3 x 3 elements, where the mask lies inside.
  const int32_t image_size[] = {500, 400}, mask_size[] = {3, 3}, size[] = {498, 398}, start[] = {2, 2};
  auto image = buffer<double>(500 * 400), result = buffer<double>(498 * 398);
  for (int j = 0; j < 400; ++j) {
    for (int i = 0; i < 500; ++i) image.get()[500 * j + i] = i + 10 * j;
  }
  double mask[9];
  for (double &m : mask) m = 1.0 / 9;
  conv_task *task = nullptr;
  zelk_conv_avx2_newtask(&task, CONV_CONVOLUTION, 0, CONV_DIRECT, CONV_REAL, CONV_DOUBLE, 2, image_size, mask_size,
                         size);
  // The full convolution has 502 x 402 elements. Skipping 2 in each direction and keeping 498 x
  // 398 leaves those where the whole mask meets the image.
  zelk_conv_avx2_edittask(task, CONV_SET_START, start);
  const auto run = [&] { zelk_conv_avx2_exec(task, image.get(), nullptr, mask, nullptr, result.get(), nullptr); };
  run();
  // This is element (6, 4) of the full result, the mean over i = 4 ... 6 and j = 2 ... 4, hence 5
  // + 10 * 3 = 35.
  show("element (4, 2) of a smoothed image", result.get()[498 * 2 + 4], 5 + 10 * 3, 1e-12);
  const double operations = 2.0 * 9 * 498 * 398;
  show_race("smoothing an image with 3 x 3 elements", operations, "flop", run, arithmetic_limit<double>(operations));

  const int32_t transforms = CONV_TRANSFORMS;
  zelk_conv_avx2_edittask(task, CONV_SET_MODE, &transforms);
  run();
  show("the same by Fourier transforms", result.get()[498 * 2 + 4], 5 + 10 * 3, 1e-9);
  zelk_conv_avx2_deletetask(&task);
}
