#include "algorithm/tools/edit.h"

#include <algorithm>

namespace vor::algorithm::str {

namespace {

// Rebuilds the text. parts(put) calls put(from, to, with) for every change, left to right: the
// bytes [from, to) of the text become with. It is called twice, first to compute the length.
template <class Parts>
bool rebuild(xstring& text, Parts parts) {
    u64 n = text.length;
    bool changes = false;
    parts([&](const char* from, const char* to, const xstring_view& with) {
        n += with.length - static_cast<u64>(to - from);
        changes = true;
    });
    if (!changes) return false;

    xstring made(n, 0);
    char* out = made.data;
    const char *rest = text.data, *const end = text.data + text.length;
    parts([&](const char* from, const char* to, const xstring_view& with) {
        out = std::copy(rest, from, out);
        out = std::copy_n(with.data, with.length, out);
        rest = to;
    });
    std::copy(rest, end, out);
    text.swap(made);
    return true;
}

}  // namespace

bool replace_from_to(xstring& text, const u64& from, const u64& to, const xstring_view& with) {
    if (to < from || to >= text.length) return false;
    if (with.length == to - from + 1) {
        std::memmove(text.data + from, with.data, with.length);
        return true;
    }
    return rebuild(text, [&](auto put) { put(text.data + from, text.data + to + 1, with); });
}

bool sp2arr(xstring& text, const u64& n, const adt::vector<const char*>& positions,
            const xstring_view& with) {
    return rebuild(text, [&](auto put) {
        for (const char* const at : positions) put(at, at + n, with);
    });
}

bool sp2arr(xstring& text, const adt::vector<range_p>& ranges, const u64& open_n,
            const u64& close_n, const xstring_view& with, const bool& keep) {
    return rebuild(text, [&](auto put) {
        for (const range_p& r : ranges) {
            put(keep ? r.open + open_n : r.open, keep ? r.close : r.close + close_n, with);
        }
    });
}

bool replace_found(xstring& text, occurrence which, const needle& what, const xstring_view& with) {
    if (which == occurrence::all) {
        return rebuild(text, [&](auto put) {
            each_occurrence(text, what, [&](u64 at) {
                put(text.data + at, text.data + at + what.length, with);
            });
        });
    }
    const i64 found = which == occurrence::first ? what.first(text) : what.last(text);
    const u64 at = static_cast<u64>(found);
    return found >= 0 && replace_from_to(text, at, at + what.length - 1, with);
}

bool replace_found(xstring& text, range_rule rule, const delimiters& by, const xstring_view& with,
                   bool keep) {
    return sp2arr(text, find_ranges(text, rule, by, 1), by.open.length, by.close.length, with,
                  keep);
}

bool replace_delimiters(xstring& text, range_rule rule, const delimiters& by,
                        const xstring_view& new_open, const xstring_view& new_close) {
    const adt::vector<range_p> found = find_ranges(text, rule, by, 1);
    return rebuild(text, [&](auto put) {
        for (const range_p& r : found) {
            put(r.open, r.open + by.open.length, new_open);
            put(r.close, r.close + by.close.length, new_close);
        }
    });
}

void trim_set(xstring& text, ends where, const xstring_view& set, side of_set) {
    if (text.length == 0 || (of_set == inside && set.length == 0)) return;
    const needle stays(set, of_set == inside ? outside : inside);
    const i64 from = where == ends::right ? 0 : stays.first(text);
    const i64 to = where == ends::left ? static_cast<i64>(text.length) - 1 : stays.last(text);
    const u64 n = from < 0 || to < 0 ? 0 : static_cast<u64>(to - from + 1);
    text.assign(text.data + std::max<i64>(from, 0), n);
}

void trim_l_util(xstring& text, const xstring_view& marker, const bool& keep) {
    const i64 at = needle(marker).first(text);
    if (at < 0) return;
    const u64 from = static_cast<u64>(at) + (keep ? 0 : marker.length);
    text.assign(text.data + from, text.length - from);
}

void trim_r_util(xstring& text, const xstring_view& marker, const bool& keep) {
    const i64 at = needle(marker).last(text);
    if (at >= 0) text.resize(static_cast<u64>(at) + (keep ? marker.length : 0));
}

}  // namespace vor::algorithm::str
