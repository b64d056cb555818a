#include "disk_adt/home_walk.h"

#include <algorithm>

#include "disk_adt/tree_core.h"
#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

util::threshold bytes_at_once{"bytes of rows read at once", 256 << 10, 100};

}  // namespace

home_walk::home_walk(const tree_core& rows, u64 first_id, u64 last_id)
    : rows(rows), rec_len(rows.layout().rec_len()), row(first_id - 1), last(last_id) {}

bool home_walk::read() {
    const u64 n = std::min(last - row, bytes_at_once / rec_len + 1);
    nodes.resize(std::max<u64>(nodes.size(), n * rec_len));
    if (!n || !rows.store().copy(home_of(rows, row + 1), n * rec_len, nodes.data())) return false;
    here = nodes.data() + rows.layout().entry_at();
    end = here + n * rec_len;
    return true;
}

}  // namespace vor::disk_adt
