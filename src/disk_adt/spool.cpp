#include "disk_adt/spool.h"

#include "util/new_file.h"

namespace vor::disk_adt {

bool spool::append(const void* bytes, u64 n) {
    const bool is_open = file.is_open() || file.open_unnamed(util::directory_of(built));
    if (!is_open || !file.write(end, bytes, n)) return report_errno(built);
    end += n;
    return true;
}

bool spool::read(u64 at, void* to, u64 n) const {
    return file.read(at, to, n) == static_cast<i64>(n) || report_errno(built);
}

}  // namespace vor::disk_adt
