#include "algorithm/tools/bytes.h"

namespace vor::algorithm::str {

xstring h2b(const xstring& hex) {
    xstring bits;
    for (u64 i = 0; i < hex.length; ++i) {
        u8 value;
        if (!hex_u8(static_cast<u8>(hex.data[i]), value)) return {};
        bits.append(h2b_t[value], 4);
    }
    return bits;
}

xstring b2h(const xstring& bits, const bool& upper) {
    xstring hex;
    u64 n = bits.length % 4 ? bits.length % 4 : 4;
    for (u64 i = 0; i < bits.length; i += n, n = 4) {
        u8 value;
        if (!b2c(bits.data + i, n, value)) return {};
        hex.append(b2h_t + value + (upper && value > 9 ? 6 : 0), 1);
    }
    return hex;
}

}  // namespace vor::algorithm::str
