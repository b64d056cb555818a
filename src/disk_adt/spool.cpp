#include "disk_adt/spool.h"

#include <unistd.h>

namespace vor::disk_adt {

bool spool::append(const void* bytes, u64 n) {
    if (!file.is_open()) {
        if (!file.open(path, rec_file::mode::empty)) return false;
        ::unlink(path.data);
    }
    if (!file.write(end, bytes, n)) return false;
    end += n;
    return true;
}

bool spool::read(u64 at, void* to, u64 n) const {
    return file.read(at, to, n) == static_cast<i64>(n);
}

}  // namespace vor::disk_adt
