// order by a, b asc

#include <algorithm>

#include "db/sql/expr.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

namespace {

class ordering final : public step {
public:
    using step::step;

    effect does() const override { return effect::order; }
    bool never_fails(const result_columns&) const override { return true; }
    bool narrow(narrowing&) const override { return true; }

    // Of the ordered rows only those wanted stay. The last ones are the first of the opposite
    // order, which is exactly the reverse.
    bool run(dataset& set, disk::portion needed) override {
        if (has_literal(part, "rand")) {
            set.shuffle();
            return true;
        }
        adt::vector<u64> keys;
        if (!find_columns(set, part, keys)) return false;
        set.order_by(keys, has_literal(part, "desc") != needed.from_end, needed.most);
        if (needed.from_end) std::reverse(set.lines.begin(), set.lines.end());
        return true;
    }
};

}  // namespace

step_ptr order_step(const step::context& in) {
    return std::make_unique<ordering>(in);
}

}  // namespace vor::db::sql
