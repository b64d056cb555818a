// The result set: what a select produces, the server sends and the clients print.
//
// dataset   rows {row id, one value for each column} and the column names
// col       one column of it {row ids, values}: every expression is evaluated as a whole column
//
// Sorting, grouping and distinct values use the one order of val (db/val.h): NULL first, NaN last,
// each equal to itself. Rows with equal keys come out in the reverse of the order they had, or in
// the same one when they are sorted downwards.

#pragma once

#include "adt/types.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/fn_list.h"
#include "db/val.h"

namespace vor::adt {
template <class T, bool counted>
class list;
}

namespace vor::db::disk {

using adt::string::xstring;
using adt::string::xstring_view;

class partner_search;

// Operators on whole columns. Table and messages: db/col_ops.cpp.
enum class col_op : u8 {
    // one operand: ! ~ -
    lgc_not,
    bit_not,
    minus,
    // two operands, also as assignments: + - * / % << >> & | ^
    plus,
    subtract,
    mul,
    div,
    mod,
    shift_l,
    shift_r,
    bit_and,
    bit_or,
    bit_xor,
    // two operands: > >= < <= == != && ||
    rlt_gt,
    rlt_ge,
    rlt_lt,
    rlt_le,
    rlt_eqt,
    rlt_neq,
    lgc_and,
    lgc_or,
    // assignment only: =
    agn,
};

#define VOR_FN_MEMBER(name) static bool eval_fn_##name(col& out, const adt::vector<col>& args);

struct dataset {
    static constexpr u64 npos = ~u64{0};    // no such column
    static constexpr u64 no_row = ~u64{0};  // id of a computed row, which no table holds

    // The values of one row. They lie in the set: moving a row moves none of them.
    struct cells {
        val* data = nullptr;
        u64 size = 0;

        val& operator[](u64 i) { return data[i]; }
        const val& operator[](u64 i) const { return data[i]; }
        val* begin() { return data; }
        val* end() { return data + size; }
        const val* begin() const { return data; }
        const val* end() const { return data + size; }
    };

    struct row {
        u64 id = no_row;
        cells values;

        // All values equal in pairs. NULL and NaN equal nothing, not even themselves.
        bool val_all_eq(const row& other) const;

        // --- for embedding programs (db/tools/dataset_tools.cpp); the operators compare ids ---
        bool operator==(const row& b) const;
        bool operator<(const row& b) const;
        bool operator>(const row& b) const;
        // -1, 0 or 1: where this row stands to b in the order by these columns.
        i32 lex_compare(const row& b, const adt::vector<u64>& columns) const;
        // Appends the values of b. The row's values move to memory, which must outlive it.
        void expand(const row& b, adt::vector<val>& memory);
    };

    struct col {
        adt::vector<u64> ids;
        adt::vector<val> values;

        u64 rows() const { return values.size; }
        void resize(u64 n);  // new rows are NULL
        void add(u64 id, val value);

        // Value and id of row i. A column is as long as its reader wants: rows past the end repeat
        // the last one. An empty column reads as NULL.
        const val& val_at(u64 i) const { return i < values.size ? values[i] : last_value(); }
        const val& last_value() const;
        u64 id_at(u64 i) const;

        // The type of the first value that isn't NULL. Operators and functions judge a column by
        // it; NULL, of which a column may be full, passes everywhere.
        val_info kind() const;

        // Before a comparison with values of another kind, texts beside dates or times are read as
        // such, and a date beside datetimes is its midnight. read_as is false at a text that can't
        // be read: it is the first one left.
        static bool is_read_as(val_info mine, val_info other);
        bool read_as(val_info other);

        // a = op a; a = a op b, where the longer operand gives the number of rows. The kinds of the
        // columns decide: a refused one prints a line. With each those of every row decide, in
        // silence. False leaves a as it was. col_op::agn converts b to the type of a.
        static bool eval(col_op op, col& a, bool each = false);
        static bool eval(col_op op, col& a, const col& b, bool each = false);

        // True when no further operand can change the result of a chain of && (all rows are false)
        // or || (all rows are true).
        bool decided(col_op op) const;

        // Built-in functions. out is empty on entry; false, sometimes with a line printed, fails
        // the statement.
        VOR_FN_LIST(VOR_FN_MEMBER)

        // --- for embedding programs (db/tools/dataset_tools.cpp) ---
        void sort_by_val();
        void unique_val();  // keeps the first row of each value
        // The text in all mixtures of lower and upper case; at most 255 bytes and 24 letters.
        static void all_cases_str(const xstring_view& text, adt::list<xstring, true>& out);
    };

    adt::vector<row> lines;
    adt::vector<xstring> names;

    dataset() = default;
    dataset(const dataset& b);
    dataset(dataset&&) noexcept = default;
    dataset& operator=(dataset b) noexcept;

    bool empty() const { return lines.size == 0; }
    u64 rows() const { return lines.size; }
    u64 cols() const { return names.size; }
    // The memory of a small result serves the next one.
    void clear();

    // Sets the number of rows and of cells in each. All of them are NULL then, and they lie row by
    // row in one block; names stay.
    void resize(u64 rows, u64 cols);

    row& row_at(u64 i) { return lines[i]; }
    const row& row_at(u64 i) const { return lines[i]; }
    // Rows past the end read the last one.
    val& at(u64 row, u64 col) { return lines[row < rows() ? row : rows() - 1].values[col]; }
    const val& at(u64 row, u64 col) const { return const_cast<dataset*>(this)->at(row, col); }

    // The first column of that name, else npos. Everything below takes columns by index.
    u64 index_of(const xstring_view& name) const;

    // The type of the column's first value that isn't NULL.
    val_info kind(u64 col) const;

    // One type that takes all values of a column: the widest integer (signed when one is negative),
    // double for integers beside floats, the longest text, string256 for other mixtures; NULL when
    // there is no value.
    val_info common_type(u64 col) const;

    // --- wire form (db/dataset_wire.cpp), appended to out ---
    void as_string(xstring& out) const;
    // Replaces everything. On damaged or cut input: false, with the rows that were complete.
    bool from_string(const xstring_view& in);

    // --- order and position (db/dataset_rows.cpp); positions count from 1 ---
    // With a count only the first rows stay, which takes little more than a look at each. False,
    // without a change, when a key is no column.
    bool order_by(const adt::vector<u64>& keys, bool descending = false, u64 count = ~u64{0},
                  adt::vector<u64>* ends = nullptr);
    void shuffle();
    void first_k(u64 k);
    void range(u64 from, u64 to);
    void keep(const adt::vector<u64>& rows);  // those at these places from 0 on, which ascend

    // --- groups, columns, two sets (db/dataset_rows.cpp) ---
    // Orders the rows by the keys and adds, for each run of equal keys, the index behind its last
    // row.
    void group_by(const adt::vector<u64>& keys, adt::vector<u64>& ends);
    // Keeps the listed columns, or with except all others, in their present order.
    void project(const adt::vector<u64>& columns, bool except);
    // Appends the other set's rows. False, without a change, when the kinds of a column differ.
    bool join_v(dataset other);
    // Extends each row by the first row of other whose key is equal, and drops it without one.
    // False, without a change, when a text key beside dates or times can't be read as one.
    bool join_h(u64 key, u64 other_key, const dataset& other);
    bool join_h(u64 key, const partner_search& among, const dataset& other);

    // --- new values for one column (db/col_ops.cpp) ---
    // column op= operand, row by row; col_op::agn takes over the operand's type. False as in
    // col::eval.
    bool recompute(col_op op, u64 column, const col& operand);

    // --- files (db/row_file.h) ---
    // An existing file is refused unless overwrite or append is set; append wins.
    bool export_csv(const xstring& path, const xstring& separator, bool overwrite,
                    bool append) const;
    // As CSV, but texts as hexadecimal digits.
    bool export_csvs(const xstring& path, const xstring& separator, bool overwrite,
                     bool append) const;
    // head, then an insert statement for each row.
    bool export_sql(const xstring& path, const xstring& table, const xstring& head, bool overwrite,
                    bool append) const;

    // --- for embedding programs (db/tools/dataset_tools.cpp) ---
    void reverse();
    void last_k(u64 k);
    void nth(u64 n);
    // Columns by their names. False, without a change, when one isn't there.
    bool exists(const xstring_view& name) const;
    bool rename(const xstring_view& from, const xstring& to);
    bool col_at(const xstring_view& name, col& out) const;
    bool col_at(u64 column, col& out) const;
    bool order_by(const adt::vector<xstring>& keys);
    // Orders the rows by the keys and keeps one for each key.
    bool unqiue_by(const adt::vector<xstring>& keys);
    bool unqiue_by(const adt::vector<u64>& keys);
    bool unqiue_by(u64 key);
    bool project(const adt::vector<xstring>& names, bool except);
    bool group_by(const adt::vector<xstring>& keys, adt::vector<dataset>& groups);
    bool join_h(const xstring_view& key, const xstring_view& other_key, const dataset& other);
    // Rows as a set of ids, which ascend: union, intersection (with the rows of b), difference and
    // symmetric difference. No change when the numbers of columns differ.
    dataset& set_or(const dataset& b);
    dataset& set_and(const dataset& b);
    dataset& set_com(const dataset& b);
    dataset& set_syd(const dataset& b);
    bool operator==(const dataset& b) const;  // the same ids in the same order
    // Copies rows and columns; positions count from 0, both ends belong to it and must exist.
    void sub(u64 row_0, u64 row_1, u64 col_0, u64 col_1, dataset& out) const;

private:
    adt::vector<adt::vector<val>> blocks;  // where the values lie: one, and one for each join_v
};

#undef VOR_FN_MEMBER

}  // namespace vor::db::disk
