// Fields of records and entries as they lie in files: unaligned, so they are copied, never referred
// to.

#pragma once

#include <cstring>

#include "adt/types.h"

namespace vor::disk_adt {

template <class T>
T get_field(const void* record, u64 at) {
    T field;
    std::memcpy(&field, static_cast<const char*>(record) + at, sizeof field);
    return field;
}

template <class T>
void set_field(void* record, u64 at, const T& field) {
    std::memcpy(static_cast<char*>(record) + at, &field, sizeof field);
}

}  // namespace vor::disk_adt
