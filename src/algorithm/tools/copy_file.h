// Copying a whole file.

#pragma once

namespace vor {

// False when that failed: the destination is then as it was.
[[nodiscard]] bool copy(const char* source, const char* destination);

}  // namespace vor
