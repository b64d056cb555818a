// The columns of a result before there is one: what is known of them by the select alone. Steps
// tell what they leave of them (steps.h).

#pragma once

#include <vector>

#include "db/disk/tab.h"
#include "db/sql/expr.h"
#include "db/sql/sure_expr.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct top_n;

// The name when an expression of a select shows a column of the table, under whatever alias.
const node* stored_column(const node& expr, const row_source& rows);

struct result_columns {
    struct column {
        const disk::tab* table = nullptr;  // of a stored one; null: it is computed
        xstring stored = {};               // its name there
        disk::val_info computed = {};      // where there is no table: its type, if known
        u64 origin = dataset::npos;        // its number behind the select and its joins
        u64 source = 0;                    // 0: the select; else its first join, its second ...

        disk::val_info type() const;  // not valid: unknown
    };
    struct join_keys {
        column mine, theirs;
    };

    // What a select shows of a table. False where its rows have to be there to tell: when a row's
    // values depend on the other rows, or a row can be refused.
    bool read(const node& exprs, const disk::tab& table, const row_scope* outer);

    void add(const xstring& name, const column& next);
    // Those of a join's partners.
    void join(const result_columns& partners, const join_keys& keys);

    // Whether the names in a part mean the same columns there, or none.
    bool agree_on(const node& part, const result_columns& there) const;
    // The column that a name will mean (column_of); npos when that isn't certain.
    u64 index_of(const node& name) const;
    // The stored column that a part names, if that is all it does; npos when that isn't certain.
    u64 stored_in(const node& part) const;
    // Adds those of the first `count` columns that a part names, or may name.
    void add_named(const node& part, u64 count, adt::vector<u64>& out) const;
    // Puts an order's keys into top, which may have those of an order before it. False when one
    // isn't certain.
    bool add_order(const node& order, top_n& top) const;
    // Of all columns with that name; not valid when they differ.
    disk::val_info type_of(const xstring& name) const;
    type_finder types() const {
        return [this](const xstring& name) { return type_of(name); };
    }

    disk::name_list names;
    adt::vector<column> columns;
    bool are_all = true;  // false: others stand behind them
    std::vector<join_keys> joins;
};

}  // namespace vor::db::sql
