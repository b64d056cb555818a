#include "disk_adt/row_values.h"

#include <atomic>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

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

bool row_values::find(const tree_core& rows, u64 homes, u64 row_id, bool alone, u8* room) {
    if (!values && !alone) return false;
    const u64 now = rows.store().version();
    if (!now) return false;
    if (version != now) {  // it may change again before enough is read
        let_go();
        read = 0;
        version = now;
    }
    const u64 blocks = homes * rows.layout().rec_len() / frame_pool::frame_len;
    if (!values && (!alone || read * worth_all <= blocks || !load(rows, homes))) return false;
    const u64 len = rows.layout().value_size;
    if (row_id * len > bytes || strangers[row_id - 1]) return false;
    set_field(room, 0, row_id);
    memcpy(room + sizeof row_id, values.get() + (row_id - 1) * len, len);
    return true;
}

bool row_values::load(const tree_core& rows, u64 homes) {
    read = 0;
    if (held + homes * rows.layout().value_size > most_held()) return false;
    try {
        values.reset(new u8[homes * rows.layout().value_size]);
        bytes = homes * rows.layout().value_size;
        held += bytes;
        if (fill(rows, homes)) return true;
    } catch (const std::bad_alloc&) {
        // The rows can be read one by one.
    }
    let_go();
    return false;
}

bool row_values::fill(const tree_core& rows, u64 homes) {
    switch (rows.layout().value_size) {  // numbers are copied without a call
        case 1:
            return fill(rows, homes, std::integral_constant<u64, 1>());
        case 2:
            return fill(rows, homes, std::integral_constant<u64, 2>());
        case 4:
            return fill(rows, homes, std::integral_constant<u64, 4>());
        case 8:
            return fill(rows, homes, std::integral_constant<u64, 8>());
    }
    return fill(rows, homes, u64{rows.layout().value_size});
}

template <class size>
bool row_values::fill(const tree_core& rows, u64 homes, size len) {
    strangers.resize(homes);
    home_walk at(rows, 1, homes);
    for (u8* to = values.get(); at.next(); to += len) {
        memcpy(to, at.entry() + sizeof(u64), len);
        if (get_field<u64>(at.entry(), 0) != at.id()) strangers[at.id() - 1] = true;
    }
    return at.is_whole();
}

void row_values::let_go() {
    held -= std::exchange(bytes, 0);
    values.reset();
    strangers = std::vector<bool>();
}

}  // namespace vor::disk_adt
