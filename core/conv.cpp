// The threads of convolutions.
#include "core/team.h"
#include "core/zelk_core_conv.h"

// Gives on_parts the team limit as the number of parts; all calls share one record.
void zelk_conv_do_parallel(void (*body)(int32_t index, int32_t count, void *record), void *record) {
  const int count = zelk_core_team_limit();
  on_parts(count, [=](int index) { body(index, count, record); });
}
