#include "server/hex_mode.h"

#include <cstdio>

#include "algorithm/str.h"

namespace vor::comm_st {

xstring hex_mode::as_str() const {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "%d:%d:%d:%d:%d", first != 0, group, factor,
                                     gap, second != 0);
    return {text, static_cast<u64>(length)};
}

void hex_mode::hex_mode_str(xstring& data, const u16& group, const u16& factor, const u16& gap,
                            const u16& text_gap, bool text) {
    algorithm::str::hex_mode_str(data, group, factor, gap, text_gap, text);
}

}  // namespace vor::comm_st
