// Scripts: statements one after the other, each closed by ";".

#include <sys/stat.h>

#include <cstring>
#include <mutex>
#include <shared_mutex>

#include "db/sql/evaluators.h"
#include "db/sql/guarded.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"
#include "db/sql/syntax_error.h"
#include "util/new_file.h"
#include "util/read_file.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

using algorithm::cfg_parser::eval_err;
using algorithm::cfg_parser::syntax_tree;

namespace {

constexpr u32 max_nested_scripts = 16;  // a script can run itself
// Inserts of this many bytes are worth building new files for.
util::threshold many_rows{"bytes of many inserts", 256 << 10, 1};
// A table can be larger than the memory, and so can the script that recreates it.
util::threshold most_in_memory{"bytes of a script in memory", 16 << 20, 1};

}  // namespace

// One statement of a script, with the blanks and comments around it.
struct sql::script_part {
    const char* start = nullptr;
    const node* tree = nullptr;  // null: no statement begins here
    const char* failure = nullptr;
    syntax_tree memory{};

    void parse(const char* at, const char* end) {
        start = at;
        tree = algorithm::cfg_parser::eval(sql_grammar(), at, u64(end - at), memory);
        failure = eval_err.pos ? eval_err.pos : at;
    }
    bool has_semicolon() const { return has_literal(group_of(*tree), ";"); }
    const node& statement() const { return statement_in(*tree); }

    // The table's name in an insert of values, else null.
    const node* filled() const {
        const bool fills = tree && statement().type == r_insert && has_semicolon() &&
                           !child(statement(), r_select);
        return fills ? child(statement(), r_table_name) : nullptr;
    }

    bool makes_table(const disk::db& database) const {
        const node& s = statement();
        return s.type == r_create || (s.type == r_insert && !child(s, r_select) &&
                                      database.is_exists_tab(fot_name(*child(s, r_table_name))));
    }
};

namespace {

bool report(const char* what, u64 position, const xstring_view& text, const xstring& why = "") {
    return util::refuse("%s at position: %lu%.*s\n        ->%.*s\n", what, position, why, text);
}

xstring_view line_at(const char* at, const char* end) {
    const void* line_end = std::memchr(at, '\n', u64(end - at));
    return {at, u64((line_end ? static_cast<const char*>(line_end) : end) - at)};
}

}  // namespace

// For a table that has never had a row: the inserts from `now` on go in together, and `now` moves
// to what follows them. False, with nothing changed, when those up to the new `now` must run one by
// one. Between the locks others may insert rows, but not change columns or drop the table.
bool sql::insert_first_rows(script_part& now, const char* end) {
    const char* const start = now.start;
    const node* name = now.filled();
    if (!name || u64(end - start) < many_rows) return false;
    const xstring_view written = name->text();
    const util::muted quiet;  // refusals are reported when the rows go in one by one
    return guarded([&] {
        const std::shared_lock columns_stay(tmt);
        tab* const table = database.tab_of(fot_name(*name));
        if (!table) return false;
        const std::lock_guard building(table->building);
        tab::first_rows rows;
        {
            const std::shared_lock using_database(database.lock);
            const std::unique_lock changing(table->lock);
            if (table->now_id()) return false;
            for (; name && name->text() == written; name = now.filled()) {
                if (ending || !insert_values(now.statement(), *table, &rows)) return false;
                now.parse(now.tree->end(), end);
            }
        }
        if (u64(now.start - start) < many_rows) return false;
        return rows.install(*table);
    });
}

// "delete from t where id = 5;" is mistyped, but begins with a valid statement that deletes every
// row. So a statement without a ";" of its own runs only when another one, or nothing, follows it.
bool sql::exec_from_str(const xstring_view& script) {
    static thread_local u32 nested = 0;
    if (script.length == 0) return util::refuse("the script is empty.\n");
    if (nested == max_nested_scripts) return util::refuse("too many scripts run each other.\n");
    struct level {
        level() { ++nested; }
        ~level() { --nested; }
    } const inside;

    const char* const end = script.data + script.length;
    dataset set;
    script_part parts[2];
    script_part* now = &parts[0];
    script_part* next = &parts[1];
    now->parse(script.data, end);
    const char* one_by_one = script.data;  // inserts before this run one by one
    u64 refused = 0;
    while (now->start != end) {
        if (now->start >= one_by_one) {
            const char* const start = now->start;
            if (insert_first_rows(*now, end)) continue;
            one_by_one = now->start;
            if (now->start != start) now->parse(start, end);
        }
        const script_part* broken = now->tree ? nullptr : now;
        if (!broken) {
            next->parse(now->tree->end(), end);
            if (next->start != end && !next->tree && !now->has_semicolon())
                broken = next->failure > now->failure ? next : now;
        }
        if (broken) {
            const char* const at = broken->failure;
            return report("syntax error", u64(at - script.data), line_at(now->start, end),
                          explain_syntax({broken->start, u64(end - broken->start)}, at));
        }
        if (only_makes_tables && !now->makes_table(database)) return only_makes_tables = false;
        set.clear();
        if (!execute(*now->tree, set)) {
            report("exec failed", u64(now->start - script.data), now->tree->text());
            if (in_script == after_failure::stop || ending) return false;
            ++refused;
        }
        std::swap(now, next);
    }
    if (refused) util::refuse("statements of the script that failed: %lu\n", refused);
    return true;
}

bool sql::exec_from_path(const xstring& path) {
    struct stat file;
    const bool is_long = ::stat(path.data, &file) == 0 && u64(file.st_size) > most_in_memory;
    xstring text;
    util::new_file copy;  // the original may change meanwhile
    if (is_long ? !util::copy_file(path, database.path(), copy) : !util::read_file(path, text))
        return util::refuse("open file '%.*s' failed\n", path);
    const xstring_view script = is_long ? copy.content() : xstring_view(text);
    if (is_long && !script.data) return util::report_errno(path);
    return exec_from_str(util::without_mark(script));
}

}  // namespace vor::db::sql
