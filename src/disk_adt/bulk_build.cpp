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

// What a search reads at once: about as much as the records of a frame.
util::threshold read_size{"bytes of a group of levels", 4080, 1};

// Levels of a balanced tree of n nodes.
i8 height(u64 n) {
    return static_cast<i8>(std::bit_width(n));
}

}  // namespace

balanced_writer::balanced_writer(const adt::string::xstring& data_path,
                                 const adt::string::xstring& free_path, u64 n, node_layout layout)
    : data_path(data_path),
      free_path(free_path),
      layout(layout),
      groups(n, layout.sized ? n : read_size / layout.rec_len()),
      streams(groups.count()) {
    const u64 no_free_slots = 0;
    const i64 no_root = no_node;
    rec_file free_slots;
    sound =
        (free_slots.open(free_path, rec_file::mode::empty) &&
         free_slots.write(0, &no_free_slots, sizeof no_free_slots) &&
         file.open(data_path, rec_file::mode::empty) && file.write(0, &no_root, sizeof no_root)) ||
        report_errno(data_path);

    for (stream& s : streams) {
        const u64 most = &s == &streams.back() ? block_size : read_size;
        const u64 records = std::min(n, std::max<u64>(most / layout.rec_len(), 1));
        s.block.reserve_exact(records * layout.rec_len());
        s.block.resize(s.block.capacity);
    }
    open_lowest();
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

void balanced_writer::open_lowest() {
    const auto next = groups.at(groups.upper_levels(), lowest++);
    open({next.slot, next.slot + next.size, next.parent});
}

char* balanced_writer::next_record() {
    if (!sound || have_all_come()) return nullptr;
    if (!depth) return next_upper();

    const range& r = open_ranges[--depth];
    const u64 slot = r.middle();
    const range left = {r.first, slot, 0};
    const range right = {slot + 1, r.end, static_cast<i64>(slot)};
    char* record = append(streams.back(), slot);
    if (!record) return nullptr;
    if (layout.sized) set_field(record, subtree_size_at, r.size());
    char* entry = link(record, r.parent, left.top(), right.top());
    open(right);  // in the place of r
    return entry;
}

// The node between the lowest subtrees that have come and the next one.
char* balanced_writer::next_upper() {
    const u32 above = static_cast<u32>(std::countr_zero(lowest)) + 1;
    const auto top = groups.at(groups.upper_levels() - above, lowest >> above);
    const auto left = groups.left(top);
    const auto right = groups.right(top);
    char* record = append(streams[top.group], top.top());
    if (!record) return nullptr;
    open_lowest();
    return link(record, top.parent, {left.top(), left.size}, {right.top(), right.size});
}

inline char* balanced_writer::append(stream& to, u64 slot) {
    if (slot != to.next || to.used == to.block.size) {
        if (!flush(to)) return nullptr;
        to.next = slot;
    }
    char* record = to.block.data + to.used;
    to.used += layout.rec_len();
    ++to.next;
    return record;
}

// Returns the entry's place.
inline char* balanced_writer::link(char* record, i64 parent, top_node left, top_node right) const {
    set_field(record, parent_at, parent == no_node ? no_node : pos_of(static_cast<u64>(parent)));
    set_field(record, left_at, pos_of(left));
    set_field(record, right_at, pos_of(right));
    const i8 balance = height(left.size) - height(right.size);
    set_field(record, layout.balance_at(), balance);
    return record + layout.entry_at();
}

bool balanced_writer::flush(stream& from) {
    if (!from.used) return sound;
    const u64 at = root_word + from.next * layout.rec_len() - from.used;
    if (sound && !file.write(at, from.block.data, from.used)) {
        sound = report_errno(data_path);
        util::refuse("error with i = %lu\n", written);
    }
    written += from.used / layout.rec_len();
    from.used = 0;
    return sound;
}

// The root word comes last: until then the file is an empty tree.
bool balanced_writer::finish() {
    if (!sound || !have_all_come()) return false;
    for (stream& s : streams)
        if (!flush(s)) return false;
    const auto whole = groups.at(0, 0);
    const i64 root = pos_of({whole.top(), whole.size});
    done = file.write(0, &root, sizeof root) || report_errno(data_path);
    file.close();
    return done;
}

static bool rename_file(const adt::string::xstring& from, const adt::string::xstring& to) {
    return std::rename(from.data, to.data) == 0 || report_errno(to);
}

bool swap_in(node_store& store) {
    const bool swapped = store.close() &&
                         rename_file(store.free_path() + ".new", store.free_path()) &&
                         rename_file(store.data_path() + ".new", store.data_path());
    return store.reopen() && swapped;
}

}  // namespace vor::disk_adt
