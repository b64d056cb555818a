// What one tree operation costs, everything included.
//
//   tree_bench DIRECTORY [rows]      the directory must exist and be empty

#include <stdio.h>
#include <stdlib.h>

#include <algorithm>
#include <chrono>
#include <numeric>
#include <random>

#include "db/disk/idx_reads.h"
#include "disk_adt/tree_reads.h"

using namespace vor;
using namespace vor::disk_adt;
using adt::string::xstring;

namespace {

template <class F>
void measure(const char* what, u64 n, F f) {
    const auto start = std::chrono::steady_clock::now();
    f();
    const std::chrono::duration<double, std::nano> t = std::chrono::steady_clock::now() - start;
    printf("%-34s %9.1f ns\n", what, t.count() / static_cast<double>(n));
}

// Groups of `group` operations are committed together.
template <class F>
void in_groups(node_store& store, u64 n, u64 group, F f) {
    for (u64 i = 0; i < n;) {
        operation op(store);
        for (u64 end = std::min(n, i + group); i < end; ++i) f(i);
        if (!op.commit()) exit(1);
    }
}

template <class E, bool sized, class value_of>
void run(journal& log, const xstring& path, u64 n, value_of value) {
    using tree_t = avl_t<E, sized>;
    tree_t tree(node_store::open_store(log, path + ".dt", path + ".us", tree_t::rec_len), 20);

    std::vector<u64> ids(n);
    std::iota(ids.begin(), ids.end(), 1);
    std::vector<u64> mixed = ids;
    std::shuffle(mixed.begin(), mixed.end(), std::mt19937_64(1));
    const auto entry = [&](u64 i) {
        E e;
        e.row_id = ids[i];
        e.value = value(mixed[i]);
        return e;
    };
    volatile u64 sum = 0;

    printf("%s\n", path.data);
    measure("insert, one by one", n / 2, [&] {
        for (u64 i = 0; i < n / 2; ++i) (void)tree.insert(entry(i));
    });
    measure("insert, 1000 at a time", n - n / 2, [&] {
        in_groups(tree.store(), n - n / 2, 1000,
                  [&](u64 i) { (void)tree.insert(entry(n / 2 + i)); });
    });
    measure("walk", n, [&] {
        tree_cursor at(tree);
        for (at.seek([](const void*) { return true; }); at.entry(); at.next()) {
            sum = sum + *at.entry();
        }
    });
    if constexpr (sized) {
        measure("ids of all rows", n, [&] {
            adt::vector<u64> out;
            range(tree, 0, n, out);
            sum = sum + out.size;
        });
        measure("find by row id, mixed", n, [&] {
            for (u64 id : mixed) sum = sum + find_node(tree, id);
        });
    }
    measure("replace, mixed, 1000 at a time", n, [&] {
        in_groups(tree.store(), n, 1000, [&](u64 i) { (void)tree.replace(entry(mixed[i] - 1)); });
    });
    measure("erase, mixed, 1000 at a time", n / 2, [&] {
        in_groups(tree.store(), n / 2, 1000, [&](u64 i) { (void)tree.erase(entry(mixed[i] - 1)); });
    });
    if constexpr (sized) {
        measure("find by row id, with gaps", n, [&] {
            for (u64 id : mixed) sum = sum + find_node(tree, id);
        });
    }
    measure("walk, with gaps", n / 2, [&] {
        tree_cursor at(tree);
        for (at.seek([](const void*) { return true; }); at.entry(); at.next()) {
            sum = sum + *at.entry();
        }
    });
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return 1;
    const xstring dir = argv[1];
    const u64 n = argc > 2 ? strtoul(argv[2], nullptr, 10) : 1'000'000;
    journal log;
    if (!log.open(dir + "/meta.undo.log")) return 1;

    const auto number = [](u64 i) { return static_cast<i32>(i); };
    const auto text = [](u64 i) {
        char digits[32];
        const int length = snprintf(digits, sizeof digits, "customer %lu", i);
        return db::disk::fs_str<256>(digits, static_cast<u64>(length));
    };
    run<db::field_sv<i32>, true>(log, dir + "/i32 rows", n, number);
    run<db::mem::idx_sv<i32>, false>(log, dir + "/i32 index", n, number);
    run<db::mem::idx_rsv<db::disk::fs_str<256>>, false>(log, dir + "/string256 index", n / 5, text);
}
