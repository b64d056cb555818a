// A column in a directory of its own.

#pragma once

#include <gtest/gtest.h>

#include <map>

#include "db/disk/field_bulk.h"
#include "temp_dir.h"

namespace vor::db::disk {

template <class T>
struct test_column {
    temp_dir dir;
    std::unique_ptr<disk_adt::journal> log;
    std::unique_ptr<field<T>> col;
    const fd_opt opt;

    explicit test_column(bool allow_repeat) : test_column(fd_opt{.allow_repeat = allow_repeat}) {}
    explicit test_column(const fd_opt& opt) : opt(opt) { open(); }

    // Closes the column first if it is open.
    void open() {
        col.reset();
        log.reset();
        log = std::make_unique<disk_adt::journal>();
        ASSERT_TRUE(log->open(dir / "meta.undo.log"));
        col = field<T>::open(*log, dir / "c", opt, 20);
        ASSERT_TRUE(col);
    }

    field<T>* operator->() { return col.get(); }

    // The values by row id. Checks that the index holds exactly these, in its order.
    std::map<u64, T> rows() {
        std::map<u64, T> all;
        adt::vector<u64> ids;
        col->select_all(ids);
        for (u64 id : ids) EXPECT_TRUE(col->select_by_id(id, all[id]));

        adt::vector<field_sv<T>> found;
        const auto& idx = col->by_value();
        idx.entries({}, idx.no_limit, false, found);
        EXPECT_EQ(found.size, all.size());
        mem::idx_rsv<T> last;
        for (const auto& e : found) {
            EXPECT_TRUE(all.contains(e.row_id)) << e.row_id;
            EXPECT_EQ(adt::order<T>::cmp(all[e.row_id], e.value), 0) << e.row_id;
            const mem::idx_rsv<T> key{e};
            EXPECT_TRUE(last.row_id == 0 || adt::key_less(last, key)) << e.row_id;
            last = key;
        }
        return all;
    }
};

}  // namespace vor::db::disk
