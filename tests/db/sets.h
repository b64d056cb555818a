// Result sets and columns, made and shown in one line.

#pragma once

#include <initializer_list>
#include <string>

#include "db/dataset.h"
#include "text.h"

namespace vor::db::disk {

inline val str(const char* s) {
    return val::fs_from_str(s);
}

// Rows 1, 2, 3 ... of a stored column.
inline dataset::col column(std::initializer_list<val> values) {
    dataset::col out;
    for (const val& v : values) out.add(out.rows() + 1, v);
    return out;
}

inline dataset table(std::initializer_list<const char*> names,
                     std::initializer_list<std::initializer_list<val>> rows) {
    dataset out;
    for (const char* name : names) out.names.push_back(name);
    out.resize(rows.size(), names.size());
    u64 i = 0;
    for (const auto& values : rows) {
        dataset::row& line = out.row_at(i);
        line.id = ++i;
        std::copy(values.begin(), values.end(), line.values.begin());
    }
    return out;
}

// A value as text, with its type if typed: "i32:5", "NULL", "abc".
inline std::string show(const val& v, bool typed = false) {
    if (v.is_null()) return "NULL";
    text_room room;
    xstring_view text = val::exact_str(v, room);
    std::string out(text.data, text.length);
    if (v.info().is_float()) out = std::to_string(double(val::val_x2dbl(v, false)));
    return typed ? std::string(type_name_t[v.info().index()]) + ":" + out : out;
}

// "3@1 5" : the value 3 of row 1, the computed value 5.
inline std::string show(const dataset::col& c, bool typed = false) {
    std::string out;
    for (u64 i = 0; i < c.rows(); ++i) {
        if (i) out += ' ';
        out += show(c.values[i], typed);
        if (c.ids[i] != dataset::no_row) out += '@' + std::to_string(c.ids[i]);
    }
    return out;
}

// "a,b|1:x,y|2:z," : names, then each row with its id.
inline std::string show(const dataset& set) {
    std::string out;
    for (u64 i = 0; i < set.cols(); ++i)
        out += (i ? "," : "") + std::string(set.names[i].data, set.names[i].length);
    for (const dataset::row& line : set.lines) {
        out += '|' + (line.id == dataset::no_row ? "-" : std::to_string(line.id)) + ':';
        for (u64 i = 0; i < line.values.size; ++i) out += (i ? "," : "") + show(line.values[i]);
    }
    return out;
}

}  // namespace vor::db::disk
