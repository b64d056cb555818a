#include "db/sql/sql.h"

#include <chrono>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "db/disk/commit_unit.h"
#include "db/disk/large_change.h"
#include "db/sql/guarded.h"
#include "db/sql/statement_locks.h"
#include "db/sql/statements.h"
#include "db/sql/syntax_error.h"
#include "disk_adt/damage_watch.h"
#include "disk_adt/journal.h"
#include "util/process.h"
#include "util/refuse.h"

namespace vor::db::sql {

using algorithm::cfg_parser::eval_err;
using algorithm::cfg_parser::syntax_tree;
using disk::commit_unit;
using util::fair_lock;
using namespace std::chrono_literals;

fair_lock sql::tmt;
std::atomic<bool> sql::ending = false;

namespace {

// Only after a statement this long is it worth looking for memory to return to the system.
constexpr std::chrono::milliseconds long_time(200);

// A syntax tree with room for this many isn't kept: a server has thousands of sessions.
constexpr u64 many_nodes = 1000;

// Runs between statements, without their locks.
//
// Resumes what a failure has interrupted, when nothing else uses the database. On a busy server
// something always does, so after a refusal, which the interruption may have caused, this waits.
//
// Then flushes a long journal, whichever statement filled it: after a large import, even a small
// select may have to. Others can only read meanwhile. While one changes a table, the flush can be
// put off, but not for ever, or long changes that always overlap would let the journal fill the
// disk. changed: how long the last statement was changing a table. This waits a few times as long
// for others; one that takes longer flushes the journal itself when it ends.
void tidy_up(disk::db& database, fair_lock::clock::duration changed = {},
             bool was_refused = false) {
    if (database.is_interrupted()) {
        const std::unique_lock nobody_else(database.lock,
                                           was_refused ? fair_lock::patience_after(0ms) : 0ms);
        if (nobody_else) database.go_on();
    }
    disk_adt::journal& journal = database.journal();
    if (!journal.wants_flush()) return;
    static std::mutex flushing;
    const std::unique_lock only_one(flushing, std::try_to_lock);
    if (!only_one) return;
    const std::shared_lock using_database(database.lock);
    std::unique_lock nobody_changes(database.changing, std::try_to_lock);
    if (!nobody_changes &&
        !(journal.must_flush() && nobody_changes.try_lock_for(fair_lock::patience_after(changed))))
        return;
    if (journal.wants_flush() && commit_unit::settle(database)) (void)journal.flush();
}

}  // namespace

bool sql::execute(const xstring_view& text, dataset& out) {
    out.clear();
    return guarded([&] {
        syntax_tree nodes = std::exchange(memory, {});
        const node* tree =
            algorithm::cfg_parser::eval(sql_grammar(), text.data, text.length, nodes);
        const bool is_whole = tree && tree->length == text.length;
        if (!is_whole) {
            const char* at = eval_err.pos ? eval_err.pos : text.data;
            util::refuse("parse error at position: %d%.*s\n", int(at - text.data),
                         explain_syntax(text, at));
        }
        const bool done = is_whole && execute(*tree, out);
        if (nodes.capacity() < many_nodes) memory = std::move(nodes);
        return done;
    });
}

bool sql::execute(const node& tree, dataset& out) {
    return guarded([&] {
        const node& statement = statement_in(tree);
        const access needs = access_of(statement);
        if (needs == access::refused)
            return util::refuse(
                statement.type == r_literal
                    ? "grant and deny are not supported.\n"
                    : "into can't be used in a nested select, an insert or an atom_exec.\n");
        if (needs == access::none) return evaluate(*this, statement, out);
        if (database.is_interrupted()) tidy_up(database);
        const auto start = std::chrono::steady_clock::now();
        const u64 said = util::lines_said();
        const disk_adt::damage_watch damage;
        const bool done = guarded([&] { return run(statement, needs, out); });
        if (!done && said == util::lines_said()) {
            // The file was named when the damage was first found.
            if (damage.met())
                util::refuse("a damaged file keeps rows from being found.\n");
            else
                (void)database.journal().is_usable();
        }
        if (std::chrono::steady_clock::now() - start > long_time) util::trim_memory();
        try {
            tidy_up(database, needs == access::change ? held_locks : 0ms, !done);
        } catch (const std::bad_alloc&) {
            // The statement has ended all the same, and the next one tidies up.
        }
        return done;
    });
}

// A large change that the evaluator has left runs with fewer locks. If it fails, as for a duplicate
// in a unique column, the statement runs again and changes row by row, which reports the reason.
// may_wait: whether the evaluator may leave one.
bool sql::run(const node& statement, access needs, dataset& out) {
    std::unique_ptr<disk::large_change> change;
    for (const bool may_wait : {true, false}) {
        statement_locks locks(database, statement, needs, held_locks);
        if (!locks) return false;
        if (ending) return util::refuse("the process is ending.\n");
        later = may_wait ? &change : nullptr;
        {
            commit_unit unit(database);
            if (!evaluate(*this, statement, out) || !unit.commit()) return false;
        }
        if (!change) return true;
        if (change->run(locks.keep_tables())) return true;
        change.reset();
    }
    return false;
}

}  // namespace vor::db::sql
