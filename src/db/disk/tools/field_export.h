// field<T>::export_to writes a column into a stream, from which import_from reads it.

#pragma once

#include "db/disk/field.h"
#include "disk_adt/tools/whole_trees.h"

namespace vor::db::disk {

// All rows by ascending ids. False: not all of them could be read or written. Whoever calls it has
// the column's lock.
template <class T>
bool field<T>::export_to(std::FILE* stream) const {
    return rows.dump(stream);
}

}  // namespace vor::db::disk
