// What a table needs of a column's index, whatever its kind and value type: ending changes,
// replacing its files and renaming them.

#pragma once

#include "adt/xstring.h"

namespace vor::disk_adt {
class node_store;
}

namespace vor::db::disk {

class index_files {
public:
    virtual ~index_files() = default;

    // The store that a commit unit commits together with the column's rows; null if there is none.
    virtual disk_adt::node_store* store() = 0;

    // Called when a unit begins to change the rows, and when it has rolled back all its changes.
    virtual void begin_op() {}
    virtual void rows_taken_back() {}

    // Switches to the files that a build left beside its own, after the rows did.
    [[nodiscard]] virtual bool swap_in() = 0;

    // The open files were renamed, after a journal flush. Their names now begin with column.
    virtual void follow_files(const adt::string::xstring& column) = 0;
};

}  // namespace vor::db::disk
