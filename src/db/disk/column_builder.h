// Makes the whole content of a column anew: gathers its values, then writes the row tree and the
// index in one pass each.
//
// The new files stand beside the old ones, under the same names with ".new" behind them. Whoever
// builds puts them in place when all columns of the table are whole.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"
#include "db/val.h"

namespace vor::db::disk {

struct row_change;
struct tab_fd;

class column_builder {
public:
    // Removes the new files, unless keep() was called.
    virtual ~column_builder() = default;

    // Rows must come in ascending order of their ids. A full disk shows in build().
    // False, nothing added, for a NULL. Other values are of the column's type.
    virtual bool add(u64 row_id, const val& v) = 0;

    // The text of a CSV cell; nothing is added unless it is taken.
    virtual fit add_text(u64 row_id, const adt::string::xstring_view& text) = 0;

    // In place of values: build() takes those of a column, as a change of many rows leaves them.
    // Both must last until then, and nobody may change the column.
    virtual void take(tab_fd& from, const row_change& change) = 0;

    // Writes the new files; without any value, those of an empty column. False when a unique column
    // would hold a value twice or a write failed; no new file is left then.
    virtual bool build() = 0;

    val repeated;  // that value, or NULL

    // The new files are somebody else's now: they are being put in place.
    virtual void keep() = 0;
};

}  // namespace vor::db::disk
