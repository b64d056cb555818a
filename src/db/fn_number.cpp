// Built-in functions on numbers, conversions to numbers, and columns made from a count.

#include "algorithm/misc.h"
#include "db/fn_kernels.h"

namespace vor::db::disk {

using namespace kind;

#define VOR_MATH(name)                                                                 \
    bool col::eval_fn_##name(col& out, const fn_args& args) {                          \
        return takes(args, {number}, #name) && per_row<1>(out, args, val::val_##name); \
    }
VOR_MATH(abs)
VOR_MATH_FN_LIST(VOR_MATH)
#undef VOR_MATH

// The exponent may be anything; an empty column reads as NULL.
bool col::eval_fn_pow(col& out, const fn_args& args) {
    if (args.size != 2 || args[0].rows() == 0) return false;
    if (!is_kind(args[0], number)) return wrong_kind("pow");
    return per_row<2>(out, args, val::val_pow);
}

namespace {

// Texts are parsed.
bool convert(col& out, const fn_args& args, val (*to)(const val&, bool)) {
    return per_row<1>(out, args, [to](const val& v) { return to(v, true); });
}

}  // namespace

#define VOR_CONVERSION(name)                                              \
    bool col::eval_fn_##name(col& out, const fn_args& args) {             \
        return takes(args, {any}) && convert(out, args, val::val_##name); \
    }
VOR_CONVERSION(x2i32)
VOR_CONVERSION(x2i64)
VOR_CONVERSION(x2u08)
VOR_CONVERSION(x2u16)
VOR_CONVERSION(x2u32)
VOR_CONVERSION(x2u64)
VOR_CONVERSION(x2flt)
VOR_CONVERSION(x2dbl)
#undef VOR_CONVERSION

// These two also take a column without rows.
bool col::eval_fn_x2i08(col& out, const fn_args& args) {
    return args.size == 1 && convert(out, args, val::val_x2i08);
}
bool col::eval_fn_x2i16(col& out, const fn_args& args) {
    return args.size == 1 && convert(out, args, val::val_x2i16);
}

bool col::eval_fn_pi(col& out, const fn_args& args) {
    return args.size == 0 && one_row(out, val(3.141592653589793));
}

bool col::eval_fn_e(col& out, const fn_args& args) {
    return args.size == 0 && one_row(out, val(2.718281828459045));
}

namespace {

template <class F>
bool generate(col& out, u64 rows, F f) {
    if (rows > max_generated_rows) return too_many_rows();
    out.resize(rows);
    for (u64 i = 0; i < rows; ++i) {
        out.ids[i] = dataset::no_row;
        out.values[i] = f(i);
    }
    return true;
}

}  // namespace

bool col::eval_fn_seq(col& out, const fn_args& args) {
    return takes(args, {count}, "seq") &&
           generate(out, u64(val::val_x2u64(args[0].values[0], true)),
                    [](u64 i) { return val(i); });
}

// Doubles from 0 to 1.
bool col::eval_fn_rand(col& out, const fn_args& args) {
    return takes(args, {count}, "seq") &&
           generate(out, u64(val::val_x2u64(args[0].values[0], true)), [](u64) {
               return val(static_cast<double>(algorithm::rnd_bw(0, ~u64{0})) * 0x1p-64);
           });
}

bool col::eval_fn_constants(col& out, const fn_args& args) {
    return takes(args, {any, count}, "constants") &&
           generate(out, u64(val::val_x2u64(args[1].values[0], true)),
                    [&](u64) { return args[0].values[0]; });
}

}  // namespace vor::db::disk
