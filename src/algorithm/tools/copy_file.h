// Copying a whole file.

#pragma once

namespace vor {

// Returns false on failure, with the destination unchanged.
[[nodiscard]] bool copy(const char* source, const char* destination);

}  // namespace vor
