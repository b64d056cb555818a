// Queries of a column's declaration (type_fd).
//
// The type queries work for numbers only. Those for texts, dates and times are always false.

#include "db/disk/field.h"

namespace vor::db::disk {

#define VOR_IS_TYPE(name, T)                        \
    bool type_fd::is_type_##name() const {          \
        return dynamic_cast<const field<T>*>(this); \
    }
VOR_IS_TYPE(int08, i8)
VOR_IS_TYPE(int16, i16)
VOR_IS_TYPE(int32, i32)
VOR_IS_TYPE(int64, i64)
VOR_IS_TYPE(uint08, u8)
VOR_IS_TYPE(uint16, u16)
VOR_IS_TYPE(uint32, u32)
VOR_IS_TYPE(uint64, u64)
VOR_IS_TYPE(float, float)
VOR_IS_TYPE(double, double)
#undef VOR_IS_TYPE

#define VOR_NO(name)                       \
    bool type_fd::is_type_##name() const { \
        return false;                      \
    }
VOR_NO(string)
VOR_NO(date)
VOR_NO(time)
VOR_NO(fp)
VOR_NO(bin)
#undef VOR_NO

#define VOR_IS_DECLARED(name)         \
    bool type_fd::is_##name() const { \
        return name;                  \
    }
VOR_IS_DECLARED(allow_repeat)
VOR_IS_DECLARED(allow_inc)
VOR_IS_DECLARED(allow_null)
VOR_IS_DECLARED(range_full)
VOR_IS_DECLARED(range_ate_f)
VOR_IS_DECLARED(dis_ate_u)
VOR_IS_DECLARED(dis_ate_r)
#undef VOR_IS_DECLARED

// Every column has its index from the beginning, and never a second one.
bool type_fd::create_index() {
    return false;
}

}  // namespace vor::db::disk
