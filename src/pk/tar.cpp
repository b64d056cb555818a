#include "pk/tar.h"

#include <cstring>
#include <utility>

namespace vor::pk {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;

namespace {

constexpr char magic[6] = {'Q', 'A', 'R', 'C', 'V', '1'};

// What is left to read.
struct source : xstring_view {
    bool take(u64 n, xstring_view& out) {
        if (n > length) return false;
        out = {data, n};
        data += n;
        length -= n;
        return true;
    }
    template <class T>
    bool take(T& number) {
        xstring_view bytes;
        if (!take(sizeof number, bytes)) return false;
        std::memcpy(&number, bytes.data, sizeof number);
        return true;
    }
};

bool read_member(source& archive, tar_v1::fi& out) {
    u8 length;
    xstring_view name;
    u64 size;
    if (!archive.take(length) || !archive.take(length, name) || !archive.take(size)) return false;
    out.name = xstring(name);
    return archive.take(size, out.content);
}

}  // namespace

bool tar_v1::app(const xstring& name) {
    if (name.length > longest_name || !end_member()) return false;
    const u8 length = static_cast<u8>(name.length);
    const u64 size = 0;
    if (!file.write(&length, 1) || !file.write(name.data, length) ||
        !file.write(&size, sizeof size))
        return false;
    content = file.length();
    ++members;
    return true;
}

bool tar_v1::finish() {
    return end_member() && file.overwrite(sizeof magic, &members, sizeof members);
}

bool tar_v1::end_member() {
    if (file.length() == 0) return file.write(magic, sizeof magic) && file.write(&members, 4);
    const u64 size = file.length() - content;
    return content == 0 || file.overwrite(content - sizeof size, &size, sizeof size);
}

bool tar_uk(const xstring_view& archive, vector<tar_v1::fi>& members) {
    source left{archive};
    xstring_view head;
    u32 count;
    if (!left.take(sizeof magic, head) || std::memcmp(head.data, magic, sizeof magic) != 0 ||
        !left.take(count))
        return false;
    for (; count; --count) {
        tar_v1::fi member;
        if (!read_member(left, member)) return false;
        members.push_back(std::move(member));
    }
    return true;
}

}  // namespace vor::pk
