// The expected contents of a database, as plain maps.
//
// A cell is a number, which each type shows in its own way: the greater the number, the greater the
// value. An added column holds 0.

#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "db/sql/engine.h"

namespace life {

using vor::db::disk::val_info;

struct column_kind {
    u8 type;  // index
    bool repeats;
    i64 slots = 0;  // a direct-mapped column takes the values below it

    const val_info& info() const { return vor::db::disk::type_info_t[type]; }

    // The range of cells in use; no statement computes beyond it.
    i64 lowest() const {
        if (slots || info().is_unsigned() || info().is_string()) return 0;
        if (info().type == vor::db::disk::kind_datetime) return 1;  // no statement can write its 0
        return info().size == 0 ? -100 : -1000;
    }
    i64 end() const {
        if (slots) return slots;
        if (info().size == 0) return info().is_unsigned() ? 200 : 100;
        return info().is_string() ? 26 * 26 * 26 : 20000;
    }
    bool has(i64 cell) const { return lowest() <= cell && cell < end(); }
};

// A cell as a result shows it.
inline std::string shown(const column_kind& c, i64 cell) {
    using namespace std::chrono;
    const auto date = [](i64 day) {
        const year_month_day d = sys_days(2020y / 10 / 16) + days(day);
        char text[20];
        snprintf(text, sizeof text, "%04d-%02u-%02u", int(d.year()), unsigned(d.month()),
                 unsigned(d.day()));
        return std::string(text);
    };
    const auto time = [](i64 second) {
        char text[20];
        snprintf(text, sizeof text, "%02d:%02d:%02d", int(second / 3600), int(second / 60 % 60),
                 int(second % 60));
        return std::string(text);
    };
    constexpr i64 noon = 17 * 3600 + 34 * 60 + 36;  // the default value of a time
    switch (c.info().type) {
        case vor::db::disk::kind_float:
            return std::to_string(cell) + '.' + std::string(c.info().size == 2 ? 9 : 17, '0');
        case vor::db::disk::kind_string: {
            if (!cell) return "";
            const char word[] = {char('a' + cell / 676), char('a' + cell / 26 % 26),
                                 char('a' + cell % 26)};
            const u64 room = c.info().max_text();
            return std::string(word, 3) + std::string(u64(cell) * 7 % (room - 2), 'x');
        }
        case vor::db::disk::kind_date:
            return date(cell);
        case vor::db::disk::kind_time:
            return time(noon + cell);
        case vor::db::disk::kind_datetime:
            return cell ? date(cell / 10) + ' ' + time(noon + cell % 10) : "0000-00-00 00:00:00";
        default:
            return std::to_string(cell);
    }
}

// The same in a statement.
inline std::string literal(const column_kind& c, i64 cell) {
    const std::string text = shown(c, cell);
    return c.info().is_numeric() ? text : '"' + text + '"';
}

struct table {
    std::map<std::string, column_kind> columns;
    std::map<u64, std::vector<i64>> rows = {};  // by id; cells in the order of the names
    u64 last_id = 0;
};

// Worlds share the tables in which they don't differ.
using world = std::map<std::string, std::shared_ptr<const table>>;

inline std::shared_ptr<const table> shared(table t) {
    return std::make_shared<const table>(std::move(t));
}

// Every table on a line, with its columns and its rows.
inline std::string shown(const world& w) {
    std::string out;
    for (const auto& [name, t] : w) {
        out += name + " (";
        for (const auto& [column, c] : t->columns)
            out += column + ' ' + vor::db::disk::type_name_t[c.type] +
                   (c.slots     ? "# "
                    : c.repeats ? " "
                                : "! ");
        out += ')';
        for (const auto& [id, cells] : t->rows) {
            out += ' ' + std::to_string(id);
            auto c = t->columns.begin();
            for (const i64 cell : cells) out += ',' + shown(c++->second, cell);
        }
        out += '\n';
    }
    return out;
}

inline std::string shown(const vor::db::sql::engine& e) {
    using namespace vor::db::disk;
    name_list names;
    e.database->tables_name(names);
    std::string out;
    for (const xstring& name : names) {
        const tab& t = *e.database->tab_of(name);
        dataset info;
        t.fields_info(info);
        out += str(name) + " (";
        for (const dataset::row& row : info.lines) {
            const std::string column = str(row.values[0].text());
            const bool has_slots =
                std::filesystem::exists("qdb/" + str(name) + '/' + column + ".ih");
            out += column + ' ' + str(row.values[1].text()) +
                   (has_slots                            ? "# "
                    : str(row.values[2].text()) == "Yes" ? " "
                                                         : "! ");
        }
        out += ')';
        id_list ids;
        t.all_id(ids);
        dataset rows;
        t.select_all_from_id(ids, rows);
        for (const dataset::row& row : rows.lines) {
            out += ' ' + std::to_string(row.id);
            for (const val& v : row.values) out += ',' + str(val::as_str(v));
        }
        out += '\n';
    }
    return out;
}

}  // namespace life
