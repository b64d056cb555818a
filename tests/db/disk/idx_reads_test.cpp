#include "db/disk/idx_t.h"
#include "db/disk/uidx_h.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "disk_adt/tree_check.h"

namespace vor::db::disk {
namespace {

template <class T, bool unique>
idx_t<T, unique> open_index(disk_adt::tree_files& files, u16 level = 20) {
    return {files.open(disk_adt::avl_t<mem::idx_sv<T>, false>::rec_len), level};
}

template <class T>
T nth(int i) {
    if constexpr (std::is_same_v<T, fs_str<8>>) {
        const char text[] = {static_cast<char>('a' + i / 10), static_cast<char>('0' + i % 10)};
        return {text, 2};
    } else if constexpr (std::is_same_v<T, date_time>) {
        return {{2024, 1, 1}, {0, 0, 0, static_cast<u32>(i)}};
    } else if constexpr (std::is_same_v<T, i8>) {
        return static_cast<i8>(i - 10);
    } else {
        return static_cast<T>(i);
    }
}

template <class T>
using rows = std::vector<field_sv<T>>;

template <class T>
std::string text_of(const typename index<T>::entries_t& entries) {
    std::string text;
    for (const auto& e : entries) text += std::to_string(e.row_id) + " ";
    return text;
}

// Compares every selection with one that looks at all entries.
template <class T>
void select_everything(index<T>& idx) {
    rows<T> all;
    std::mt19937 random(1);
    for (u64 row = 1; row <= 40; ++row) {
        const field_sv<T> e = {row, nth<T>(2 + random() % 15)};
        if (idx.insert(e)) all.push_back(e);
    }
    for (int i = 0; i < 4; ++i) {
        const u64 gone = random() % all.size();
        ASSERT_TRUE(idx.delete_eq(all[gone]));
        all.erase(all.begin() + gone);
    }
    const auto by_value = [](const field_sv<T>& a, const field_sv<T>& b) {
        return adt::key_less(mem::idx_rsv<T>{a}, mem::idx_rsv<T>{b});
    };
    std::sort(all.begin(), all.end(), by_value);

    const auto expect = [&](bool ok, const typename index<T>::entries_t& out, auto wanted) {
        rows<T> right;
        for (const auto& e : all) {
            if (wanted(e.value)) right.push_back(e);
        }
        EXPECT_EQ(ok, !right.empty());
        ASSERT_EQ(out.size, right.size()) << text_of<T>(out);
        for (u64 i = 0; i < right.size(); ++i) EXPECT_EQ(out[i].row_id, right[i].row_id);
    };
    const auto less = adt::key_less<T>;
    using out_t = typename index<T>::entries_t;

    // Every value and every gap, from below the smallest value to above the greatest.
    for (int i = 0; i <= 18; ++i) {
        const T a = nth<T>(i);
        SCOPED_TRACE(i);
        out_t eq, lt, le, gt, ge;
        expect(idx.select_eq(a, eq), eq, [&](const T& v) { return !less(v, a) && !less(a, v); });
        expect(idx.select_lt(a, lt), lt, [&](const T& v) { return less(v, a); });
        expect(idx.select_le(a, le), le, [&](const T& v) { return !less(a, v); });
        expect(idx.select_gt(a, gt), gt, [&](const T& v) { return less(a, v); });
        expect(idx.select_ge(a, ge), ge, [&](const T& v) { return !less(v, a); });
        typename index<T>::ids_t ids;
        EXPECT_EQ(idx.select_gt(a, ids), gt.size != 0);
        ASSERT_EQ(ids.size, gt.size);
        for (u64 k = 0; k < ids.size; ++k) EXPECT_EQ(ids[k], gt[k].row_id);

        for (int j = 0; j <= 18; ++j) {
            const T b = nth<T>(j);
            SCOPED_TRACE(j);
            out_t lege, ltge, legt, ltgt;
            expect(idx.select_btw_lege(a, b, lege), lege,
                   [&](const T& v) { return !less(v, a) && !less(b, v); });
            expect(idx.select_btw_ltge(a, b, ltge), ltge,
                   [&](const T& v) { return !less(v, a) && less(v, b); });
            expect(idx.select_btw_legt(a, b, legt), legt,
                   [&](const T& v) { return less(a, v) && !less(b, v); });
            expect(idx.select_btw_ltgt(a, b, ltgt), ltgt,
                   [&](const T& v) { return less(a, v) && less(v, b); });
        }
    }

    for (u64 k : {u64{0}, u64{1}, u64{2}, all.size(), all.size() + 1, ~u64{0}}) {
        SCOPED_TRACE(k);
        out_t first, last;
        EXPECT_EQ(idx.select_min_k(k, first), k > 0 && k <= all.size());
        EXPECT_EQ(idx.select_max_k(k, last), k > 0 && k <= all.size());
        const u64 count = std::min(k, all.size());
        ASSERT_EQ(first.size, count);
        ASSERT_EQ(last.size, count);
        for (u64 i = 0; i < count; ++i) {
            EXPECT_EQ(first[i].row_id, all[i].row_id);
            EXPECT_EQ(last[i].row_id, all[all.size() - count + i].row_id);
        }
    }

    field_sv<T> one;
    EXPECT_TRUE(idx.select_min(one));
    EXPECT_EQ(one.row_id, all.front().row_id);
    EXPECT_TRUE(idx.select_max(one));
    EXPECT_EQ(one.row_id, all.back().row_id);

    ASSERT_TRUE(idx.clear());
    one.row_id = 77;
    out_t none;
    EXPECT_FALSE(idx.select_min(one) || idx.select_max(one));
    EXPECT_EQ(one.row_id, 77u);
    EXPECT_FALSE(idx.select_ge(nth<T>(0), none) || idx.select_max_k(1, none) || none.size);
}

template <class T>
class idx_reads_of : public testing::Test {};
using some_types = testing::Types<i8, u64, double, fs_str<8>, date_time>;
TYPED_TEST_SUITE(idx_reads_of, some_types);

TYPED_TEST(idx_reads_of, equal_a_look_at_all_entries) {
    for (u16 level : {0, 2, 20}) {
        SCOPED_TRACE(level);
        disk_adt::tree_files files, others;
        auto unique = open_index<TypeParam, true>(files, level);
        select_everything<TypeParam>(unique);
        auto repeating = open_index<TypeParam, false>(others, level);
        select_everything<TypeParam>(repeating);
    }
    if constexpr (std::is_integral_v<TypeParam>) {
        disk_adt::tree_files files;
        const disk_adt::row_tree<TypeParam> no_rows(
            files.open(disk_adt::row_tree<TypeParam>::rec_len), 20);
        const fd_opt opt{
            .range_full = true, .min = u64(nth<TypeParam>(2)), .max = u64(nth<TypeParam>(17))};
        uidx_h<TypeParam> mapped(files.dir / "c", opt, no_rows);
        select_everything<TypeParam>(mapped);
    }
}

// Expects the index to hold the values in this order, as `where c >= the first one` returns them.
template <class T>
void expect_order(std::initializer_list<T> values) {
    disk_adt::tree_files files;
    auto idx = open_index<T, false>(files);
    u64 row = values.size();
    for (auto v = values.end(); v != values.begin();) ASSERT_TRUE(idx.insert({row--, *--v}));
    typename index<T>::entries_t out;
    EXPECT_TRUE(idx.select_ge(*values.begin(), out));
    ASSERT_EQ(out.size, values.size());
    for (u64 i = 0; i < out.size; ++i) EXPECT_EQ(out[i].row_id, i + 1) << i;
}

TEST(idx_reads, deliver_in_value_order) {
    const auto text = [](const char* s) { return fs_str<8>(s, std::strlen(s)); };
    expect_order<i8>({-128, -1, 0, 127});
    expect_order<u8>({0, 1, 127, 128, 255});
    expect_order<i64>({std::numeric_limits<i64>::min(), -1, 0, std::numeric_limits<i64>::max()});
    expect_order<u64>({0, std::numeric_limits<i64>::max(), ~u64{0}});
    expect_order<fs_str<8>>(
        {text(""), text("\xe4\xb8\xad"), text("A"), text("a"), text("ab"), text("abc"), text("b")});
    expect_order<date>({{2019, 12, 31}, {2020, 1, 1}, {2020, 2, 1}});
    expect_order<date_time>({{{2024, 1, 1}, {23, 59, 59, 7}},
                             {{2024, 1, 1}, {23, 59, 59, 8}},
                             {{2024, 1, 2}, {0, 0, 0, 0}}});
    expect_order<float>({-INFINITY, -1, 0, 1, INFINITY, NAN});
}

TEST(idx_reads, not_a_number_is_a_value_like_others) {
    disk_adt::tree_files files;
    auto idx = open_index<double, true>(files);
    ASSERT_TRUE(idx.insert({1, NAN}));
    ASSERT_TRUE(idx.insert({2, 0.0}));
    ASSERT_TRUE(idx.insert({3, 5.0}));
    EXPECT_FALSE(idx.insert({4, -NAN}));
    EXPECT_FALSE(idx.insert({4, -0.0}));

    index<double>::entries_t eq, gt;
    EXPECT_TRUE(idx.select_eq(NAN, eq));
    EXPECT_EQ(text_of<double>(eq), "1 ");
    EXPECT_TRUE(idx.select_gt(0, gt));
    EXPECT_EQ(text_of<double>(gt), "3 1 ");

    ASSERT_TRUE(idx.delete_eq({1, NAN}));
    index<double>::entries_t rest;
    EXPECT_TRUE(idx.select_min_k(2, rest));
    EXPECT_EQ(text_of<double>(rest), "2 3 ");
}

}  // namespace
}  // namespace vor::db::disk
