// What one statement changes in one database: all of it lasts, or nothing.
//
// A row lives in two trees for each column. A unit ends the operations on all of them with one
// journal record, so a killed process leaves a statement whole or absent.
//
//   commit_unit unit(database);          // after the statement has taken its locks
//   ... table operations ...
//   if (!unit.commit()) ...              // disk full: everything is as it was before
//
// Units nest: one that is opened while this thread has another open on the same database only joins
// it: its commit and its end do nothing, the outermost unit decides. Table operations open a unit
// of their own, so they are safe without one around them.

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

    // The column is about to be changed. Joining it again costs next to nothing.
    void join(tab_fd& column);
    void join(const adt::vector<tab_fd*>& columns);

    // False: a write failed, and everything since the unit began (or its last checkpoint) was taken
    // back; the unit can be used for further changes. False, too, when a damaged file kept rows
    // from being found: the unit then commits nothing any more.
    [[nodiscard]] bool commit();

    // Commits and goes on, when enough has gathered. For changes that may stay when later ones
    // fail; to be called between two rows, with the number of rows since the last call.
    [[nodiscard]] bool checkpoint(u64 rows);

    // Commits what this thread's open unit has gathered on that database: its columns' files are
    // about to be closed.
    [[nodiscard]] static bool settle(const db& database);

    // New files have taken their places: what could not be read on the way doesn't undo that.
    static void overlook_damage(const db& database);

private:
    struct work;  // what the outermost unit keeps for all that joined it
    static work*& innermost();
    static work* find(const db& database);

    work* shared;
    bool outermost;
};

}  // namespace vor::db::disk
