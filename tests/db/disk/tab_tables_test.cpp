#include "db/disk/tab_tables.h"

#include <gtest/gtest.h>

#include "disk_adt/journal.h"
#include "disk_adt/node_store.h"
#include "temp_dir.h"

namespace {

using namespace vor::db::disk;
using ids = std::vector<u64>;

struct open_column {
    temp_dir dir;
    vor::disk_adt::journal log;
    tab_fd fd;

    open_column(u64 type, bool allow_repeat) {
        EXPECT_TRUE(log.open(dir / "meta.undo.log"));
        fd.path = dir / "c";
        fd_opt opt;
        opt.allow_repeat = allow_repeat;
        EXPECT_TRUE(tab_tables::from_fd_fn_t[type](fd, log, opt, 20));
    }

    // What a condition selects; nothing on false.
    ids select(op_type op, const val& a = {}, const val& b = {}) {
        vor::adt::vector<u64> out;
        out.push_back(77);
        if (!tab_tables::sel_fd_sfn_t[fd.type](fd, op, a, b, out)) {
            EXPECT_EQ(out.size, 1u);
            return {};
        }
        return {out.begin(), out.end()};
    }
};

TEST(tab_tables, serve_every_type) {
    for (u64 type = 0; type < column_type_count; ++type) {
        SCOPED_TRACE(type_name_t[type]);
        const val_info vi = type_info_t[type];
        const auto value = [&](int n) {
            if (!vi.is_temporal()) return val::val_x2val(val(n), vi);
            vor::date_time t;
            t.date = vor::date{2024, 3, static_cast<u8>(n)};
            t.time = vor::time{static_cast<u8>(n), 0, 0, 0};
            if (vi.type == kind_datetime) return val(t);
            return vi.type == kind_date ? val(t.date) : val(t.time);
        };
        open_column col(type, false);
        tab_fd& fd = col.fd;
        EXPECT_EQ(fd.type, type);
        EXPECT_EQ(fd.vi, vi);

        for (int n : {3, 1, 2}) EXPECT_TRUE(tab_tables::ins_fd_fn_t[type](fd, value(n)));
        EXPECT_FALSE(tab_tables::ins_fd_fn_t[type](fd, value(1)));
        EXPECT_FALSE(tab_tables::ins_fd_fn_t[type](fd, val()));
        EXPECT_TRUE(tab_tables::ubid_fd_fn_t[type](fd, 1, value(4)));
        EXPECT_FALSE(tab_tables::ubid_fd_fn_t[type](fd, 1, value(2)));
        vor::adt::vector<u64> gone;
        gone.push_back(2);
        EXPECT_TRUE(tab_tables::dbic_fd_fn_t[type](fd, gone));
        EXPECT_EQ(tab_tables::size_fd_fn_t[type](fd), 2u);
        EXPECT_TRUE(tab_tables::rins_fd_fn_t[type](fd, 2, value(5)));
        EXPECT_EQ(tab_tables::size_fd_fn_t[type](fd), 3u);
        EXPECT_EQ(col.select(op_type::ge, value(2)), (ids{3, 1, 2}));
        EXPECT_EQ(col.select(op_type::eq, value(4)), (ids{1}));

        val cell;
        EXPECT_TRUE(tab_tables::sbid_fd_fn_t[type](fd, 2, cell));
        EXPECT_EQ(cell, value(5));
        EXPECT_EQ(cell.info(), vi);

        row_order wanted;
        for (u64 at = 0; at < 3; ++at) wanted.push_back({at + 1, 2 - at});
        val cells[3];
        EXPECT_EQ(tab_tables::sbic_fd_fn_t[type](fd, wanted, {cells, 1}), 3u);
        EXPECT_EQ(cells[2], value(4));
        EXPECT_EQ(cells[1], value(5));
        EXPECT_EQ(cells[0], value(2));

        EXPECT_TRUE(tab_tables::uins_fd_fn_t[type](fd));
        EXPECT_EQ(fd.field->last_id, 2u);
    }
}

TEST(tab_tables, select_what_a_condition_says) {
    open_column col(column_type<i32>::index, true);
    for (i32 v : {30, 10, 20, 10}) {
        ASSERT_TRUE(tab_tables::ins_fd_fn_t[col.fd.type](col.fd, val(v)));
    }
    const auto v = [](i32 n) { return val(n); };
    const auto n = [](u64 k) { return val(k); };
    const struct {
        op_type op;
        val a, b;
        ids want;
    } cases[] = {
        {op_type::all, {}, {}, {1, 2, 3, 4}},
        {op_type::max_k, n(2), {}, {3, 1}},
        {op_type::max_k, n(9), {}, {2, 4, 3, 1}},
        {op_type::max_k, n(0), {}, {}},
        {op_type::min_k, n(3), {}, {2, 4, 3}},
        {op_type::max, {}, {}, {1}},
        {op_type::min, {}, {}, {2}},
        {op_type::eq, v(10), {}, {2, 4}},
        {op_type::eq, v(99), {}, {}},
        {op_type::gt, v(15), {}, {3, 1}},
        {op_type::lt, v(20), {}, {2, 4}},
        {op_type::ge, v(20), {}, {3, 1}},
        {op_type::le, v(20), {}, {2, 4, 3}},
        {op_type::btw_lege, v(10), v(20), {2, 4, 3}},
        {op_type::btw_lege, v(25), v(15), {}},
        {op_type::btw_ltge, v(10), v(30), {2, 4, 3}},
        {op_type::btw_legt, v(10), v(30), {3, 1}},
        {op_type::btw_ltgt, v(10), v(30), {3}},
        {op_type::nth, n(3), {}, {3}},
        {op_type::nth, n(5), {}, {}},
        {op_type::first, {}, {}, {1}},
        {op_type::last, {}, {}, {4}},
        {op_type::range, n(2), n(~u64{0}), {2, 3, 4}},
        {op_type::range, n(0), n(2), {}},
        {op_type::first_k, n(2), {}, {1, 2}},
        {op_type::last_k, n(9), {}, {1, 2, 3, 4}},
        {op_type::one_each, {}, {}, {2, 3, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "code " << static_cast<int>(c.op));
        EXPECT_EQ(col.select(c.op, c.a, c.b), c.want);
    }
}

}  // namespace
