#include "db/sql/int_range.h"

#include <algorithm>
#include <cmath>

namespace vor::db::sql {

using disk::op_type;
using disk::val;
using wide = int_range::wide;

namespace {

constexpr int_range everything{-(wide(1) << 100), wide(1) << 100};

wide whole(double rounded) {
    return rounded <= -0x1p90 ? everything.from : rounded >= 0x1p90 ? everything.to : wide(rounded);
}

}  // namespace

int_range range_of(disk::val_info column) {
    const int bits = 8 << column.size;
    if (column.is_unsigned()) return {0, (wide(1) << bits) - 1};
    return {-(wide(1) << (bits - 1)), (wide(1) << (bits - 1)) - 1};
}

int_range matching(op_type op, const val& v) {
    constexpr int_range nothing{everything.to, everything.from};
    wide below, above;  // v itself, or its neighbours when it has a fraction
    if (v.info().is_integer()) {
        below = above = v.info().is_unsigned() ? wide(u64(val::val_x2u64(v, false)))
                                               : wide(i64(val::val_x2i64(v, false)));
    } else {
        const double number = double(val::val_x2dbl(v, false));
        if (std::isnan(number)) return nothing;
        below = whole(std::floor(number));
        above = whole(std::ceil(number));
    }
    switch (op) {
        case op_type::eq:
            return {above, below};
        case op_type::gt:
            return {below + 1, everything.to};
        case op_type::ge:
            return {above, everything.to};
        case op_type::lt:
            return {everything.from, above - 1};
        default:
            return {everything.from, below};
    }
}

int_range common(const int_range& a, const int_range& b) {
    return {std::max(a.from, b.from), std::min(a.to, b.to)};
}

}  // namespace vor::db::sql
