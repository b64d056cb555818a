// Time to build a whole column, row tree and index, from a file of its values.
//
//   import_bench DIRECTORY [rows]      the directory must exist and be empty

#include <stdio.h>
#include <stdlib.h>

#include <chrono>
#include <random>

#include "db/disk/field_bulk.h"

using namespace vor::db::disk;
using vor::adt::string::xstring;

namespace {

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

bool write_values(const xstring& path, u64 rows) {
    std::mt19937 random(1);
    vor::adt::vector<i32> values;
    values.reserve_exact(rows);
    for (u64 i = 0; i < rows; ++i) values.push_back(static_cast<i32>(random()));
    vor::disk_adt::rec_file file;
    return file.open(path, vor::disk_adt::rec_file::mode::empty) &&
           file.write(0, values.data, rows * sizeof(i32));
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return 1;
    const xstring dir(argv[1]);
    const u64 rows = argc > 2 ? strtoul(argv[2], nullptr, 10) : 10'000'000;
    if (!write_values(dir + "/values", rows)) return 1;

    vor::disk_adt::journal log;
    if (!log.open(dir + "/journal")) return 1;
    fd_opt opt;
    opt.allow_repeat = true;
    const auto column = field<i32>::open(log, dir + "/c", opt, 20);
    if (!column) return 1;

    const double start = seconds();
    if (!column->import_from(dir + "/values")) return 1;
    const double imported = seconds();
    if (!column->by_value().import_from(dir + "/values")) return 1;
    printf("%lu rows: column %.2f s, its index alone %.2f s\n", rows, imported - start,
           seconds() - imported);
}
