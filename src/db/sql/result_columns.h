// The columns of a result before it exists: what the select alone says about them. Steps change
// them as they will change the result (steps.h).

#pragma once

#include <vector>

#include "db/disk/tab.h"
#include "db/sql/expr.h"
#include "db/sql/sure_expr.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct top_n;

// The column's name if an expression of a select just shows it, under any alias; else null.
const node* stored_column(const node& expr, const row_source& rows);

struct result_columns {
    struct column {
        const disk::tab* table = nullptr;  // of a stored one; null: it is computed
        xstring stored = {};               // its name there
        disk::val_info computed = {};      // the type of a computed column, if known
        u64 origin = dataset::npos;        // its index after the select and its joins
        u64 source = 0;                    // 0: the select; 1: its first join, 2: its second ...

        disk::val_info type() const;  // not valid: unknown
    };
    struct join_keys {
        column mine, theirs;
    };

    // Reads what a select shows of a table. False when only its rows can tell: when a row's value
    // depends on the other rows, or a row can be refused.
    bool read(const node& exprs, const disk::tab& table, const row_scope* outer);

    void add(const xstring& name, const column& next);
    // Adds the columns of a join's partners.
    void join(const result_columns& partners, const join_keys& keys);

    // Whether each name in a part means the same columns here and there, or none in both.
    bool agree_on(const node& part, const result_columns& there) const;
    // The column that a name will mean (column_of); npos when that isn't certain.
    u64 index_of(const node& name) const;
    // The stored column, if a part is nothing but its name; npos when that isn't certain.
    u64 stored_in(const node& part) const;
    // Adds those of the first `count` columns that a part names, or may name.
    void add_named(const node& part, u64 count, adt::vector<u64>& out) const;
    // Puts an order's keys into top, which may have those of an order before it. False when one
    // isn't certain.
    bool add_order(const node& order, top_n& top) const;
    // The type of all columns with that name; not valid when they differ.
    disk::val_info type_of(const xstring& name) const;
    type_finder types() const {
        return [this](const xstring& name) { return type_of(name); };
    }

    disk::name_list names;
    adt::vector<column> columns;
    bool are_all = true;  // false: unknown ones follow
    std::vector<join_keys> joins;
};

}  // namespace vor::db::sql
