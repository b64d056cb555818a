// Changes of a column's rows by position and by value, for programs that work on single columns:
//
//   tab::row_target columns;                           // of a table, as tab::resolve finds them
//   auto& column = static_cast<field<i32>&>(*columns[0]->field);
//   commit_unit unit(database);
//   unit.join(*columns[0]);
//   bool done = column.update_nth(2, 7)                // the second row holds 7
//               && column.update_btw_lege(10, 20, 0)   // no row holds 10 to 20 any more
//               && unit.commit();
//
// Each changes the rows that the selection of the same name picks (op_type.h), in that order, one
// by one. It returns false at the first one that is refused.
//
// Only this column is changed: a deletion puts it out of step with the others of its table. The
// caller must own the unit and have exclusive use of the column. Changes made before a refusal stay
// in the unit until it is dropped.

#pragma once

#include <algorithm>

#include "db/disk/field.h"

namespace vor::db::disk {

// What a change returns if it had no row to change; selected: what the selection returned.
inline bool done_without_rows(op_type op, bool selected, bool deletes) {
    const selection& s = selection::of_code(op);
    if (s.of == selection::by_value) return s.most != selection::one;
    return deletes && (selected || s.most == selection::one);
}

template <class T>
bool change_picked(const field<T>& column, op_type op, bool deletes, auto change,
                   const auto&... operands) {
    const val ends[2] = {val(operands)...};
    adt::vector<u64> ids;
    const bool selected = column.select(op, ends[0], ends[1], ids);
    if (ids.size == 0) return done_without_rows(op, selected, deletes);
    return std::all_of(ids.begin(), ids.end(), change);
}

// Defines the two changes for a selection: its operands as declared, then their names.
#define VOR_BEFORE_VALUE(...) __VA_ARGS__ __VA_OPT__(, )
#define VOR_CHANGES(op, declared, ...)                                                      \
    template <class T>                                                                      \
    bool field<T>::update_##op(VOR_BEFORE_VALUE declared const T& v) {                      \
        const auto change = [&](u64 id) { return update(id, v); };                          \
        return change_picked(*this, op_type::op, false, change __VA_OPT__(, ) __VA_ARGS__); \
    }                                                                                       \
    template <class T>                                                                      \
    bool field<T>::delete_##op declared {                                                   \
        const auto change = [&](u64 id) { return delete_by_id(id); };                       \
        return change_picked(*this, op_type::op, true, change __VA_OPT__(, ) __VA_ARGS__);  \
    }

VOR_CHANGES(nth, (u64 n), n)
VOR_CHANGES(first, ())
VOR_CHANGES(last, ())
VOR_CHANGES(range, (u64 a, u64 b), a, b)
VOR_CHANGES(first_k, (u64 k), k)
VOR_CHANGES(last_k, (u64 k), k)

VOR_CHANGES(max_k, (u64 k), k)
VOR_CHANGES(min_k, (u64 k), k)
VOR_CHANGES(max, ())
VOR_CHANGES(min, ())
VOR_CHANGES(eq, (const T& x), x)
VOR_CHANGES(gt, (const T& x), x)
VOR_CHANGES(lt, (const T& x), x)
VOR_CHANGES(ge, (const T& x), x)
VOR_CHANGES(le, (const T& x), x)
VOR_CHANGES(btw_lege, (const T& lo, const T& hi), lo, hi)
VOR_CHANGES(btw_ltge, (const T& lo, const T& hi), lo, hi)
VOR_CHANGES(btw_legt, (const T& lo, const T& hi), lo, hi)
VOR_CHANGES(btw_ltgt, (const T& lo, const T& hi), lo, hi)

#undef VOR_CHANGES
#undef VOR_BEFORE_VALUE

}  // namespace vor::db::disk
