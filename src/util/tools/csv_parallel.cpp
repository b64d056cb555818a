#include "util/tools/csv_parallel.h"

#include <algorithm>
#include <future>

#include "algorithm/str.h"
#include "algorithm/tools/split.h"
#include "util/tools/csv_readers.h"

namespace vor::util {

namespace {

constexpr u64 threads = 8;

// Calls work(first, count, thread) for eight parts of n things.
template <class Work>
void in_parts(u64 n, Work work) {
    std::future<void> parts[threads];
    for (u64 k = 0; k < threads; ++k) {
        const u64 first = n / threads * k;
        const u64 count = k + 1 < threads ? n / threads : n - first;
        parts[k] = std::async(std::launch::async, work, first, count, k);
    }
    for (std::future<void>& part : parts) part.get();
}

// A text without a separator is one piece.
void cut(const data_seg& text, const positions& separators, u64 separator_length,
         da<data_seg>& pieces) {
    if (separators.size) return sp2da(text.data, text.length, separator_length, separators, pieces);
    if (text.length == 0) return;
    if (pieces.size == 0) pieces.resize(1);
    pieces[0] = text;
}

}  // namespace

bool read_csv(const xstring& path, const xstring& record_end, char** buf, u64& size,
              da<da<data_seg>>& rows) {
    xstring text;
    if (!read_text(path, text)) return false;
    const data_seg all = text;
    size = text.length;
    *buf = std::exchange(text.data, nullptr);
    text = xstring();

    positions ends;
    da<data_seg> lines;
    split_point_m(all.data, all.length, record_end.data, record_end.length, ends);
    cut(all, ends, record_end.length, lines);
    if (lines.size == 0) return false;

    rows = da<da<data_seg>>();
    rows.resize(lines.size);
    split_line_partial(lines, 0, 1, rows, ",", false);
    const u64 columns = rows[0].size;
    in_parts(lines.size, [&](u64 first, u64 count, u64) {
        for (u64 i = first; i < first + count; ++i) rows[i].resize(columns);
        split_line_partial(lines, first, count, rows, ",", false);
    });
    return columns > 0;
}

void split_point_m(const char* text, const u64& length, const char* separator,
                   const u64& separator_length, positions& out) {
    struct part {
        u64 first, length;
        positions found;
    } parts[threads];
    in_parts(length, [&](u64 first, u64 count, u64 k) {
        parts[k].first = first;
        parts[k].length = count;
        split_div(text + first, count, separator, separator_length, parts[k].found);
    });
    positions all, joined;
    for (part& p : parts) {
        contiuous_join(text, p.first, text + p.first, p.length, separator, separator_length, joined,
                       all, p.found);
        all.swap(joined);
    }
    for (const char* at : all) out.push_back(at);
}

void split_div(const char* text, const u64& length, const char* separator,
               const u64& separator_length, positions& out) {
    algorithm::str::split_point(text, length, separator, separator_length, out);
}

// A separator across the seam, and each one found after it, can overlap some in the right list:
// search on until a hit is in that list. From there on, the list is correct.
void contiuous_join(const char* left, const u64& left_length, const char* right,
                    const u64& right_length, const char* separator, const u64& separator_length,
                    positions& out, positions& left_list, positions& right_list) {
    const char* const end = right + right_length;
    const char* at = left + left_length - std::min(left_length, separator_length - 1);
    if (left_list.size) at = std::max(at, left_list[left_list.size - 1] + separator_length);
    u64 known = 0;
    for (;;) {
        const i64 hit =
            algorithm::str::find_first({at, u64(end - at)}, {separator, separator_length});
        at = hit < 0 ? end : at + hit;
        while (known < right_list.size && right_list[known] < at) ++known;
        if (hit < 0 || (known < right_list.size && right_list[known] == at)) break;
        left_list.push_back(at);
        at += separator_length;
    }
    for (; known < right_list.size; ++known) left_list.push_back(right_list[known]);
    for (const char* behind : out) left_list.push_back(behind);
    out.swap(left_list);
    left_list.size = right_list.size = 0;
}

u64 pc_from_sp(const data_seg& text, const positions& separators, const u64& separator_length) {
    const char* const last = separators[separators.size - 1] + separator_length;
    return separators.size + (last < text.data + text.length);
}

void sp2da(const char* text, const u64& length, const u64& separator_length,
           const positions& separators, da<data_seg>& pieces, const bool&) {
    if (separators.size == 0) return;
    const u64 count = pc_from_sp({text, length}, separators, separator_length);
    if (pieces.size < count) pieces.resize(count);
    const char* from = text;
    for (u64 i = 0; i < count; ++i) {
        const char* const to = i < separators.size ? separators[i] : text + length;
        pieces[i] = from < to ? data_seg(from, u64(to - from)) : data_seg();
        from = to + separator_length;
    }
}

bool split_line_partial(const da<data_seg>& lines, const u64& first, const u64& count,
                        da<da<data_seg>>& rows, const xstring& separator, const bool& any_of) {
    using algorithm::str::needle;
    const needle what = any_of ? needle(separator, algorithm::str::inside) : needle(separator);
    positions found;
    for (u64 i = first; i < first + count; ++i) {
        found.size = 0;
        each_occurrence(lines[i], what, [&](u64 at) { found.push_back(lines[i].data + at); });
        cut(lines[i], found, what.length, rows[i]);
    }
    return true;
}

}  // namespace vor::util
