// What statements do with a result set, on a million rows: order, joins, the wire, files, operators
// and functions on whole columns.
//
//   dataset_bench DIRECTORY      for the exported files

#include <stdio.h>

#include <chrono>
#include <random>

#include "db/dataset.h"
#include "db/fn.h"

using namespace vor::db::disk;
using vor::adt::vector;

namespace {

constexpr u64 rows = 1'000'000;

template <class F>
void measure(const char* what, F run) {
    const auto start = std::chrono::steady_clock::now();
    run();
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    printf("%-20s %8.1f ns a row\n", what, time.count() / rows);
}

dataset make() {
    std::mt19937_64 random(1);
    dataset set;
    set.resize(rows, 4);
    for (const char* name : {"number", "group", "double", "text"}) set.names.push_back(name);
    for (u64 i = 0; i < rows; ++i) {
        dataset::row& line = set.lines[i];
        line.id = i + 1;
        line.values[0] = val(u32(random()));
        line.values[1] = val(u32(random() % 10));
        line.values[2] = val(double(random()));
        const xstring text = "name" + xstring::to_string(random() % rows);
        line.values[3] = val(fs_str<32>(text.data, text.length));
    }
    return set;
}

dataset::col column(const dataset& set, u64 index) {
    dataset::col out;
    out.resize(set.rows());
    for (u64 i = 0; i < set.rows(); ++i) {
        out.ids[i] = set.lines[i].id;
        out.values[i] = set.lines[i].values[index];
    }
    return out;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 1;
    const dataset set = make();

    for (u64 key = 0; key < set.cols(); ++key) {
        dataset sorted = set;
        vector<u64> keys;
        keys.push_back(key);
        measure(("order by " + set.names[key]).data, [&] { sorted.order_by(keys); });
    }
    dataset joined = set;
    measure("join", [&] { joined.join_h(0, 0, set); });

    xstring wire;
    measure("as_string", [&] { set.as_string(wire); });
    dataset received;
    measure("from_string", [&] { received.from_string(wire); });
    const xstring file = xstring(argv[1]) + "/rows";
    measure("export_csv", [&] { set.export_csv(file + ".csv", ",", true, false); });
    measure("export_sql", [&] { set.export_sql(file + ".sql", "t", "", true, false); });

    dataset::col numbers = column(set, 0);
    const dataset::col groups = column(set, 1);
    measure("number + group", [&] { dataset::col::eval(col_op::plus, numbers, groups); });
    measure("number > group", [&] { dataset::col::eval(col_op::rlt_gt, numbers, groups); });
    vector<dataset::col> args;
    args.push_back(column(set, 3));
    for (const char* name : {"length", "ucase", "max", "unique", "sort"}) {
        dataset::col out;
        measure(name, [&] { vor::db::find_fn(name)(out, args); });
    }
}
