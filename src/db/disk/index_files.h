// What a table does with the index of a column, whatever its kind and the type of its values: it
// ends its changes, replaces its files and renames them.

#pragma once

#include "adt/xstring.h"

namespace vor::disk_adt {
class node_store;
}

namespace vor::db::disk {

class index_files {
public:
    virtual ~index_files() = default;

    // What a commit unit has to end together with the column's rows; null when there is none.
    virtual disk_adt::node_store* store() = 0;

    // The unit begins to change the rows; and it took back all that it did to them since.
    virtual void begin_op() {}
    virtual void rows_taken_back() {}

    // Goes on with the files that a build left beside its own, after the rows did.
    [[nodiscard]] virtual bool swap_in() = 0;

    // The open files were renamed, after the journal was flushed. Their names begin with column.
    virtual void follow_files(const adt::string::xstring& column) = 0;
};

}  // namespace vor::db::disk
