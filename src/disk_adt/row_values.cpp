#include "disk_adt/row_values.h"

#include <atomic>
#include <cstring>
#include <new>

#include "disk_adt/home_walk.h"
#include "disk_adt/tree_core.h"
#include "util/process.h"
#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

util::threshold worth_all{"one block in so many is read for single rows", 6, 1 << 20};

// Bytes that all columns together hold, and may hold.
std::atomic<u64> held = 0;
u64 most_held() {
    return util::usable_memory() / 16;
}

}  // namespace

bool row_values::find(const tree_core& rows, u64 homes, u64 row_id, u8* room) {
    const u64 now = rows.store().version();
    if (!now) return false;
    if (version && version != now) let_go();
    const u64 blocks = homes * rows.layout().rec_len() / frame_pool::frame_len;
    if (!version && (read * worth_all <= blocks || !load(rows, homes))) return false;
    if (row_id > is_home.size() || !is_home[row_id - 1]) return false;
    const u64 len = rows.layout().value_size;
    set_field(room, 0, row_id);
    memcpy(room + sizeof row_id, values.data() + (row_id - 1) * len, len);
    return true;
}

bool row_values::load(const tree_core& rows, u64 homes) {
    read = 0;
    if (held + homes * rows.layout().value_size > most_held()) return false;
    try {
        values.resize(homes * rows.layout().value_size);
        held += values.size();
        is_home.resize(homes);
        if (fill(rows, homes)) {
            version = rows.store().version();
            return true;
        }
    } catch (const std::bad_alloc&) {
        // The rows can be read one by one.
    }
    let_go();
    return false;
}

bool row_values::fill(const tree_core& rows, u64 homes) {
    const u64 len = rows.layout().value_size;
    home_walk at(rows, 1, homes);
    for (u64 i = 0; at.next(); ++i) {
        is_home[i] = get_field<u64>(at.entry(), 0) == at.id();
        if (is_home[i]) memcpy(values.data() + i * len, at.entry() + sizeof(u64), len);
    }
    return at.is_whole();
}

void row_values::let_go() {
    held -= values.size();
    values = std::vector<u8>();
    is_home = std::vector<bool>();
    version = 0;
}

}  // namespace vor::disk_adt
