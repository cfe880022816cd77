// What a kernel that fills rows of a sparse product writes.
#pragma once

namespace zelk {

enum class fill { pattern, values, both };

inline constexpr bool fills_columns(fill what) { return what != fill::values; }
inline constexpr bool fills_values(fill what) { return what != fill::pattern; }

} // namespace zelk
