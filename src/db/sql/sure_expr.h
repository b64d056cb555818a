// What is known about an expression before it is evaluated: whether each row's value is independent
// of the other rows, and whether a row can be refused. If none can, a statement that needs only the
// first rows may stop there.

#pragma once

#include <functional>

#include "adt/xstring.h"
#include "db/sql/tree.h"
#include "db/types.h"

namespace vor::db::disk {
class tab;
}

namespace vor::db::sql {

// Whether a part gives different rows or values each time it runs.
bool is_random(const node& part);
// Whether a condition should run once: a random one, or one with a select in it.
bool runs_once(const node& where);

// Whether every function it calls gives each row the value that it would get as the only row.
bool suits_each(const node& part);

// The type of the column that a name refers to; not valid when that isn't known.
using type_finder = std::function<disk::val_info(const adt::string::xstring& name)>;
type_finder types_in(const disk::tab& table);

// For an expression that gives each row a value or NULL, whatever the columns and other rows hold:
// the type of its values, or one that is refused wherever that type is. Not valid when it may fail.
disk::val_info sure_type(const node& expr, const type_finder& type_of);

// The type of an expression that is computed for each row on its own; not valid for any other, nor
// with && or ||, which stop at the first operand that decides for all rows together.
disk::val_info type_for_each_row(const node& expr, const type_finder& type_of);

// The type of an expression with a single value for any rows: sum(a * b). Not valid for others.
disk::val_info sure_total(const node& expr, const type_finder& type_of);

}  // namespace vor::db::sql
