// The part of a statement that names a file: as csv split by ";" path += "a.csv"

#pragma once

#include "adt/xstring.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct file_clause {
    explicit file_clause(const node& statement);

    // False, after a message, when the path or the separator is empty.
    bool is_named() const;

    adt::string::xstring path;
    adt::string::xstring separator = ",";
    bool hex = false;      // csvs: texts as hexadecimal digits
    bool big = false;      // big_csv
    bool replace = false;  // +=: may overwrite an existing file
};

}  // namespace vor::db::sql
