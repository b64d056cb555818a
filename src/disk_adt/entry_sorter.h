// Sorts any number of entries in bounded memory.
//
// Entries gather in runs of a fixed length. A full run is sorted and written to an unnamed file;
// next() merges all runs at once. What fits into one run never touches the disk.
//
//   for (...) if (!sorter.add(e)) return false;
//   for (u64 i = 0; i < sorter.count(); ++i) if (!sorter.next(e)) return false;   // or each()

#pragma once

#include <algorithm>

#include "adt/order.h"
#include "adt/vector.h"
#include "disk_adt/spool.h"
#include "util/process.h"
#include "util/threshold.h"

namespace vor::disk_adt {

inline util::threshold least_window{"bytes of a run read at once", 4096, 1};

template <class E>
class entry_sorter {
public:
    // run_length: entries in a run, 0 for the usual 65,536. built: see spool.h.
    entry_sorter(u64 run_length, const adt::string::xstring& built)
        : run_length(std::min(run_length ? run_length : 65536, most_in_memory())), file(built) {}

    [[nodiscard]] bool add(const E& e) {
        if (run.size == run_length && !put_aside()) return false;
        if (run.size == run.capacity) {
            run.reserve_exact(std::min(run_length, std::max<u64>(2 * run.capacity, 256)));
        }
        run.push_back(e);
        ++total;
        return true;
    }

    u64 count() const { return total; }

    // The next entry in order. After the first call, nothing can be added. False when the disk
    // fails or no entry is left.
    [[nodiscard]] bool next(E& e) {
        if (windows.size == 0 && !start_merge()) return false;
        window& w = windows[winner];
        if (w.at == w.end) return false;
        e = *w.at++;
        if (w.at == w.end && !refill(w)) return false;
        winner = play(winner);
        return true;
    }

    // Passes all entries to take(entry) -> bool, in order. Also false when two neighbours are
    // same(a, b).
    template <class equal, class taker>
    [[nodiscard]] bool each(equal same, taker take) {
        E last, e;
        for (u64 i = 0; i < total; ++i, last = e) {
            if (!next(e) || (i && same(last, e)) || !take(e)) return false;
        }
        return true;
    }

private:
    // The part of a run that is in memory, and where the rest of it lies in the file.
    struct window {
        E* at;
        E* end;
        E* buffer;
        u64 offset;
        u64 left;  // entries
    };

    // Merging takes five times as much memory, and several columns may be sorted at a time.
    static u64 most_in_memory() { return util::usable_memory() / 64 / sizeof(E) + 1; }

    void sort_run() {
        std::sort(run.begin(), run.end(),
                  [](const E& a, const E& b) { return adt::key_less(a, b); });
    }

    bool put_aside() {
        sort_run();
        if (!file.append(run.data, run.size * sizeof(E))) return false;
        run.size = 0;
        return true;
    }

    // The last run is merged straight from memory; the others share the memory of four runs.
    bool start_merge() {
        sort_run();
        const u64 runs = file.size() / sizeof(E) / run_length;
        if (runs) {
            window_length = std::max(4 * run_length / runs, least_window / sizeof(E) + 1);
            window_length = std::min(window_length, run_length);
            buffers.reserve_exact(runs * window_length);
        }

        adt::vector<window> opened;
        for (u64 i = 0; i < runs; ++i) {
            E* buffer = buffers.data + i * window_length;
            opened.push_back({buffer, buffer, buffer, i * run_length * sizeof(E), run_length});
            if (!refill(opened[i])) return false;
        }
        opened.push_back({run.begin(), run.end(), nullptr, 0, 0});
        windows.swap(opened);

        beaten.resize(windows.size, nobody);
        for (u64 i = 0; i < windows.size; ++i) winner = play(i);
        return true;
    }

    bool refill(window& w) {
        const u64 n = std::min(w.left, window_length);
        if (n == 0) return true;
        if (!file.read(w.offset, w.buffer, n * sizeof(E))) return false;
        w.at = w.buffer;
        w.end = w.buffer + n;
        w.offset += n * sizeof(E);
        w.left -= n;
        return true;
    }

    // A tournament of the windows finds the smallest entry. Each node of its tree stores the loser
    // there, so once the winner's entry is taken, one match per level finds the next.
    u64 play(u64 player) {
        for (u64 node = (windows.size + player) / 2; node; node /= 2) {
            if (wins(beaten[node], player)) std::swap(beaten[node], player);
        }
        return player;
    }

    // `nobody` wins every match, so the first round leaves each player where it meets the others.
    bool wins(u64 a, u64 b) const {
        if (a == nobody || b == nobody) return a == nobody;
        const window& x = windows[a];
        const window& y = windows[b];
        return x.at != x.end && (y.at == y.end || adt::key_less(*x.at, *y.at));
    }

    static constexpr u64 nobody = ~u64{0};

    const u64 run_length;
    u64 total = 0;
    adt::vector<E> run;
    spool file;

    adt::vector<window> windows;
    adt::vector<E> buffers;
    u64 window_length = 0;
    adt::vector<u64> beaten;
    u64 winner = 0;
};

}  // namespace vor::disk_adt
