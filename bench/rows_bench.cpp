// Time to insert rows into four columns (a row tree and an index each) through the journal, and to
// find them again.
//
//   rows_bench DIRECTORY [rows]      the directory must exist and be empty

#include <stdio.h>
#include <stdlib.h>

#include <chrono>
#include <memory>
#include <random>
#include <vector>

#include "db/types.h"
#include "disk_adt/avl_t.h"

using namespace vor::disk_adt;
using vor::adt::string::xstring;
using row_tree = avl_t<vor::db::field_sv<i64>, true>;
using index_tree = avl_t<vor::db::mem::idx_rsv<i64>, false>;

namespace {

constexpr u64 columns = 4;

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

struct column {
    column(journal& log, const xstring& path, u64 number) {
        const xstring name = path + "/c" + xstring::to_string(number);
        rows = std::make_unique<row_tree>(
            node_store::open_store(log, name + ".dt", name + ".us", row_tree::rec_len), 20);
        index = std::make_unique<index_tree>(
            node_store::open_store(log, name + ".ix", name + ".iu", index_tree::rec_len), 20);
    }
    std::unique_ptr<row_tree> rows;
    std::unique_ptr<index_tree> index;
};

void insert(const xstring& path, u64 rows, u64 a_statement, bool ascending) {
    journal log;
    if (!log.open(path + "/meta.undo.log")) exit(1);
    std::vector<column> table;
    std::vector<node_store*> stores;
    for (u64 c = 0; c < columns; ++c) {
        table.emplace_back(log, path, c);
        stores.push_back(&table[c].rows->store());
        stores.push_back(&table[c].index->store());
    }
    std::mt19937_64 random(1);
    const double start = seconds();
    for (u64 row = 0; row < rows;) {
        for (node_store* s : stores) s->begin_op();
        for (u64 n = 0; n < a_statement; ++n) {
            ++row;
            for (column& c : table) {
                const i64 value = ascending ? static_cast<i64>(row) : static_cast<i64>(random());
                if (!c.index->insert({row, value}) || !c.rows->insert({row, value})) exit(1);
            }
        }
        if (!log.commit(stores.data(), stores.size())) exit(1);
        if (log.wants_flush() && !log.flush()) exit(1);
    }
    const double inserted = seconds();
    u64 found = 0;
    for (u64 i = 0; i < rows; ++i) {
        const u64 id = random() % rows + 1;
        i64 at = table[0].rows->root();
        while (at != no_node) {
            const u8* node = table[0].rows->store().view(at);
            const u64 here = get_field<u64>(node, 32);
            if (here == id) break;
            at = get_field<i64>(node, id < here ? left_at : right_at);
        }
        found += at != no_node;
    }
    const double searched = seconds();
    if (found != rows) exit(1);
    table.clear();
    if (!log.close()) exit(1);
    printf("%s, %5lu a statement: %6.2f us a row, %5.2f us a find, %5.2f s to close\n",
           ascending ? "ascending" : "random   ", a_statement, (inserted - start) / rows * 1e6,
           (searched - inserted) / rows * 1e6, seconds() - searched);
    for (u64 c = 0; c < columns; ++c) {
        for (const char* suffix : {".dt", ".us", ".ix", ".iu"})
            remove((path + "/c" + xstring::to_string(c) + suffix).data);
    }
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return 1;
    const u64 rows = argc > 2 ? strtoul(argv[2], nullptr, 10) : 200000;
    for (const u64 a_statement : {1, 1000}) {
        for (const bool ascending : {true, false}) insert(argv[1], rows, a_statement, ascending);
    }
}
