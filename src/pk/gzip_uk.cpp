// The decompressor.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "pk/deflate_tables.h"
#include "pk/gzip.h"
#include "util/read_file.h"
#include "util/refuse.h"

namespace vor::pk {

using adt::string::xstring;
using util::new_file;

namespace {

constexpr u64 input_length = 1 << 16, output_length = 1 << 20;

// Bits of the file, low ones first. Reading past its end gives zeros, and ended() is then true.
class bit_reader {
public:
    explicit bit_reader(FILE* file) : file(file), buffer(new char[input_length]) {}

    u32 peek(u32 bits) {
        if (held < bits) fill();
        return static_cast<u32>(hold & ((u64{1} << bits) - 1));
    }
    void skip(u32 bits) {
        hold >>= bits;
        held -= bits;
    }
    // Consumes the next bits and returns them as a number.
    u32 uk_n(u32 bits) {
        const u32 value = peek(bits);
        skip(bits);
        return value;
    }
    void to_byte() { skip(held % 8); }
    bool ended() const { return missing * 8 > held; }

private:
    // hold may contain bits above held: they come next, so loading them again does no harm.
    void fill() {
        if (end - at >= sizeof hold) {
            u64 next;
            std::memcpy(&next, &buffer[at], sizeof next);
            hold |= next << held;
            at += (63 - held) / 8;
            held |= 56;
            return;
        }
        while (held <= 56) {
            if (at == end) {
                at = 0;
                end = std::fread(buffer.get(), 1, input_length, file);
            }
            if (at < end)
                hold |= u64{static_cast<u8>(buffer[at++])} << held;
            else
                ++missing;
            held += 8;
        }
    }

    FILE* file;
    std::unique_ptr<char[]> buffer;
    u64 at = 0, end = 0;
    u64 hold = 0, missing = 0;  // zero bytes supplied past the end
    u32 held = 0;
};

// Decodes the symbols of one canonical code: the next bits index an entry {symbol, length}.
class code_reader {
public:
    // Builds the code whose symbols have these lengths. False if no code can have them.
    bool ht_fl(const u8* lengths, u32 count) {
        bits = std::max<u32>(1, *std::max_element(lengths, lengths + count));
        entries.assign(u64{1} << bits, {0, 0});
        u64 taken = 0;
        for (u32 i = 0; i < count; ++i)
            if (lengths[i]) taken += entries.size() >> lengths[i];
        if (taken > entries.size()) return false;
        for_each_code(lengths, count, [&](u32 symbol, u32 code) {
            for (u64 at = code; at < entries.size(); at += u64{1} << lengths[symbol])
                entries[at] = {static_cast<u16>(symbol), lengths[symbol]};
        });
        return true;
    }

    bool next(bit_reader& in, u32& symbol) const {
        const entry found = entries[in.peek(bits)];
        in.skip(found.length);
        symbol = found.symbol;
        return found.length > 0;
    }

private:
    struct entry {
        u16 symbol;
        u8 length;  // 0: no code begins like this
    };
    std::vector<entry> entries;
    u32 bits = 1;
};

// The decompressed output. Its last window_length bytes stay in memory for copies.
class output {
public:
    explicit output(new_file& file) : file(file), text(new char[window_length + output_length]) {}

    bool append(char byte) {
        if (end == window_length + output_length && !flush()) return false;
        text[end++] = byte;
        return true;
    }

    bool copy(u32 distance, u32 length) {
        if (distance > end) return false;
        if (end + length > window_length + output_length && !flush()) return false;
        char* to = &text[end];
        end += length;
        if (distance >= length) {
            std::memcpy(to, to - distance, length);
        } else {
            for (; length; --length, ++to) *to = *(to - distance);
        }
        return true;
    }

    bool flush() {
        const char* fresh = &text[written];
        if (!file.write(fresh, end - written)) return false;
        crc = crc_of(crc, fresh, end - written);
        const u64 kept = std::min<u64>(end, window_length);
        std::memmove(&text[0], &text[end - kept], kept);
        written = end = kept;
        return true;
    }

    u32 crc = ~0u;

private:
    new_file& file;
    std::unique_ptr<char[]> text;
    u64 written = 0, end = 0;
};

bool fail(const char* why) {
    return util::refuse("%s\n", why);
}

struct decoder {
    bit_reader& in;
    output& out;
    code_reader literals, distances;

    bool stored() {
        in.to_byte();
        const u32 length = in.uk_n(16);
        if (in.uk_n(16) != (length ^ 0xFFFF)) return fail("bad len(l != n) in uk_blk_n");
        for (u32 i = 0; i < length && !in.ended(); ++i)
            if (!out.append(static_cast<char>(in.uk_n(8)))) return false;
        return true;
    }

    bool fixed_codes() {
        return literals.ht_fl(fixed_lengths.data(), fixed_lengths.size()) &&
               distances.ht_fl(fixed_distances.data(), fixed_distances.size());
    }

    bool dynamic_codes() {
        const u32 literal_count = in.uk_n(5) + 257, distance_count = in.uk_n(5) + 1;
        const u32 length_count = in.uk_n(4) + 4;
        u8 sent[length_codes] = {};
        for (u32 i = 0; i < length_count; ++i) sent[length_order[i]] = static_cast<u8>(in.uk_n(3));
        code_reader lengths;
        // A run of lengths may span both codes.
        u8 all[288 + 32] = {};
        if (!lengths.ht_fl(sent, length_codes) ||
            !read_lengths(lengths, all, literal_count + distance_count))
            return false;
        return literals.ht_fl(all, literal_count) &&
               distances.ht_fl(all + literal_count, distance_count);
    }

    bool read_lengths(const code_reader& code, u8* lengths, u32 count) {
        for (u32 at = 0; at < count;) {
            u32 symbol;
            if (!code.next(in, symbol)) return fail("cant find node in dec_pc");
            if (symbol < 16) {
                lengths[at++] = static_cast<u8>(symbol);
                continue;
            }
            if (symbol == 16 && at == 0) return fail("bad index");
            const u8 length = symbol == 16 ? lengths[at - 1] : 0;
            const u32 run = symbol == 16   ? 3 + in.uk_n(2)
                            : symbol == 17 ? 3 + in.uk_n(3)
                                           : 11 + in.uk_n(7);
            if (at + run > count) return fail("bad index");
            std::fill_n(lengths + at, run, length);
            at += run;
        }
        return true;
    }

    bool coded(const char* bad_symbol) {
        while (!in.ended()) {
            u32 symbol;
            if (!literals.next(in, symbol)) return fail("cant find node in dec_pc");
            if (symbol < end_of_block) {
                if (!out.append(static_cast<char>(symbol))) return false;
                continue;
            }
            if (symbol == end_of_block) return true;
            if (symbol >= literal_codes) return fail(bad_symbol);
            if (!copy(length_ranges[symbol - 257])) return false;
        }
        return false;
    }

    bool copy(const range_code& code) {
        const u32 length = code.base + in.uk_n(code.extra_bits);
        u32 symbol;
        if (!distances.next(in, symbol)) return fail("cant find node in dec_pc");
        if (symbol >= distance_codes) return false;
        return out.copy(distance_ranges[symbol].base + in.uk_n(distance_ranges[symbol].extra_bits),
                        length);
    }

    bool read_block(bool& last) {
        last = in.uk_n(1);
        switch (static_cast<block>(in.uk_n(2))) {
            case block::stored:
                return stored();
            case block::fixed:
                return fixed_codes() && coded("bad v in uk_fcm_c");
            case block::dynamic:
                return dynamic_codes() && coded("bad v in uk_dcm_col");
        }
        return fail("bad v in uk_h");
    }
};

bool skip_text(FILE* file) {
    int byte;
    while ((byte = std::getc(file)) > 0) {
    }
    return byte == 0;
}

// Reads the header, up to the deflate data.
bool uk_gz_h(FILE* file) {
    u8 head[10];
    if (std::fread(head, 1, sizeof head, file) != sizeof head) return false;
    if (head[0] != 0x1F || head[1] != 0x8B || head[2] != 8) return false;
    const u8 flags = head[3];
    if (flags & gz_h::fextra) {
        const int low = std::getc(file), high = std::getc(file);
        if (high < 0 || std::fseek(file, low | high << 8, SEEK_CUR) != 0) return false;
    }
    if (flags & gz_h::fname && !skip_text(file)) return false;
    if (flags & gz_h::fcomment && !skip_text(file)) return false;
    return !(flags & gz_h::fhcrc) || std::fseek(file, 2, SEEK_CUR) == 0;
}

bool unpack(FILE* source, new_file& to) {
    const u64 before = to.length();
    bit_reader in(source);
    output out(to);
    decoder blocks{in, out, {}, {}};
    for (bool last = false; !last;)
        if (!blocks.read_block(last)) return false;
    if (!out.flush()) return false;
    in.to_byte();
    const u32 crc = in.uk_n(32), length = in.uk_n(32);
    if (static_cast<u32>(to.length() - before) != length)
        return util::refuse("size = %d is error\n", static_cast<int>(to.length() - before));
    return ~out.crc == crc || util::refuse("crc = %04X is error\n", ~out.crc);
}

}  // namespace

bool gzip_uk_file(const xstring& path, new_file& to) {
    const std::unique_ptr<FILE, int (*)(FILE*)> source(fdopen(util::open_to_read(path), "rb"),
                                                       std::fclose);
    if (!source) return util::refuse("open file '%.*s' failed\n", path);
    if (path.length <= 3)
        return util::refuse(
                   "the name of a backup must have more than 3 characters: rename '%.*s'.\n",
                   path) ||
               fail("gzip unpk failed");
    if (uk_gz_h(source.get()) && (unpack(source.get(), to) || fail("gzip unpk failed")))
        return true;
    if (std::ferror(source.get())) util::report_errno(path);
    return to.is_whole() && util::refuse("read file '%.*s' failed\n", path);
}

}  // namespace vor::pk
