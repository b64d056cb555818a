// The result set: what a select produces, the server sends and the clients print.
//
// dataset   rows {row id, one value for each column} and the column names
// col       one column of it {row ids, values}: every expression is evaluated as a whole column
//
// Sorting, grouping and distinct values use order<val> (db/val.h): NULL first, NaN after all other
// numbers, each equal to itself. An ascending sort reverses rows with equal keys, a descending one
// keeps their order.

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

    // The values of one row. The set owns them: moving a row doesn't move its values.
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

        // Whether all values are pairwise equal. NULL and NaN equal nothing, not even themselves.
        bool val_all_eq(const row& other) const;

        // --- for embedding programs (db/tools/dataset_tools.cpp); the operators compare ids ---
        bool operator==(const row& b) const;
        bool operator<(const row& b) const;
        bool operator>(const row& b) const;
        // Compares this row with b by these columns: -1, 0 or 1.
        i32 lex_compare(const row& b, const adt::vector<u64>& columns) const;
        // Appends the values of b. The row's values move to memory, which must outlive the row.
        void expand(const row& b, adt::vector<val>& memory);
    };

    struct col {
        adt::vector<u64> ids;
        adt::vector<val> values;

        u64 rows() const { return values.size; }
        void resize(u64 n);  // new rows are NULL
        void add(u64 id, val value);

        // Value and id of row i. Rows past the end repeat the last; an empty column is NULL.
        const val& val_at(u64 i) const { return i < values.size ? values[i] : last_value(); }
        const val& last_value() const;
        u64 id_at(u64 i) const;

        // The type of the first value that isn't NULL. Operators and functions accept or refuse a
        // column by it; a column of NULLs is accepted everywhere but as a count.
        val_info kind() const;

        // Before a comparison, texts are converted to the dates or times they are compared with,
        // and a date compared with datetimes to its midnight. read_as stops with false at a text
        // that can't be converted: it is then the column's first text.
        static bool is_read_as(val_info mine, val_info other);
        bool read_as(val_info other);

        // a = op a; a = a op b, with as many rows as the longer operand. The kinds of the columns
        // must suit the operator, otherwise a line is printed; with each, the kinds in every row
        // must, and nothing is printed. False leaves a unchanged. col_op::agn converts b to the
        // type of a.
        static bool eval(col_op op, col& a, bool each = false);
        static bool eval(col_op op, col& a, const col& b, bool each = false);

        // True when no further operand can change the result of a chain of && (all rows are false)
        // or || (all rows are true).
        bool decided(col_op op) const;

        // Built-in functions. out is empty on entry. False fails the statement; some functions
        // print a reason.
        VOR_FN_LIST(VOR_FN_MEMBER)

        // --- for embedding programs (db/tools/dataset_tools.cpp) ---
        void sort_by_val();
        void unique_val();  // keeps the first row of each value
        // All lower and upper case variants of the text, of at most 255 bytes and 24 letters.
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
    // Keeps the memory of a small result for the next one.
    void clear();

    // Sets the number of rows and of cells in each. All cells become NULL and lie row by row in one
    // block; names stay.
    void resize(u64 rows, u64 cols);

    row& row_at(u64 i) { return lines[i]; }
    const row& row_at(u64 i) const { return lines[i]; }
    // Rows past the end read as the last one.
    val& at(u64 row, u64 col) { return lines[row < rows() ? row : rows() - 1].values[col]; }
    const val& at(u64 row, u64 col) const { return const_cast<dataset*>(this)->at(row, col); }

    // The first column with that name, or npos. Everything below takes columns by index.
    u64 index_of(const xstring_view& name) const;

    // The type of the column's first value that isn't NULL.
    val_info kind(u64 col) const;

    // One type for all values of a column. If theirs differ: an integer type that holds them all
    // (signed when one is negative), double for other numbers, the longest string type, otherwise
    // string256. NULL when there is no value.
    val_info common_type(u64 col) const;

    // --- wire form (db/dataset_wire.cpp), appended to out ---
    void as_string(xstring& out) const;
    // Replaces everything. On damaged or truncated input: false, with the rows that were complete.
    bool from_string(const xstring_view& in);

    // --- order and position (db/dataset_rows.cpp); positions count from 1, `to` is included ---
    // With a count, only the first rows stay; this takes little more than one pass over all rows.
    // False, without a change, when a key is not a column.
    bool order_by(const adt::vector<u64>& keys, bool descending = false, u64 count = ~u64{0},
                  adt::vector<u64>* ends = nullptr);
    void shuffle();
    void first_k(u64 k);
    void range(u64 from, u64 to);
    void keep(const adt::vector<u64>& rows);  // positions from 0, ascending

    // --- groups, columns, two sets (db/dataset_rows.cpp) ---
    // Orders the rows by the keys and appends to ends, for each run of equal keys, the index after
    // its last row.
    void group_by(const adt::vector<u64>& keys, adt::vector<u64>& ends);
    // Keeps the listed columns, or with except all others, in their present order.
    void project(const adt::vector<u64>& columns, bool except);
    // Appends the other set's rows. False, without a change, when column counts or types differ.
    bool join_v(dataset other);
    // Appends to each row the first row of other with an equal key, and drops rows without one.
    // False, without a change, when a text key can't be converted to the other key's date or time.
    bool join_h(u64 key, u64 other_key, const dataset& other);
    bool join_h(u64 key, const partner_search& among, const dataset& other);

    // --- new values for one column (db/col_ops.cpp) ---
    // column op= operand, row by row; with col_op::agn the column gets the operand's type. False as
    // in col::eval.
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
    // Columns by name. False, without a change, when one doesn't exist.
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
    // Set operations on rows, which must ascend by id: union, intersection (keeps the rows of b),
    // difference and symmetric difference. No change when the numbers of columns differ.
    dataset& set_or(const dataset& b);
    dataset& set_and(const dataset& b);
    dataset& set_com(const dataset& b);
    dataset& set_syd(const dataset& b);
    bool operator==(const dataset& b) const;  // the same ids in the same order
    // Copies rows and columns. Positions count from 0; both ends are included and must exist.
    void sub(u64 row_0, u64 row_1, u64 col_0, u64 col_1, dataset& out) const;

private:
    adt::vector<adt::vector<val>> blocks;  // hold the values; join_v adds those of the other set
};

#undef VOR_FN_MEMBER

}  // namespace vor::db::disk
