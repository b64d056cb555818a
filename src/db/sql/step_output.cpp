// into r    export as csv path = "a.csv"

#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/file_clause.h"
#include "db/sql/literals.h"
#include "db/sql/steps.h"
#include "disk_adt/damage_watch.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

class new_table_step final : public step {
public:
    using step::step;

    // Without rows, no table is made.
    bool run(dataset& set, disk::portion) override {
        if (set.cols() == 0) return util::refuse("a table needs a column.\n");
        if (set.empty()) return true;
        const xstring name = fot_name(*child(part, r_table_name));
        if (database.is_exists_tab(name)) return util::refuse("table named %.*s exists!\n", name);
        made = new_table(database, name);
        if (!made) return false;
        disk::name_list columns;
        for (const xstring& column : set.names) columns.push_back(stored_name(column));
        return made->make_of(set, columns);
    }

    std::unique_ptr<tab> take_table() override { return std::move(made); }

private:
    std::unique_ptr<tab> made;
};

class file_step final : public step {
public:
    using step::step;

    // The file gets the column names that an import looks for; the result keeps its own.
    bool run(dataset& set, disk::portion) override {
        const file_clause file(part);
        if (damage.met() || !file.is_named()) return false;
        disk::name_list shown = set.names;
        for (xstring& name : set.names) name = stored_name(name);
        const bool done = file.hex ? set.export_csvs(file.path, file.separator, file.replace, false)
                                   : set.export_csv(file.path, file.separator, file.replace, false);
        set.names.swap(shown);
        return done;
    }

private:
    const disk_adt::damage_watch damage{};  // since the select began
};

}  // namespace

step_ptr into_step(const step::context& in) {
    return std::make_unique<new_table_step>(in);
}
step_ptr export_step(const step::context& in) {
    return std::make_unique<file_step>(in);
}

}  // namespace vor::db::sql
