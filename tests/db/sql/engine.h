// A database in a directory of its own, and an engine on it that answers in one line of text:
//
//   a|b: 1|x; 2|y      a result set: columns, then rows; a blank cell is NULL or an empty text
//   a|b: no rows
//   ok  refused        success without a result set; failure
//   ... "text"         every line that was printed follows in quotes

#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "db/disk/tables.h"
#include "db/sql/sql.h"
#include "printed.h"
#include "temp_dir.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::id_list;
using disk::str;
using disk::tab;
using disk::text;

inline std::string show_result(const dataset& set) {
    if (set.cols() == 0) return "ok";
    std::string out;
    for (const xstring& name : set.names) out += (out.empty() ? "" : "|") + str(name);
    out += ':';
    if (set.empty()) return out + " no rows";
    for (u64 r = 0; r < set.rows(); ++r) {
        out += r ? "; " : " ";
        for (u64 c = 0; c < set.cols(); ++c)
            out += (c ? "|" : "") + str(disk::val::as_str(set.at(r, c)));
    }
    return out;
}

inline std::string replace(std::string s, const std::string& from, const std::string& to) {
    for (size_t at = 0; (at = s.find(from, at)) != std::string::npos; at += to.size())
        s.replace(at, from.size(), to);
    return s;
}

// Sets the thresholds (util/threshold.h) whose names contain one of these words to sizes that small
// tables reach, or back.
inline void set_sizes(std::initializer_list<const char*> words, bool extreme) {
    for (util::threshold* size = util::threshold::first(); size; size = size->next())
        for (const char* word : words)
            if (std::string(size->name).find(word) != std::string::npos)
                size->set(extreme ? size->extreme : size->usual);
}

class engine {
public:
    explicit engine(bool is_open = true) {
        std::filesystem::current_path(dir.path);
        if (is_open) open();
    }
    ~engine() {
        close();
        std::filesystem::current_path(before);
    }

    void open() {
        database = std::make_unique<disk::db>("qdb");
        runner = std::make_unique<sql>(*database);
    }
    void close() {
        runner.reset();
        database.reset();
    }
    void reopen() {
        close();
        open();
    }

    // around(execute) can make something happen during the statement, and only then.
    using work = std::function<void()>;
    std::string run(const std::string& statement, void (*around)(const work& execute) = nullptr) {
        const xstring sql_text = text(statement);
        dataset set;
        bool done = false;
        const work execute = [&] { done = runner->execute(sql_text, set); };
        const std::string printed = printed_by([&] { around ? around(execute) : execute(); });
        std::string out = done ? show_result(set) : "refused";
        EXPECT_TRUE(done || !printed.empty()) << "no reason: " << statement;
        for (size_t from = 0; from < printed.size();) {
            const size_t to = std::min(printed.find('\n', from), printed.size());
            out += " \"" + printed.substr(from, to - from) + '"';
            from = to + 1;
        }
        return out;
    }

    // Makes a file from "file a.csv: text"; ⏎ stands for a line feed.
    static void make_file(const std::string& line) {
        const size_t colon = line.find(": ");
        std::ofstream(line.substr(5, colon - 5)) << replace(line.substr(colon + 2), "⏎", "\n");
    }

    // Every table with its rows, a line each.
    std::string tables() const {
        adt::vector<xstring> names;
        database->tables_name(names);
        std::string out;
        for (const xstring& name : names)
            out += str(name) + ' ' + show(*database->tab_of(name)) + '\n';
        return out;
    }

    // What is wrong with the tables (tables.h), or nothing.
    std::string faults() const {
        adt::vector<xstring> names;
        database->tables_name(names);
        std::string out;
        for (const xstring& name : names) out += disk::faults(*database->tab_of(name));
        return out;
    }

    std::unique_ptr<disk::db> database;
    std::unique_ptr<sql> runner;

private:
    const std::filesystem::path before = std::filesystem::current_path();
    temp_dir dir;
};

}  // namespace vor::db::sql
