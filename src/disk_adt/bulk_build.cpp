#include "disk_adt/bulk_build.h"

#include <unistd.h>
#include <algorithm>
#include <bit>
#include <cstdio>

#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

constexpr u64 root_word = 8;
util::threshold block_size{"bytes of a built block", 1 << 20, 700};

// Levels of a balanced tree of n nodes.
i8 height(u64 n) {
    return static_cast<i8>(std::bit_width(n));
}

}  // namespace

balanced_writer::balanced_writer(const adt::string::xstring& data_path,
                                 const adt::string::xstring& free_path, u64 n, node_layout layout)
    : data_path(data_path), free_path(free_path), layout(layout), n(n) {
    const u64 no_free_slots = 0;
    const i64 no_root = no_node;
    rec_file free_slots;
    sound =
        (free_slots.open(free_path, rec_file::mode::empty) &&
         free_slots.write(0, &no_free_slots, sizeof no_free_slots) &&
         file.open(data_path, rec_file::mode::empty) && file.write(0, &no_root, sizeof no_root)) ||
        report_errno(data_path);

    const u64 records = std::min(n, block_size / layout.rec_len());
    block.reserve_exact(records * layout.rec_len());
    block.resize(block.capacity);
    if (n) open({0, n, no_node});
}

balanced_writer::~balanced_writer() {
    if (done) return;
    ::unlink(data_path.data);
    ::unlink(free_path.data);
}

// The leftmost entry of a range comes first, so the tops above it wait.
void balanced_writer::open(range r) {
    while (r.size()) {
        open_ranges[depth++] = r;
        const u64 top = r.middle();
        r = {r.first, top, static_cast<i64>(top)};
    }
}

i64 balanced_writer::pos_of(u64 slot) const {
    return static_cast<i64>(slot * layout.rec_len());
}

i64 balanced_writer::top_of(const range& r) const {
    return r.size() ? pos_of(r.middle()) : no_node;
}

char* balanced_writer::next_record() {
    if (!sound || depth == 0) return nullptr;
    if (used == block.size && !flush()) return nullptr;

    const range r = open_ranges[--depth];
    const u64 slot = r.middle();
    const range left = {r.first, slot, 0};
    const range right = {slot + 1, r.end, static_cast<i64>(slot)};

    char* record = block.data + used;
    used += layout.rec_len();
    set_field(record, parent_at, r.parent == no_node ? no_node : pos_of(r.parent));
    set_field(record, left_at, top_of(left));
    set_field(record, right_at, top_of(right));
    if (layout.sized) set_field(record, subtree_size_at, r.size());
    const i8 balance = height(left.size()) - height(right.size());
    set_field(record, layout.balance_at(), balance);

    open(right);
    return record + layout.entry_at();
}

bool balanced_writer::flush() {
    sound = sound && file.write(root_word + pos_of(written), block.data, used);
    if (!sound) util::refuse("error with i = %lu\n", written);
    written += used / layout.rec_len();
    used = 0;
    return sound;
}

// The root word comes last: until then the file is an empty tree.
bool balanced_writer::finish() {
    if (!sound || depth || (used && !flush())) return false;
    const i64 root = top_of({0, n, no_node});
    done = file.write(0, &root, sizeof root) || report_errno(data_path);
    file.close();
    return done;
}

static bool sync_file(const adt::string::xstring& path) {
    rec_file file;
    return (file.open(path, rec_file::mode::existing) && file.sync()) || report_errno(path);
}

static bool rename_file(const adt::string::xstring& from, const adt::string::xstring& to) {
    return std::rename(from.data, to.data) == 0 || report_errno(to);
}

bool swap_in(node_store& store) {
    const adt::string::xstring data_path = store.data_path() + ".new";
    const adt::string::xstring free_path = store.free_path() + ".new";
    const bool swapped = sync_file(free_path) && sync_file(data_path) && store.close() &&
                         rename_file(free_path, store.free_path()) &&
                         rename_file(data_path, store.data_path());
    return store.reopen() && swapped;
}

}  // namespace vor::disk_adt
