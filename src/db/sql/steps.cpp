#include "db/sql/steps.h"

namespace vor::db::sql {

namespace {

constexpr struct {
    rule type;
    make_step* make;
} kinds[] = {
    {r_order, order_step},
    {r_line_inner_expr, inner_step},
    {r_line_adj_expr, comparing_step},
    {r_line_inter_expr, comparing_step},
    {r_line_range_expr, limit_step},
    {r_exists_expr, exists_step},
    {r_expand_h, join_step},
    {r_expand_v, union_step},
    {r_group, group_step},
    {r_project, project_step},
    {r_rename, rename_step},
    {r_recompute, recompute_step},
    {r_export, export_step},
};

step_ptr make(const step::context& in) {
    for (const auto& kind : kinds)
        if (kind.type == in.part.type) return kind.make(in);
    return nullptr;
}

// The step's own node, inside those that the grammar puts around it.
const node& step_in(const node& part) {
    const node& inner = part.type == r_dataset_post ? *part.first() : part;
    return inner.type == r_filter ? *inner.first() : inner;
}

// A "first 10" after a project or rename can as well run before it, where it saves more work.
void add(step_list& steps, step_ptr next) {
    auto at = steps.end();
    if (next->does() == effect::limit)
        while (at != steps.begin() && (*std::prev(at))->does() == effect::project) --at;
    if (at != steps.begin()) (*std::prev(at))->wanted = next->wants();
    steps.insert(at, std::move(next));
}

}  // namespace

step_list steps_of(disk::db& database, const node& select, const row_scope* outer) {
    step_list out;
    for (const node& part : children(select)) {
        if (part.type == r_select_one) out = steps_of(database, part, outer);
        if (part.type == r_into_expr) continue;
        if (step_ptr next = make({database, outer, step_in(part)})) add(out, std::move(next));
    }
    // An into stores what all steps of the first part leave.
    if (const node* into = child(select, r_into_expr))
        add(out, into_step({database, outer, *into}));
    return out;
}

}  // namespace vor::db::sql
