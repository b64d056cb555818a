// What is known of an expression before it is evaluated: whether each row has a value of its own,
// whatever the others hold, and whether one can be refused. A statement that needs only the first
// rows may stop there when none can.

#pragma once

#include <functional>

#include "adt/xstring.h"
#include "db/sql/tree.h"
#include "db/types.h"

namespace vor::db::disk {
class tab;
}

namespace vor::db::sql {

// Whether a part gives other rows or values each time it runs.
bool is_random(const node& part);
// Whether a condition should run once: a random one, or one with a select in it.
bool runs_once(const node& where);

// Whether it calls no functions but such as give each row what they would give it alone.
bool suits_each(const node& part);

// The type of the column that a name means; not valid where that isn't known.
using type_finder = std::function<disk::val_info(const adt::string::xstring& name)>;
type_finder types_in(const disk::tab& table);

// Whatever these columns and other rows hold, the expression has a value for each row or is NULL:
// the type of these values, or one that is refused wherever theirs is. Not valid when it may fail.
disk::val_info sure_type(const node& expr, const type_finder& type_of);

// The type of what is computed for each row alone; not valid for anything else. && and || aren't:
// they end at the first part that decides for all rows together.
disk::val_info type_for_each_row(const node& expr, const type_finder& type_of);

// The type of an expression that is one value for any rows: sum(a * b). Not valid for others.
disk::val_info sure_total(const node& expr, const type_finder& type_of);

}  // namespace vor::db::sql
