#include "db/sql/first_passing.h"

#include <algorithm>
#include <optional>

#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/sure_expr.h"
#include "db/sql/top_rows.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::name_list;

namespace {

// Most tests let many rows pass, so that few rows decide. Then so many times more are sought.
util::threshold first_portion{"rows tried at first", 16, 3};
constexpr u64 more_each_time = 16;
constexpr u64 rows_at_once = 4096;

bool has(const name_list& names, const xstring& name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

// Those of the columns that a part names. False when it has other names, too.
bool columns_in(const node& part, const name_list& columns, name_list& out) {
    if (part.type == r_field_name) {
        const xstring name = fot_name(part);
        if (!has(columns, name)) return false;
        if (!has(out, name)) out.push_back(name);
        return true;
    }
    bool all = true;
    for (const node& inner : children(part)) all &= columns_in(inner, columns, out);
    return all;
}

class filter final : public row_test {
public:
    filter(disk::db& database, const node& select_one, const node& post)
        : database(database), select_one(select_one), post(post) {}

    bool pass(dataset& rows) override {
        const u64 said = util::lines_said();
        const bool done = eval_dataset_post(database, post, select_one, rows);
        if (said != util::lines_said() && !told) told.emplace();
        return done;
    }
    bool can_fail() const override { return some_fail; }

    bool some_fail = false;

private:
    std::optional<util::muted> told;  // why a nested select fails, which is the same for all rows
    disk::db& database;
    const node& select_one;
    const node& post;
};

}  // namespace

bool is_random(const node& part) {
    if (is_literal(part, "rand") || (part.type == r_fn_name && part.text() == "rand")) return true;
    for (const node& inner : children(part))
        if (is_random(inner)) return true;
    return false;
}

std::unique_ptr<row_test> filter_test(disk::db& database, const node& select_one, const tab& table,
                                      const name_list& shown) {
    const node* post = child(select_one, r_dataset_post);
    const node* kind = post ? child(*post, r_filter) : nullptr;
    if (!kind || is_random(*kind)) return nullptr;
    auto test = std::make_unique<filter>(database, select_one, *post);
    test->count = first_behind(select_one, *post);
    const bool all_known = columns_in(*kind, shown, test->columns);
    if (!test->count || !test->columns.size) return nullptr;
    if (child(*kind, r_exists_expr)) return test;
    const node* inner = child(*kind, r_line_inner_expr);
    if (!inner || !all_known || !suits_each(*inner)) return nullptr;
    test->some_fail = !never_fails(*child(*inner, r_expr), types_in(table));
    return test;
}

bool find_first_passing(const row_finder& find, row_test& test, const tab& table, id_list& out) {
    constexpr u64 everything = ~u64{0};
    id_list ids, some;
    dataset rows;
    const auto is_done = [&] { return out.size >= test.count && !test.can_fail(); };
    u64 tried = 0;
    u64 most = std::max<u64>(first_portion, test.count);
    for (; !is_done(); most = std::max(most * more_each_time, tried + 1)) {
        if (test.can_fail()) most = everything;
        ids.resize(0);
        if (!find(most, ids)) return false;
        const bool are_all = ids.size < most;
        if (are_all && tried == 0 && ids.size <= test.count) {
            out.swap(ids);
            return true;
        }
        while (tried < ids.size && !is_done()) {
            some.resize(std::min(ids.size - tried, rows_at_once));
            std::copy_n(ids.begin() + tried, some.size, some.begin());
            tried += some.size;
            rows.names = test.columns;
            if (!table.select_from_id(test.columns, some, rows) || !test.pass(rows)) return false;
            for (u64 i = 0; i < rows.rows() && out.size < test.count; ++i)
                out.push_back(rows.row_at(i).id);
        }
        if (are_all) break;
    }
    return true;
}

}  // namespace vor::db::sql
