#include "db/fn_kernels.h"

#include "util/refuse.h"

namespace vor::db::disk {

bool too_many_rows() {
    return util::refuse("a function makes at most %lu rows.\n", max_generated_rows);
}

bool wrong_kind(const char* name) {
    return util::refuse("unsupport type in function %s\n", name);
}

bool is_kind(const col& arg, fn_kind kind) {
    if (kind == kind::count) return kind(arg.val_at(0).info());
    const val_info type = arg.kind();
    return !type.is_valid() || kind(type);
}

bool takes(const fn_args& args, std::initializer_list<fn_kind> kinds, const char* name) {
    if (args.size != kinds.size()) return false;
    for (const col& arg : args)
        if (arg.rows() == 0) return false;
    for (u64 i = 0; i < args.size; ++i)
        if (!is_kind(args[i], kinds.begin()[i])) return name && wrong_kind(name);
    return true;
}

bool one_row(col& out, val value) {
    out.add(dataset::no_row, std::move(value));
    return true;
}

}  // namespace vor::db::disk
