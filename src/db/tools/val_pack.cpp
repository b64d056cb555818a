// The bytes of single values (db/val.h). Numbers are little-endian:
//
//   descriptor   u8 size code | u8 sign | u8 kind
//   cell         the value as columns store it (val::bytes), for a text after a u16 length;
//                nothing for NULL
//   packed       descriptor | for a text its cell, otherwise 16 bytes: a time begins at the fifth,
//                anything else at the first; the rest is 0

#include <algorithm>
#include <cstring>

#include "db/val.h"

namespace vor::db::disk {

namespace {

constexpr u64 packed_size = 16;

u64 packed_offset(const val_info& type) {
    return type.type == kind_time ? sizeof(vor::date) : 0;
}

}  // namespace

xstring val::pack_vi() const {
    return type.as_str();
}

u64 val::parse_vi(const char* from, val_info& out) {
    out.from_str({from, val_info::as_str_size()});
    return val_info::as_str_size();
}

xstring val::pack_val() const {
    xstring out;
    if (type.is_string()) out.append(reinterpret_cast<const char*>(&length), sizeof length);
    return std::move(out.append(bytes()));
}

u64 val::parse_val(const char* from, u64 size, const val_info& info) {
    if (info.is_string()) {
        u16 n;
        if (size < sizeof n) return 0;
        std::memcpy(&n, from, sizeof n);
        if (size < sizeof n + n) return 0;
        *this = from_bytes(info, from + sizeof n, n);
        return sizeof n + n;
    }
    val read = from_bytes(info, from, size);
    if (size < read.bytes().length) return 0;
    *this = std::move(read);
    return bytes().length;
}

xstring val::pack() const {
    if (type.is_string()) return pack_vi() + pack_val();
    char payload[packed_size] = {};
    std::memcpy(payload + packed_offset(type), bytes().data, bytes().length);
    return pack_vi() + xstring_view(payload, packed_size);
}

u64 val::parse(const char* from, u64 size) {
    constexpr u64 head = val_info::as_str_size();
    val_info info;
    if (size < head) return 0;
    parse_vi(from, info);
    if (info.is_string()) {
        const u64 used = parse_val(from + head, size - head, info);
        return used ? head + used : 0;
    }
    if (size < head + packed_size) return 0;
    const u64 offset = packed_offset(info);
    parse_val(from + head + offset, packed_size - offset, info);
    return head + packed_size;
}

val val::val_hex2str(const xstring& hex) {
    return val_hex2str(hex.data, std::min<u64>(hex.length, 2 * 255));  // no type holds more
}

}  // namespace vor::db::disk
