#include "db/fn.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "db/fn_list.h"

namespace vor::db {

namespace {

struct entry {
    std::string_view name;
    fn_evaluator eval;

    constexpr bool operator<(const entry& b) const { return name < b.name; }
};

#define VOR_FN(name) entry{#name, disk::dataset::col::eval_fn_##name},
#define VOR_ENGINE_FN(name) entry{#name, nullptr},

constexpr auto functions = [] {
    std::array all{VOR_FN_LIST(VOR_FN) VOR_ENGINE_FN_LIST(VOR_ENGINE_FN)};
    std::sort(all.begin(), all.end());
    return all;
}();

#undef VOR_FN
#undef VOR_ENGINE_FN

// Where the names with a given first letter begin; they end where the next letter's begin.
constexpr auto first_of_letter = [] {
    std::array<u8, 'z' - 'a' + 2> first{};
    for (u64 letter = 0; letter < first.size(); ++letter)
        while (first[letter] < functions.size() &&
               functions[first[letter]].name[0] < char('a' + letter))
            ++first[letter];
    return first;
}();

// The entry with the longest name that the text begins with.
const entry* longest_at(const std::string_view& text) {
    if (text.empty() || text[0] < 'a' || text[0] > 'z') return nullptr;
    const u64 letter = text[0] - 'a';
    // Backwards, so that a name comes before its own prefixes.
    for (u64 i = first_of_letter[letter + 1]; i > first_of_letter[letter]; --i)
        if (text.starts_with(functions[i - 1].name)) return &functions[i - 1];
    return nullptr;
}

}  // namespace

const char* match_fn_name(const char* at, const char* end) {
    const entry* found = longest_at({at, u64(end - at)});
    return found ? at + found->name.size() : nullptr;
}

fn_evaluator find_fn(const adt::string::xstring_view& name) {
    const entry* found = longest_at({name.data, name.length});
    return found && found->name.size() == name.length ? found->eval : nullptr;
}

}  // namespace vor::db
