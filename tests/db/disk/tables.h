// Small tables for tests: made from a line of text, shown as a line of text.

#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>

#include "db/disk/catalogue.h"
#include "db/disk/db.h"
#include "db/disk/large_change.h"
#include "db/disk/tab.h"

namespace vor::db::disk {

inline std::string str(const xstring_view& s) {
    return std::string(s.data ? s.data : "", s.length);
}
inline xstring text(const std::string& s) {
    return xstring(s.data(), s.size());
}

inline val_info type_named(const std::string& name) {
    for (u64 i = 0; i < column_type_count; ++i) {
        if (name == type_name_t[i]) return type_info_t[i];
    }
    return {};
}

// Splits at each blank.
inline adt::vector<xstring> words(const std::string& line) {
    adt::vector<xstring> out;
    for (size_t from = 0; from < line.size();) {
        const size_t to = std::min(line.find(' ', from), line.size());
        out.push_back(text(line.substr(from, to - from)));
        from = to + 1;
    }
    return out;
}

// "a i32 b string08! c u08#" adds the columns a, b and c; "!" makes a column unique, "#" also gives
// it a direct-mapped index for the values from 0 to 99.
inline bool add_columns(tab& table, const std::string& columns) {
    const adt::vector<xstring> parts = words(columns);
    for (u64 i = 0; i + 1 < parts.size; i += 2) {
        std::string type = str(parts[i + 1]);
        const char kind = type.back();
        fd_opt opt{.allow_repeat = kind != '!' && kind != '#'};
        if (kind == '#') opt.range_full = true, opt.max = 100;
        if (!opt.allow_repeat) type.pop_back();
        if (!table.add_column(parts[i], type_named(type), opt)) return false;
    }
    return true;
}

inline tab* make_table(db& database, const std::string& name, const std::string& columns) {
    std::unique_ptr<tab> table = database.make_tab(text(name));
    if (!table || !add_columns(*table, columns)) return nullptr;
    return database.insert_tab(std::move(table)) ? database.tab_of(text(name)) : nullptr;
}

// Inserts one row: cells in the order of the column names, converted to their types.
inline bool insert(tab& table, const std::string& cells) {
    name_list names;
    table.fields_name(names);
    const adt::vector<xstring> parts = words(cells);
    adt::vector<val> values;
    for (u64 i = 0; i < parts.size; ++i) {
        val_info type;
        table.vi_of(names[i], type);
        values.push_back(
            parts[i] == "NULL" ? val() : val::val_x2val_force(val::fs_from_str(parts[i]), type));
    }
    return table.insert_into(names, values);
}

// "1:7,x 3:8,y": the rows by id with their cells.
inline std::string show(const tab& table) {
    id_list ids;
    table.all_id(ids);
    dataset rows;
    table.select_all_from_id(ids, rows);
    std::string out;
    for (const dataset::row& row : rows.lines) {
        if (!out.empty()) out += ' ';
        out += std::to_string(row.id);
        for (u64 i = 0; i < row.values.size; ++i) {
            out += (i ? "," : ":") + str(val::as_str(row.values[i]));
        }
    }
    return out;
}

// With the table locked, as in a statement.
inline bool run(tab& table, large_change&& change) {
    const std::lock_guard alone(table.lock);
    return change.run();
}

inline std::string show(const id_list& ids) {
    std::string out;
    for (const u64 id : ids) out += (out.empty() ? "" : " ") + std::to_string(id);
    return out;
}

inline id_list ids(std::initializer_list<u64> list) {
    id_list out;
    for (const u64 id : list) out.push_back(id);
    return out;
}

// What is wrong with a table, or nothing: every column and every index must hold the same rows, and
// each row must be found by each of its values.
inline std::string faults(const tab& table) {
    id_list all;
    table.all_id(all);
    name_list names;
    table.fields_name(names);
    std::string out;
    for (const xstring& name : names) {
        id_list rows;
        id_list by_value;
        table.find_id(name, op_type::all, {}, {}, rows);
        table.find_id(name, op_type::min_k, val(u64(all.size + 1)), {}, by_value);
        if (show(rows) != show(all)) out += str(name) + " has the rows " + show(rows) + "; ";
        std::sort(by_value.begin(), by_value.end());
        if (show(by_value) != show(all)) out += str(name) + " finds " + show(by_value) + "; ";
        adt::vector<val> cells;
        table.select_from_id(name, all, cells);
        for (u64 i = 0; i < all.size; ++i) {
            id_list same;
            table.find_id(name, op_type::eq, cells[i], {}, same);
            if (std::find(same.begin(), same.end(), all[i]) == same.end()) {
                out += str(name) + " doesn't find row " + std::to_string(all[i]) + "; ";
            }
        }
    }
    return out;
}

}  // namespace vor::db::disk
