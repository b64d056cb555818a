#include "algorithm/tools/cp_table.h"

#include <iterator>

#include "algorithm/tools/gb_characters.h"

namespace vor::cp_table {

namespace {

constexpr u32 row = 12600;  // number of four-byte codes with the same first byte

u32 code_of[0x30000];
u32 two_bytes[126 * 191];
u32 four_bytes[126 * row];

// Assigns the code points from next() to the codes with these first and second bytes, in order.
template <class Next>
void fill(u32 first, u32 last, u32 from, u32 to, Next next) {
    for (u32 a = first; a <= last; ++a) {
        for (u32 b = from; b <= to; ++b) {
            if (b == 0x7f) continue;
            const u32 unicode = next();
            two_bytes[(a - 0x81) * 191 + b - 0x40] = unicode;
            if (unicode) code_of[unicode] = a << 8 | b;
        }
    }
}

void fill_two_bytes() {
    // Private-use code points, in this order: three areas for user-defined characters, then all
    // other codes without a character.
    u32 own = 0xe000;
    const auto private_use = [&] { return own++; };
    fill(0xaa, 0xaf, 0xa1, 0xfe, private_use);
    fill(0xf8, 0xfe, 0xa1, 0xfe, private_use);
    fill(0xa1, 0xa7, 0x40, 0xa0, private_use);

    const char16_t* at = gb_characters;
    const auto listed = [&]() -> u32 {
        while (*at == '\n') ++at;
        const char16_t c = *at++;
        return c == '.' ? own++ : c == 'x' ? 0 : c;
    };
    fill(0xa1, 0xa7, 0xa1, 0xfe, listed);
    fill(0xa8, 0xa9, 0x40, 0xfe, listed);
    fill(0xb0, 0xf7, 0xa1, 0xfe, listed);

    // The ideographs not listed above, in Unicode order, then some of its compatibility area.
    static constexpr u32 compatible[] = {0xf92c, 0xf979, 0xf995, 0xf9e7, 0xf9f1, 0xfa0c, 0xfa0d,
                                         0xfa0e, 0xfa0f, 0xfa11, 0xfa13, 0xfa14, 0xfa18, 0xfa1f,
                                         0xfa20, 0xfa21, 0xfa23, 0xfa24, 0xfa27, 0xfa28, 0xfa29};
    u32 ideograph = 0x4e00;
    const u32* more = compatible;
    const auto others = [&] {
        while (ideograph <= 0x9fa5 && code_of[ideograph]) ++ideograph;
        if (ideograph <= 0x9fa5) return ideograph;
        return more != std::end(compatible) ? *more++ : own++;
    };
    fill(0x81, 0xa0, 0x40, 0xfe, others);
    fill(0xaa, 0xfe, 0x40, 0xa0, others);

    // These are only encoded: their codes are decoded as private-use code points.
    u32 code = 0xa989;
    code_of[0x303e] = code++;
    for (u32 unicode = 0x2ff0; unicode <= 0x2ffb; ++unicode) code_of[unicode] = code++;
}

// The code with this index in four_bytes.
u32 four_byte_code(u32 index) {
    return (index / row + 0x81) << 24 | (index / 1260 % 10 + 0x30) << 16 |
           (index / 10 % 126 + 0x81) << 8 | (index % 10 + 0x30);
}

void fill_four_bytes() {
    // Extension A without the ideographs that have two-byte codes in the standard.
    const char16_t* left_out =
        u"㑇㑳㖞㘎㘚㤘㥮㧏㧐㧟㩳㭎㱮㳠䁖䅟䌷䎬䎱䏝䓖䙌䙡䜣䜩䝼"
        u"䞍䥇䥺䥽䦂䦃䦅䦆䦛䦟䦶䦷䱷䲟䲠䲡䲢䲣䴓䴔䴕䴖䴗䴘䴙䶮";
    u32 index = 12439;  // 81 39 EE 39
    for (u32 unicode = 0x3400; unicode <= 0x4db5; ++unicode) {
        if (unicode == *left_out) {
            ++left_out;
            continue;
        }
        code_of[unicode] = four_byte_code(index);
        four_bytes[index++] = unicode;
    }

    // All of plane 2 is encoded, but only Extension B is decoded.
    index = 254536;  // 95 32 82 36
    for (u32 unicode = 0x20000; unicode <= 0x2ffff; ++unicode, ++index) {
        code_of[unicode] = four_byte_code(index);
        if (unicode <= 0x2a6d6) four_bytes[index] = unicode;
    }
}

const u32* filled(const u32* table) {
    [[maybe_unused]] static const bool once = (fill_two_bytes(), fill_four_bytes(), true);
    return table;
}

const u32* from_first_byte(u32 first) {
    return filled(four_bytes + (first - 0x81) * row);
}

}  // namespace

const u32* u2c() {
    return filled(code_of);
}
const u32* c2u1() {
    return filled(two_bytes);
}
const u32* c2u2() {
    return from_first_byte(0x81);
}
const u32* c2u3() {
    return from_first_byte(0x85);
}
const u32* c2u4() {
    return from_first_byte(0x86);
}
const u32* c2u5() {
    return from_first_byte(0x90);
}
const u32* c2u6() {
    return from_first_byte(0xe4);
}
const u32* c2u7() {
    return from_first_byte(0xfd);
}

}  // namespace vor::cp_table
