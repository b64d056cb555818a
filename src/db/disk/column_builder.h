// Builds new content for a whole column: collects its values, then writes the row tree and the
// index in one pass each.
//
// The new files lie beside the old ones, with ".new" appended to their names. The caller puts them
// in place when all columns of the table are complete.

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

    // Rows must come in ascending order of their ids. False, with nothing added, for a NULL; other
    // values must have the column's type. A full disk is reported by build().
    virtual bool add(u64 row_id, const val& v) = 0;

    // Adds the text of a CSV cell, if the result is fit::taken.
    virtual fit add_text(u64 row_id, const adt::string::xstring_view& text) = 0;

    // Instead of values: build() takes those of a column, with the change applied. Both must last
    // until then, and the column must not change.
    virtual void take(tab_fd& from, const row_change& change) = 0;

    // Writes the new files; without any value, those of an empty column. False, with no new file
    // left, if a unique column would hold a value twice or a write failed.
    virtual bool build() = 0;

    val repeated;  // the value that came twice, or NULL

    // The destructor then leaves the new files: they are being put in place.
    virtual void keep() = 0;
};

}  // namespace vor::db::disk
