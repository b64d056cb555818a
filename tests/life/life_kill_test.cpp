// The long life of a database: random statements of all kinds, and everything that can happen to a
// process meanwhile. Whatever happens, acknowledged changes are there and refused ones aren't.
//
// A seed decides everything, so it is enough to reproduce a failure. Each run tries some seeds;
// others can be tried by hand, in the folder tests:
//
//   export LIFE_SEED=4711                               this one, printing every statement
//   export LIFE_SEED=1 LIFE_LIVES=9999                  this many, from seed 1 on
//   export LIFE_USUAL="journal;rows of a large change"  with the usual values of these thresholds
//   ../build/test/tests/life_kill_tests

#include <sys/mman.h>

#include "disk_adt/frame_pool.h"
#include "files.h"
#include "kill_at.h"
#include "power_cut.h"
#include "statements.h"
#include "util/settings.h"
#include "util/threshold.h"

namespace life {
namespace {

// What a process has found. Its parent generates the same statements and needs this to follow it.
struct diary {
    u64 length;
    u16 found[1 << 12];
};

diary& notes() {
    static void* const shared =
        mmap(nullptr, sizeof(diary), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return *static_cast<diary*>(shared);
}

// ---- What can happen to a statement, at its n-th call that may fail

using vor::db::sql::engine;
using work = engine::work;

u64 moment;
bool has_happened;

template <class cause>
void under(const work& execute) {
    const cause failure(moment);
    execute();
    has_happened = failure.was_reached();
}

template <call kind>
struct one_fails : call_fails_at {
    explicit one_fails(u64 n) : call_fails_at(kind, n) {}
};

const struct trouble {
    const char* name;
    void (*under)(const work& execute);
    u64 calls;                   // that a statement makes, at most
    bool needs_opening = false;  // which repairs some of what it leaves
} troubles[] = {
    {"the disk is full", under<disk_full_at>, 200, true},
    {"there is no room", under<no_room_at>, 100},
    {"there is no memory", under<no_memory_at>, 20000, true},
    {"no memory once", under<one_fails<call::request_memory>>, 20000, true},
    {"a read fails", under<one_fails<call::read>>, 200, true},
    {"a write fails", under<one_fails<call::write>>, 200, true},
    {"a sync fails", under<one_fails<call::sync>>, 60, true},
    {"nothing lasts any more", under<nothing_lasts_at>, 60, true},
    {"a file can't be opened", under<one_fails<call::open>>, 60},
    {"a file can't be measured", under<one_fails<call::measure>>, 60, true},
    {"a file can't be renamed", under<one_fails<call::rename>>, 20},
    {"a file can't be removed", under<one_fails<call::remove>>, 20, true},
};

// ---- One database

// After an opening, row ids continue from the largest one left.
world opened(world w) {
    for (auto& [name, t] : w) {
        const u64 last_id = t->rows.empty() ? 0 : t->rows.rbegin()->first;
        if (t->last_id != last_id) t = shared({t->columns, t->rows, last_id});
    }
    return w;
}

// Direct-mapped columns can't be declared in SQL.
std::string make_with_slots(vor::db::disk::db& base, const statement& s) {
    using namespace vor::db::disk;
    auto made = base.make_tab(text(s.made));
    for (const auto& [column, c] : s.states.back().at(s.made)->columns) {
        const fd_opt opt{
            .allow_repeat = c.repeats, .range_full = c.slots != 0, .max = u64(c.slots)};
        if (!made || !made->add_column(text(column), c.info(), opt)) return "refused";
    }
    return base.insert_tab(std::move(made)) ? "ok" : "refused";
}

// The rows of an answer, without what was printed.
std::vector<std::string> lines_of(const std::string& all) {
    const std::string answer = all.substr(0, all.find(" \""));
    std::vector<std::string> out;
    size_t from = answer.find(": ") + 2, to;
    while ((to = answer.find("; ", from)) != std::string::npos) {
        out.push_back(answer.substr(from, to - from));
        from = to + 2;
    }
    out.push_back(answer.substr(from));
    return out;
}

u64 asked(const char* variable, u64 otherwise) {
    const char* const number = getenv(variable);
    return number ? strtoull(number, nullptr, 10) : otherwise;
}

// Prints only when a single seed is run.
void tell(const std::string& what) {
    static const bool listens = asked("LIFE_SEED", 0) && !asked("LIFE_LIVES", 0);
    if (listens) std::cerr << what << std::endl;
}

// For sizes that decide which path a statement takes: the usual, the extreme or one in between.
u64 some_size(std::mt19937_64& dice, u64 usual, u64 extreme) {
    const u64 way = dice() % 8, least = std::min(usual, extreme), most = std::max(usual, extreme);
    const u64 doubled = dice() % u64(std::bit_width(most / (least + 1) | 1));
    return way < 2 ? usual : way < 5 ? extreme : std::min(std::max<u64>(least, 1) << doubled, most);
}

// By name, so that a seed means the same when thresholds are added.
void choose_sizes(u64 seed) {
    for (auto* t = vor::util::threshold::first(); t; t = t->next()) {
        std::mt19937_64 dice(std::hash<std::string>()(t->name) + seed);
        const char* const usual = getenv("LIFE_USUAL");
        t->set(usual && strstr(usual, t->name) ? t->usual : some_size(dice, t->usual, t->extreme));
        tell(std::string(t->name) + ": " + std::to_string(*t));
    }
    std::mt19937_64 dice(seed);
    vor::disk_adt::frame_pool::set_limit(some_size(dice, 10000, 24));
    vor::util::write_cache_count = u32(some_size(dice, 8192, 0));
    vor::util::external_sort_count = u32(some_size(dice, 65536, 3));
    vor::util::csv_once_size = u32(some_size(dice, 1 << 20, 5));
    vor::util::max_cache_level = u16(some_size(dice, 20, 0));
    vor::util::auto_cache_ratio = float(some_size(dice, 1, 10)) / 10;
}

class life {
public:
    explicit life(u64 seed) : dice(seed) { choose_sizes(seed); }

    // Runs a process until a kill, a power cut or its own end.
    void next_process() {
        // Every sixth ends while the database is opened, or soon after.
        const u64 n = one_in(6) ? some(100) : 150 + some(8000), seed = dice();
        const bool loses_power = one_in(3);
        notes().length = 0;
        tell((loses_power ? "power cut at change " : "kill at change ") + std::to_string(n));
        const auto work = [&]() noexcept { live(true); };
        if (loses_power)
            at_every_power_cut(
                std::filesystem::current_path(), "qdb/meta.undo.log", work, [](u64) {},
                {.first = n, .most = 1}, seed);
        else
            kill_at(n, work);
        least = loses_power ? synced_steps() : notes().length;
        if (!testing::Test::HasFailure()) live(false);
    }

private:
    bool one_in(u64 n) { return dice() % n == 0; }
    // Of all orders of magnitude.
    u64 some(u64 most) {
        const u64 end = most >> dice() % u64(std::bit_width(most));
        return end - dice() % (end / 2 + 1);
    }

    // What the process does or, when its parent follows it, has done.
    void live(bool really);
    u64 run(const statement& s, const trouble* t);
    u64 find_state(const std::vector<world>& those);

    std::mt19937_64 dice;
    engine e{false};                // the parent never opens it
    std::vector<world> states{{}};  // of which the next process finds one
    u64 least = 0;                  // number of notes whose statements can't be lost
};

void life::live(bool really) {
    u64 read = 0;
    const auto found = [&](u64& at, const auto& look) {
        if (really) {
            notes().found[notes().length] = u16(look());
            finished_steps() = ++notes().length;
        }
        if (read == notes().length) return false;
        at = notes().found[read++];
        return true;
    };
    const auto open = [&] { printed_by([&] { e.open(); }); };  // messages about repairs
    u64 at;
    if (really) open();
    if (!found(at, [&] { return find_state(states); })) return;  // the repair was interrupted
    world now = opened(states[at]);
    std::vector<std::vector<world>> passed{{now}};  // for each note
    shelf files;
    for (u64 n = 4 + dice() % 24; n; --n) {
        const statement s = author(dice, now, files).next();
        const bool may_fail = one_in(3) && s.text.compare(0, 4, "exec") != 0;
        const trouble* const t = may_fail ? &troubles[dice() % std::size(troubles)] : nullptr;
        moment = t ? some(t->calls) : 0;
        const bool must_open = t && t->needs_opening;
        const bool looks = t ? !must_open : one_in(6), reopens = must_open || one_in(t ? 2 : 20);
        const std::string what = s.text + (t ? std::string(" // ") + t->name : "");
        if (really) tell(what);
        SCOPED_TRACE(what.substr(0, 300));
        if (!found(at, [&] { return run(s, t); })) {
            passed.push_back(s.states);
            break;
        }
        now = s.states[at];
        if (at + 1 == s.states.size())
            files = s.files;
        else if (t &&
                 (t->under == under<one_fails<call::sync>> || t->under == under<nothing_lasts_at>))
            files = {};  // a new one may be there although its name wasn't synced
        passed.emplace_back(s.states.begin(), s.states.begin() + i64(at) + 1);
        if (really && looks) find_state({now});
        if (!reopens) continue;
        now = opened(now);
        if (!really) continue;
        e.close();
        open();
        find_state({now});
        if (testing::Test::HasFailure()) return;
    }
    const bool closes = one_in(2);
    if (really && closes) {
        e.close();
        EXPECT_EQ(file_faults(now), "");
    }
    if (really) return;
    const u64 kept = std::max<u64>(least, 1) - 1;
    states = {passed[kept].back()};
    for (u64 i = kept + 1; i < passed.size(); ++i)
        states.insert(states.end(), passed[i].begin(), passed[i].end());
}

// Where two texts begin to differ.
std::string difference(const std::string& there, const std::string& wanted) {
    const auto [a, b] = std::mismatch(there.begin(), there.end(), wanted.begin(), wanted.end());
    const size_t from = size_t(std::max<i64>(a - there.begin() - 60, 0));
    return "\nthere:  " + there.substr(from, 160) + "\nwanted: " + wanted.substr(from, 160);
}

// Which of these states the database has.
u64 life::find_state(const std::vector<world>& those) {
    if (e.database->is_open()) e.database->go_on();  // as the next statement would
    const std::string there = e.database->is_open() ? shown(e) : "not open";
    EXPECT_EQ(e.faults(), "");
    for (u64 i = 0; i < those.size(); ++i)
        if (shown(those[i]) == there) return i;
    ADD_FAILURE() << "none of " << those.size() << " states; "
                  << difference(there, shown(those.front()))
                  << difference(there, shown(those.back()));
    return 0;
}

// Returns which state it has left.
u64 life::run(const statement& s, const trouble* t) {
    if (!s.file.empty()) std::ofstream(s.file) << s.content;
    has_happened = false;
    const std::string answer =
        s.made.size() ? make_with_slots(*e.database, s) : e.run(s.text, t ? t->under : nullptr);
    const bool refused = answer.compare(0, 7, "refused") == 0;
    if (s.answer != statement::either && !(has_happened && refused)) {
        EXPECT_EQ(refused, s.answer == statement::refused) << answer;
    }
    if (!e.database->is_open()) {  // a restore that the next opening completes
        e.close();
        printed_by([&] { e.open(); });
        return find_state(s.states);
    }
    if (refused && !s.stepwise) return 0;
    const u64 last = s.states.size() - 1;
    if (refused && has_happened) return find_state(s.states);
    if (refused || !s.rows) return last;
    std::vector<std::string> rows = lines_of(answer), wanted = *s.rows;
    if (wanted.empty()) wanted = {"no rows"};
    if (!s.ordered) {
        std::sort(rows.begin(), rows.end());
        std::sort(wanted.begin(), wanted.end());
    }
    EXPECT_EQ(rows, wanted);
    return last;
}

class seed : public testing::TestWithParam<u64> {};

TEST_P(seed, is_a_long_life) {
    life one(GetParam());
    for (int i = 0; i < 20 && !HasFailure(); ++i) one.next_process();
}

INSTANTIATE_TEST_SUITE_P(life, seed,
                         testing::Range(asked("LIFE_SEED", 1),
                                        asked("LIFE_SEED", 1) +
                                            asked("LIFE_LIVES", getenv("LIFE_SEED") ? 1 : 24)),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace life
