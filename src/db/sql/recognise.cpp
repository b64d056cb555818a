#include "db/sql/recognise.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "algorithm/parser.h"
#include "algorithm/str.h"
#include "db/comment.h"
#include "db/fn.h"

namespace vor::db::sql {

namespace cfg_parser = algorithm::cfg_parser;

namespace {

const char* fail(const char* at) {
    cfg_parser::set_eval_err(at);
    return nullptr;
}

// A number's digits after 0b or 0x.
const char* prefixed(const char* at, const char* end, char letter, bool (*digit)(char)) {
    if (end - at < 3 || at[0] != '0' || at[1] != letter || !digit(at[2])) return fail(at);
    return std::find_if_not(at + 2, end, digit);
}

}  // namespace

const char* eval_uint_bin(const char* at, const char* end) {
    return prefixed(at, end, 'b', [](char c) { return c == '0' || c == '1'; });
}

const char* eval_uint_hex(const char* at, const char* end) {
    return prefixed(at, end, 'x', algorithm::str::is_hex_digit);
}

const char* eval_uint_dec(const char* at, const char* end) {
    const char* behind = std::find_if_not(at, end, algorithm::str::is_digit);
    return behind == at ? fail(at) : behind;
}

const char* eval_raw_string(const char* at, const char* end) {
    if (at == end || *at != '"') return fail(at);
    const char* delimiter = at + 1;
    const char* open = std::find(delimiter, end, '(');
    if (open == end) return fail(delimiter);

    const std::string close = ")" + std::string(delimiter, open) + '"';
    const void* found = memmem(open, u64(end - open), close.data(), close.size());
    return found ? static_cast<const char*>(found) + close.size() : fail(open);
}

const char* eval_fn_name(const char* at, const char* end) {
    const char* behind = match_fn_name(at, end);
    return behind ? behind : fail(at);
}

const char* eval_comment(const char* at, const char* end) {
    const char* const behind = behind_comment(at, end);
    return behind && behind != at ? behind : fail(behind ? at : end);
}

}  // namespace vor::db::sql
