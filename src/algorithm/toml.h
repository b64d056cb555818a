// Reader of configuration files in TOML: tables, inline tables, arrays, strings, integers, floats
// and booleans. Dotted keys, arrays of tables ([[x]]), dates and multi-line strings are syntax
// errors.
//
//   toml reader;
//   const toml::table* root = reader.parse(document);
//   if (!root) return false;  // parse has printed the position of the error
//   log_lvl = root->sub("log").get("log_level", log_lvl);
//   for (const toml::val* user : root->sub("users").list("users_list"))
//       add_user(user->sub().get("name", xstring()), user->sub().get("password", xstring()));

#pragma once

#include <deque>
#include <string_view>
#include <type_traits>
#include <unordered_map>

#include "adt/vector.h"
#include "adt/xstring.h"

namespace vor::algorithm {

// Owns everything it returns: a document lives until its reader parses another or is destroyed.
class toml {
public:
    using xstring = adt::string::xstring;
    using xstring_view = adt::string::xstring_view;

    struct val;
    class table;

    class array {
    public:
        const adt::vector<const val*>& values() const { return items; }
        const val* const* begin() const { return items.begin(); }
        const val* const* end() const { return items.end(); }

    private:
        friend class toml;
        adt::vector<const val*> items;
    };

    struct val {
        enum kind_t : u8 { boolean = 1, integer = 2, real = 3, string = 8, list = 9, entries = 10 };

        union {
            bool as_boolean;
            i64 as_integer;
            double as_real;
            const xstring* as_string;
            const array* as_list;
            const table* as_entries;
        };
        kind_t kind;

        const val* operator[](const xstring_view& key) const { return sub()[key]; }
        const table& sub() const;  // the value as a table; an empty one if it isn't one
    };

    class table {
    public:
        bool has_key(const xstring_view& key) const { return (*this)[key] != nullptr; }
        const val* operator[](const xstring_view& key) const;  // null when absent

        // The value of the key: a bool, an integer truncated to the width of T, a float (integers
        // are accepted) or an xstring. The default if the key is absent or, after a message, of
        // another kind.
        template <typename T>
        T get(const xstring_view& key, const T& otherwise) const;

        // The table or array of the key; where get returns the default, an empty one.
        const table& sub(const xstring_view& key) const;
        const array& list(const xstring_view& key) const;

    private:
        friend class toml;
        const val* of_kind(const xstring_view& key, val::kind_t kind) const;

        std::unordered_map<std::string_view, const val*> vals;
        const xstring* document = nullptr;  // its name
    };

    // The root table. Null, after a message with the position, if the text isn't TOML, repeats a
    // key or heading, or has an invalid value. name: for later messages.
    const table* parse(const xstring& document, const xstring& name = "the document");

private:
    struct builder;

    xstring document_name;
    // Deques: the tables and arrays point into them.
    std::deque<xstring> texts;
    std::deque<val> vals;
    std::deque<array> arrays;
    std::deque<table> tables;
};

template <typename T>
T toml::table::get(const xstring_view& key, const T& otherwise) const {
    if constexpr (std::is_same_v<T, bool>) {
        const val* v = of_kind(key, val::boolean);
        return v ? v->as_boolean : otherwise;
    } else if constexpr (std::is_integral_v<T>) {
        const val* v = of_kind(key, val::integer);
        return v ? T(v->as_integer) : otherwise;
    } else if constexpr (std::is_floating_point_v<T>) {
        const val* v = of_kind(key, val::real);
        if (!v) return otherwise;
        return v->kind == val::integer ? T(v->as_integer) : T(v->as_real);
    } else {
        static_assert(std::is_same_v<T, xstring>);
        const val* v = of_kind(key, val::string);
        return v ? *v->as_string : otherwise;
    }
}

}  // namespace vor::algorithm
