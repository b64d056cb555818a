// Thousands of random changes, some of them refused, undone or dropped, against a plain map of
// rows.

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <optional>
#include <random>

#include "db/disk/commit_unit.h"
#include "db/disk/tables.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

using row = std::array<i32, 3>;  // columns a, b and c; b is unique
struct model {
    std::map<u64, row> rows;
    u64 last_id = 0;

    bool has_b(i32 b, u64 but) const {
        for (const auto& [id, r] : rows) {
            if (id != but && r[1] == b) return true;
        }
        return false;
    }
    std::string shown() const {
        std::string out;
        for (const auto& [id, r] : rows) {
            out += (out.empty() ? "" : " ") + std::to_string(id) + ":" + std::to_string(r[0]) +
                   "," + std::to_string(r[1]) + "," + std::to_string(r[2]);
        }
        return out;
    }
};

class table_model : public testing::Test {
protected:
    i32 below(i32 n) { return i32(random() % u32(n)); }

    id_list some_ids() {
        id_list out;
        for (const auto& [id, r] : now.rows) {
            if (below(4) == 0) out.push_back(id);
        }
        std::shuffle(out.begin(), out.end(), random);
        return out;
    }

    void insert_rows() {
        adt::vector<val> values;
        u64 fitting = 0;
        bool refused = false;
        const u64 count = u64(below(12));
        for (u64 i = 0; i < count; ++i) {
            const row r{below(5), below(60), below(1000)};
            for (const i32 n : r) values.push_back(val(n));
            refused = refused || now.has_b(r[1], 0);
            if (refused) continue;
            now.rows[++now.last_id] = r;
            ++fitting;
        }
        tab::row_target to;
        ASSERT_TRUE(table->resolve(words("a b c"), to));
        EXPECT_EQ(table->insert_rows(to, values), fitting);
        if (below(4)) return;
        const u64 n = u64(below(3));
        EXPECT_EQ(table->undo_insert(n), n <= now.rows.size());
        for (u64 i = 0; i < n && !now.rows.empty(); ++i) {
            now.last_id = now.rows.rbegin()->first - 1;
            now.rows.erase(std::prev(now.rows.end()));
        }
    }

    void update_rows() {
        const id_list ids = some_ids();
        model after = now;
        adt::vector<dataset::col> values;
        values.resize(2);
        bool fits = true;
        for (const u64 id : ids) {
            const i32 a = below(5);
            const i32 b = below(60);
            values[0].add(0, val(a));
            values[1].add(0, val(b));
            fits = fits && !after.has_b(b, id);
            after.rows[id][0] = a;
            after.rows[id][1] = b;
        }
        dataset saved;
        EXPECT_EQ(table->update_for_trans(words("a b"), values, ids, saved), fits);
        if (!fits) {
            only_a_drop_mends = true;
        } else if (below(3)) {
            now = after;
        } else {
            EXPECT_TRUE(table->undo_update(saved));
        }
    }

    void delete_rows() {
        const id_list ids = some_ids();
        dataset saved;
        ASSERT_TRUE(table->select_all_from_id(ids, saved));
        EXPECT_EQ(table->del(ids), ids.size);
        if (below(3) == 0) {
            EXPECT_TRUE(table->undo_del(saved));
            return;
        }
        for (const u64 id : ids) now.rows.erase(id);
    }

    void change_something() {
        switch (below(3)) {
            case 0:
                return update_rows();
            case 1:
                return delete_rows();
            default:
                return insert_rows();
        }
    }

    std::mt19937 random{7};
    temp_dir dir;
    std::optional<db> base{dir / "qdb"};
    tab* table = make_table(*base, "t", "a i32 b i32! c i32");
    model now;
    bool only_a_drop_mends = false;  // a refused update left its unit half done
};

TEST_F(table_model, holds_what_a_plain_map_holds) {
    for (int step = 0; step < 4000 && !HasFailure(); ++step) {
        SCOPED_TRACE(step);
        const model before = now;
        {
            commit_unit unit(*base);
            only_a_drop_mends = false;
            for (int n = below(4); n >= 0 && !only_a_drop_mends; --n) change_something();
            if (!only_a_drop_mends && below(5)) {
                EXPECT_TRUE(unit.commit());
            } else {
                now = before;  // the unit ends without a commit
            }
        }
        if (below(100) == 0) {
            base.reset();
            base.emplace(dir / "qdb");
            table = base->tab_of("t");
            now.last_id = now.rows.empty() ? 0 : now.rows.rbegin()->first;
        }
        if (below(50) == 0) {
            EXPECT_TRUE(table->truncate());
            now = {};
        }
        EXPECT_EQ(show(*table), now.shown());
        EXPECT_EQ(table->now_id(), now.last_id);
        EXPECT_EQ(faults(*table), "");
    }
}

}  // namespace
}  // namespace vor::db::disk
