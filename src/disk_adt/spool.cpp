#include "disk_adt/spool.h"

#include <string.h>
#include <unistd.h>

#include <atomic>

namespace vor::disk_adt {

using adt::string::xstring;
using adt::string::xstring_view;

static xstring name_beside(const xstring& path) {
    static std::atomic<u64> count;
    const void* slash = memrchr(path.data, '/', path.length);
    const u64 dir_len = slash ? u64(static_cast<const char*>(slash) - path.data) + 1 : 0;
    const xstring_view last(path.data + dir_len, path.length - dir_len);
    return xstring(path.data, dir_len) + xstring::to_string(count++) + '.' + last;
}

bool spool::append(const void* bytes, u64 n) {
    if (!file.is_open()) {
        const xstring name = name_beside(path);
        if (!file.open(name, rec_file::mode::empty)) return false;
        ::unlink(name.data);
    }
    if (!file.write(end, bytes, n)) return false;
    end += n;
    return true;
}

bool spool::read(u64 at, void* to, u64 n) const {
    return file.read(at, to, n) == static_cast<i64>(n);
}

}  // namespace vor::disk_adt
