#include "db/fn_kernels.h"

#include <cstdio>

namespace vor::db::disk {

bool refuse(const char* name) {
    std::printf("unsupport type in function %s\n", name);
    return false;
}

bool takes(const fn_args& args, std::initializer_list<fn_kind> kinds, const char* name) {
    if (args.size != kinds.size()) return false;
    for (const col& arg : args)
        if (arg.rows() == 0) return false;
    for (u64 i = 0; i < args.size; ++i)
        if (!kinds.begin()[i](args[i].values[0].info())) return name && refuse(name);
    return true;
}

bool one_row(col& out, val value) {
    out.add(dataset::no_row, std::move(value));
    return true;
}

}  // namespace vor::db::disk
