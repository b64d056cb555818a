// The compressor. A piece of the input becomes one block: copies of earlier text are found first,
// then the cheapest of the three block types is written.

#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <vector>

#include "pk/deflate_tables.h"
#include "pk/dict_buffer.h"
#include "pk/gzip.h"

namespace vor::pk {

using adt::string::xstring;
using adt::string::xstring_view;
using util::new_file;

namespace {

constexpr u32 stored_length = 65529;

u32 code_of(const range_code* codes, u32 count, u32 value) {
    const range_code* above = std::upper_bound(
        codes, codes + count, value, [](u32 v, const range_code& c) { return v < c.base; });
    return static_cast<u32>(above - codes) - 1;
}

// Codes by length - 3 and by distance - 1.
struct code_lookup {
    u8 lengths[longest_copy - least_copy + 1];
    u8 distances[window_length];

    code_lookup() {
        for (u32 i = 0; i < sizeof lengths; ++i)
            lengths[i] = code_of(length_ranges, 29, i + least_copy);
        for (u32 i = 0; i < sizeof distances; ++i)
            distances[i] = code_of(distance_ranges, distance_codes, i + 1);
    }
};
const code_lookup& lookup() {
    static const code_lookup tables;
    return tables;
}

// Optimal code lengths of at most limit bits for these frequencies (package-merge). On each of
// `limit` levels, every symbol gives a coin that costs its frequency; the coins of the level before
// are paired up and added. A symbol's length is how many of its coins the cheapest choice uses.
void shortest_lengths(const u32* frequencies, u32 count, u32 limit, u8* lengths) {
    std::fill_n(lengths, count, 0);
    std::vector<u32> leaves;
    for (u32 symbol = 0; symbol < count; ++symbol)
        if (frequencies[symbol]) leaves.push_back(symbol);
    std::stable_sort(leaves.begin(), leaves.end(),
                     [&](u32 a, u32 b) { return frequencies[a] < frequencies[b]; });
    if (leaves.size() < 2) {
        if (!leaves.empty()) lengths[leaves[0]] = 1;
        return;
    }
    std::vector<u64> coins, pairs;
    std::vector<std::vector<bool>> is_leaf(limit);
    for (std::vector<bool>& level : is_leaf) {
        pairs.clear();
        for (u64 i = 0; i + 1 < coins.size(); i += 2) pairs.push_back(coins[i] + coins[i + 1]);
        coins.clear();
        for (u64 leaf = 0, pair = 0; leaf < leaves.size() || pair < pairs.size();) {
            const bool take_leaf =
                pair == pairs.size() ||
                (leaf < leaves.size() && frequencies[leaves[leaf]] <= pairs[pair]);
            coins.push_back(take_leaf ? frequencies[leaves[leaf++]] : pairs[pair++]);
            level.push_back(take_leaf);
        }
    }
    u64 needed = 2 * leaves.size() - 2;
    for (u32 level = limit; level-- > 0;) {
        const u64 used = std::count(is_leaf[level].begin(), is_leaf[level].begin() + needed, true);
        for (u64 i = 0; i < used; ++i) ++lengths[leaves[i]];
        needed = 2 * (needed - used);
    }
}

struct code_table {
    u8 lengths[288] = {};
    u16 codes[288] = {};

    void set_codes(u32 count) {
        for_each_code(lengths, count, [this](u32 symbol, u32 code) { codes[symbol] = code; });
    }
    u64 cost(const u32* frequencies, u32 count) const {
        u64 bits = 0;
        for (u32 i = 0; i < count; ++i) bits += u64{frequencies[i]} * lengths[i];
        return bits;
    }
};

class bit_writer {
public:
    // A number, low bits first.
    void pk_n(u32 value, u32 bits) {
        hold |= u64{value} << held;
        held += bits;
        while (held >= 8) {
            bytes.push_back(static_cast<char>(hold));
            hold >>= 8;
            held -= 8;
        }
    }
    // A symbol by its code.
    void pk_c(const code_table& table, u32 symbol) {
        pk_n(table.codes[symbol], table.lengths[symbol]);
    }
    // The header of a block.
    void pk_h(bool last, block type) { pk_n(last | static_cast<u32>(type) << 1, 3); }
    void fill_byte() {
        if (held) pk_n(0, 8 - held);
    }
    void append(const char* from, u32 n) { bytes.insert(bytes.end(), from, from + n); }

    std::vector<char> bytes;  // whole bytes, removed once they have been written

private:
    u64 hold = 0;
    u32 held = 0;
};

// One code-length symbol with its extra bits.
struct rle {
    u8 symbol, extra_bits, extra;
};

void rle_encode(const u8* lengths, u32 count, std::vector<rle>& out) {
    for (u32 at = 0; at < count;) {
        const u8 length = lengths[at];
        u32 run = 1;
        while (at + run < count && lengths[at + run] == length) ++run;
        at += run;
        if (length) {
            out.push_back({length, 0, 0});
            --run;
        }
        while (run >= 3) {
            const u32 most = length ? 6 : 138, part = std::min(run, most);
            if (length)
                out.push_back({16, 2, static_cast<u8>(part - 3)});
            else if (part <= 10)
                out.push_back({17, 3, static_cast<u8>(part - 3)});
            else
                out.push_back({18, 7, static_cast<u8>(part - 11)});
            run -= part;
        }
        for (; run; --run) out.push_back({length, 0, 0});
    }
}

u32 used_codes(const u8* lengths, u32 count, u32 least) {
    while (count > least && lengths[count - 1] == 0) --count;
    return count;
}

// The codes of one block. choose returns its size in bits, without the copies' extra bits.
struct block_codes {
    code_table literals, distances, lengths;
    std::vector<rle> sent;  // lengths of the first two codes, as sent
    u32 literal_count = 0, distance_count = 0, length_count = 0;

    u64 choose(const u32* literal_use, const u32* distance_use) {
        shortest_lengths(literal_use, literal_codes, 15, literals.lengths);
        shortest_lengths(distance_use, distance_codes, 15, distances.lengths);
        literal_count = used_codes(literals.lengths, literal_codes, 257);
        distance_count = used_codes(distances.lengths, distance_codes, 1);
        rle_encode(literals.lengths, literal_count, sent);
        rle_encode(distances.lengths, distance_count, sent);
        u32 use[length_codes] = {};
        u64 bits = 14;
        for (const rle& r : sent) {
            ++use[r.symbol];
            bits += r.extra_bits;
        }
        shortest_lengths(use, length_codes, 7, lengths.lengths);
        u8 ordered[length_codes];
        for (u32 i = 0; i < length_codes; ++i) ordered[i] = lengths.lengths[length_order[i]];
        length_count = used_codes(ordered, length_codes, 4);
        literals.set_codes(literal_codes);
        distances.set_codes(distance_codes);
        lengths.set_codes(length_codes);
        return bits + 3 * length_count + lengths.cost(use, length_codes) +
               literals.cost(literal_use, literal_codes) +
               distances.cost(distance_use, distance_codes);
    }

    void write(bit_writer& out) const {
        out.pk_n(literal_count - 257, 5);
        out.pk_n(distance_count - 1, 5);
        out.pk_n(length_count - 4, 4);
        for (u32 i = 0; i < length_count; ++i) out.pk_n(lengths.lengths[length_order[i]], 3);
        for (const rle& r : sent) {
            out.pk_c(lengths, r.symbol);
            out.pk_n(r.extra, r.extra_bits);
        }
    }
};

struct fixed_codes {
    code_table literals, distances;

    fixed_codes() {
        std::copy(fixed_lengths.begin(), fixed_lengths.end(), literals.lengths);
        std::copy(fixed_distances.begin(), fixed_distances.end(), distances.lengths);
        literals.set_codes(fixed_lengths.size());
        distances.set_codes(fixed_distances.size());
    }
};

void write_records(const std::vector<minfo>& records, const code_table& literals,
                   const code_table& distances, bit_writer& out) {
    const code_lookup& codes = lookup();
    for (const minfo& r : records) {
        if (r.distance == 0) {
            out.pk_c(literals, r.length);
            continue;
        }
        const u32 length = codes.lengths[r.length - least_copy];
        const u32 distance = codes.distances[r.distance - 1];
        out.pk_c(literals, 257 + length);
        out.pk_n(r.length - length_ranges[length].base, length_ranges[length].extra_bits);
        out.pk_c(distances, distance);
        out.pk_n(r.distance - distance_ranges[distance].base, distance_ranges[distance].extra_bits);
    }
    out.pk_c(literals, end_of_block);
}

// Stored blocks: the bytes as they are.
void pk_blk_n(const char* piece, u32 length, bool last, bit_writer& out) {
    for (u32 at = 0; at < length;) {
        const u32 part = std::min(length - at, stored_length);
        out.pk_h(last && at + part == length, block::stored);
        out.fill_byte();
        out.pk_n(part, 16);
        out.pk_n(part ^ 0xFFFF, 16);
        out.append(piece + at, part);
        at += part;
    }
}

// How often the records of a piece use each symbol, and the total of their extra bits, which is the
// same for fixed and dynamic codes.
struct usage {
    u32 literals[literal_codes] = {}, distances[distance_codes] = {};
    u64 extra_bits = 0;

    explicit usage(const std::vector<minfo>& records) {
        const code_lookup& codes = lookup();
        for (const minfo& r : records) {
            if (r.distance == 0) {
                ++literals[r.length];
                continue;
            }
            const u32 length = codes.lengths[r.length - least_copy];
            const u32 distance = codes.distances[r.distance - 1];
            ++literals[257 + length];
            ++distances[distance];
            extra_bits += length_ranges[length].extra_bits + distance_ranges[distance].extra_bits;
        }
        ++literals[end_of_block];
    }
};

void write_piece(const char* piece, u32 length, const std::vector<minfo>& records, bool last,
                 bit_writer& out) {
    static const fixed_codes fixed;
    const usage use(records);
    block_codes own;
    const u64 dynamic_bits = own.choose(use.literals, use.distances) + use.extra_bits;
    const u64 fixed_bits = fixed.literals.cost(use.literals, literal_codes) +
                           fixed.distances.cost(use.distances, distance_codes) + use.extra_bits;
    if (length && std::min(dynamic_bits, fixed_bits) > 8 * u64{length}) {
        pk_blk_n(piece, length, last, out);
    } else if (fixed_bits <= dynamic_bits) {
        out.pk_h(last, block::fixed);
        write_records(records, fixed.literals, fixed.distances, out);
    } else {
        out.pk_h(last, block::dynamic);
        own.write(out);
        write_records(records, own.literals, own.distances, out);
    }
}

template <class T>
void append(std::vector<char>& out, const T& number) {
    const char* bytes = reinterpret_cast<const char*>(&number);
    out.insert(out.end(), bytes, bytes + sizeof number);
}

void write_header(const xstring& name, std::vector<char>& out) {
    static constexpr char comment[] = "pk by qel g.";
    const u8 start[4] = {0x1F, 0x8B, 8, gz_h::fname | gz_h::fcomment | gz_h::fhcrc};
    append(out, start);
    append(out, static_cast<u32>(std::time(nullptr)));
    append(out, u16{0x0300});  // no extra flags; Unix
    out.insert(out.end(), name.data, name.data + name.length + 1);
    out.insert(out.end(), comment, comment + sizeof comment);
    append(out, static_cast<u16>(~crc_of(~0u, out.data(), out.size())));
}

bool flush(bit_writer& out, new_file& packed) {
    const bool written = packed.write(out.bytes.data(), out.bytes.size());
    out.bytes.clear();
    return written;
}

}  // namespace

bool gzip_pk_file(const xstring_view& content, const xstring& name, new_file& to) {
    const auto dictionary = std::make_unique<dict_buffer_v3>();
    std::vector<minfo> records;
    bit_writer out;
    write_header(name, out.bytes);
    u32 crc = ~0u;
    u64 done = 0;
    do {
        char* piece = dictionary->next_piece();
        const u32 length = static_cast<u32>(std::min<u64>(piece_length, content.length - done));
        if (length) std::memcpy(piece, content.data + done, length);
        done += length;
        crc = crc_of(crc, piece, length);
        dictionary->records(length, records);
        write_piece(piece, length, records, done == content.length, out);
        if (!flush(out, to)) return false;
    } while (done < content.length);
    out.fill_byte();
    append(out.bytes, ~crc);
    append(out.bytes, static_cast<u32>(done));
    return flush(out, to);
}

}  // namespace vor::pk
