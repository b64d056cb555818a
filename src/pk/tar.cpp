#include "pk/tar.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

namespace vor::pk {

using adt::vector;
using adt::string::xstring;

namespace {

constexpr char magic[6] = {'Q', 'A', 'R', 'C', 'V', '1'};
constexpr u64 copy_length = 1 << 20;

struct source {
    FILE* file;
    u64 size = 0;

    explicit source(const xstring& path)
        : file(path.length ? std::fopen(path.data, "rb") : nullptr) {
        if (!file) return;
        const long end = std::fseek(file, 0, SEEK_END) == 0 ? std::ftell(file) : -1;
        if (end >= 0 && end < __LONG_MAX__ && std::fseek(file, 0, SEEK_SET) == 0) {
            size = static_cast<u64>(end);
        } else {  // a directory or a pipe
            std::fclose(file);
            file = nullptr;
        }
    }
    ~source() {
        if (file) std::fclose(file);
    }
    source(const source&) = delete;
    source& operator=(const source&) = delete;

    bool read(void* to, u64 n) { return std::fread(to, 1, n, file) == n; }
    u64 left() { return size - static_cast<u64>(std::ftell(file)); }
};

bool copy_bytes(source& from, new_file& to, u64 n, char* buffer) {
    while (n > 0) {
        const u64 part = std::min(n, copy_length);
        if (!from.read(buffer, part) || !to.write(buffer, part)) return false;
        n -= part;
    }
    return true;
}

// Leaves the archive at the first member's content.
bool read_member(source& archive, tar_v1::fi& out) {
    u8 length;
    if (!archive.read(&length, 1)) return false;
    out.name.resize(length);
    return archive.read(out.name.data, length) && archive.read(&out.size, sizeof out.size) &&
           out.size <= archive.left();
}

bool read_index(source& archive, vector<tar_v1::fi>& out) {
    char head[sizeof magic];
    u32 count;
    if (!archive.read(head, sizeof head) || std::memcmp(head, magic, sizeof magic) != 0 ||
        !archive.read(&count, sizeof count))
        return false;
    for (; count; --count) {
        tar_v1::fi member;
        if (!read_member(archive, member) || !is_plain_name(member.name) ||
            std::fseek(archive.file, static_cast<long>(member.size), SEEK_CUR) != 0)
            return false;
        out.push_back(std::move(member));
    }
    return true;
}

}  // namespace

bool tar_v1::create(const xstring& path) {
    return archive.create(path) && archive.write(magic, sizeof magic) &&
           archive.write(&members, sizeof members);
}

bool tar_v1::app(const xstring& path) {
    if (path.length > 255) return false;
    source file(path);
    if (!file.file) return false;
    const u8 length = static_cast<u8>(path.length);
    const std::unique_ptr<char[]> buffer(new char[copy_length]);
    if (!archive.write(&length, 1) || !archive.write(path.data, path.length) ||
        !archive.write(&file.size, sizeof file.size) ||
        !copy_bytes(file, archive, file.size, buffer.get()))
        return false;
    ++members;
    return archive.overwrite(sizeof magic, &members, sizeof members);
}

bool tar_v1::finish() {
    if (!archive.close()) return false;
    archive.keep();
    return true;
}

bool tar_uk(const xstring& path, vector<tar_v1::fi>& members) {
    source archive(path);
    if (!archive.file) {
        std::printf("read file '%.*s' failed\n", static_cast<int>(path.length), path.data);
        return false;
    }
    if (!read_index(archive, members)) {
        std::puts("load info from tar failed");
        return false;
    }
    std::fseek(archive.file, sizeof magic + sizeof(u32), SEEK_SET);
    const std::unique_ptr<char[]> buffer(new char[copy_length]);
    std::vector<new_file> files(members.size);
    for (new_file& file : files) {
        tar_v1::fi member;
        if (!read_member(archive, member)) return false;
        if (!file.create(member.name)) {
            std::printf("exists file %.*s\n", static_cast<int>(member.name.length),
                        member.name.data);
            std::puts("unpack tar file failed");
            return false;
        }
        if (!copy_bytes(archive, file, member.size, buffer.get()) || !file.close()) {
            std::puts("unpack tar file failed");
            return false;
        }
    }
    for (new_file& file : files) file.keep();
    return true;
}

}  // namespace vor::pk
