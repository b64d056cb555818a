// All changes that one statement makes in one database: they last together, or not at all.
//
// Each column holds a row in two trees. A commit unit ends the operations on all of them with one
// unit of the journal, so a killed process leaves a statement whole or absent.
//
//   commit_unit unit(database);          // after the statement has taken its locks
//   ... table operations ...
//   if (!unit.commit()) ...              // disk full: everything is as it was before
//
// Units nest: a unit that is opened while this thread has another open on the same database only
// joins it. Its commit and its destructor do nothing; the outermost unit decides. Table operations
// open a unit of their own, so they are safe without one around them.

#pragma once

#include "adt/types.h"
#include "adt/vector.h"

namespace vor::db::disk {

class db;
struct tab_fd;

class commit_unit {
public:
    explicit commit_unit(db& database);
    ~commit_unit();  // drops what was not committed
    commit_unit(const commit_unit&) = delete;
    commit_unit& operator=(const commit_unit&) = delete;

    // Call it before changing a column. Joining again costs next to nothing.
    void join(tab_fd& column);
    void join(const adt::vector<tab_fd*>& columns);

    // False if a write failed: everything since the unit began (or its last checkpoint) was rolled
    // back, and the unit can be used for further changes. Also false if a damaged file kept rows
    // from being found: the unit then commits nothing any more.
    [[nodiscard]] bool commit();

    // Commits if enough changes have accumulated. For changes that may stay if later ones fail; to
    // be called between two rows, with the number of rows since the last call.
    [[nodiscard]] bool checkpoint(u64 rows);

    // Commits what this thread's open unit has changed in that database: files of its columns are
    // about to be closed.
    [[nodiscard]] static bool settle(const db& database);

    // New files are in place: damage met on the way no longer keeps the open unit from committing.
    static void overlook_damage(const db& database);

private:
    struct work;  // shared by the outermost unit and all that joined it
    static work*& innermost();
    static work* find(const db& database);

    work* shared;
    bool outermost;
};

}  // namespace vor::db::disk
