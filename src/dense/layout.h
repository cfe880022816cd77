// How dense matrices lie in memory.
#pragma once

namespace zelk {

// By the letter that names it.
enum class layout : char { row_major = 'c', column_major = 'f' };

} // namespace zelk
