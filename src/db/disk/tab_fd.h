// One column as its table holds it: where its files are, its type, its lock and the column itself.
//
// What depends on the type of the values goes through tab_tables.h.

#pragma once

#include <memory>
#include <shared_mutex>

#include "adt/types.h"
#include "adt/xstring.h"
#include "db/types.h"

namespace vor::db::disk {

// A column without its value type. field<T> (field.h) is the rest of it.
class type_fd {
public:
    virtual ~type_fd() = default;  // writes back and closes the column's files

    bool allow_repeat = false;

    // The greatest row id handed out: the next row gets last_id + 1. In memory only; opening the
    // column sets it to the greatest row id present.
    u64 last_id = 0;
};

struct tab_fd {
    adt::string::xstring path;  // database/table/column: the column's file names begin with it
    val_info vi;                // type of its values
    u64 type = 0;               // that type's place in every per-type table

    std::unique_ptr<type_fd> field;  // null until the column is open
    const void* unit = nullptr;      // the commit unit that it has joined

    // Exclusive for every use of the column's files, reading included: reads move what is kept in
    // memory.
    mutable std::shared_mutex lock;
};

}  // namespace vor::db::disk
