#include "algorithm/str.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>

namespace vor::algorithm::str {

// The embedding program may have set a locale that writes 12,5.
static locale_t with_points() {
    static const locale_t plain = ::newlocale(LC_ALL_MASK, "C", nullptr);
    return plain;
}

float to_float(const char* text) {
    return ::strtof_l(text, nullptr, with_points());
}

double to_double(const char* text) {
    return ::strtod_l(text, nullptr, with_points());
}

xstring split(const xstring_view& text, const u64& n, const xstring_view& separator) {
    if (n == 0 || text.length <= n) return xstring(text);
    const u64 groups = (text.length + n - 1) / n;
    xstring out(text.length + (groups - 1) * separator.length, 0);
    char* at = out.data;
    for (u64 from = 0; from < text.length; from += n) {
        if (from) at = std::copy_n(separator.data, separator.length, at);
        at = std::copy_n(text.data + from, std::min(n, text.length - from), at);
    }
    return out;
}

xstring hex_from_raw(const char* data, const u32& count, const xstring_view& prefix) {
    xstring out(count * (prefix.length + 2), 0);
    char* at = out.data;
    for (u32 i = 0; i < count; ++i) {
        at = std::copy_n(prefix.data, prefix.length, at);
        *at++ = xstring::hex_t[static_cast<u8>(data[i]) >> 4];
        *at++ = xstring::hex_t[static_cast<u8>(data[i]) & 15];
    }
    return out;
}

bool hex_to_raw(char* out, const xstring_view& hex) {
    for (u64 i = 0; i + 1 < hex.length; i += 2) {
        const char* const pair = hex.data + i;
        if (!is_hex_digit(pair[0]) || !is_hex_digit(pair[1])) return false;
        *out++ = static_cast<char>(hex_code(pair, 2));
    }
    return true;
}

void hex_mode_str(xstring& text, const u16& group, const u16& factor, const u16& gap,
                  const u16& text_gap, bool show_text) {
    const u64 line = u64{group} * factor;
    const xstring spaces(gap, ' '), before_text(text_gap, ' ');
    xstring dump;
    for (u64 from = 0; from < text.length; from += line) {
        const u32 n = static_cast<u32>(std::min(line, text.length - from));
        xstring digits = hex_from_raw(text.data + from, n, "");
        digits.resize(2 * line, ' ');
        dump.append(split(digits, group, spaces));
        if (show_text) {
            xstring shown(text.data + from, n);
            for (u32 i = 0; i < n; ++i) {
                if (!is_printable(shown.data[i])) shown.data[i] = '.';
            }
            dump.append(before_text).append(shown);
        }
        dump.append("\n");
    }
    if (text.length) text.swap(dump);
}

}  // namespace vor::algorithm::str
