// Random statements, with what they must answer and leave behind.

#pragma once

#include <algorithm>
#include <optional>
#include <random>
#include <set>

#include "model.h"

namespace life {

// The contents of the files that statements of this process have written.
struct shelf {
    world script;  // one table
    world backup;
};

struct statement {
    std::string text = {};
    std::string file = {};     // that it reads: "a.csv" or "s.sql"
    std::string content = {};  // of the file, when it must be made first

    // The states that it may leave, in the order in which they arise. The first is the one before
    // it, which stays when it is refused; the last is the one after success.
    std::vector<world> states;
    enum { accepted, refused, either } answer = accepted;
    bool stepwise = false;  // when refused, it may leave any of the states

    std::optional<std::vector<std::string>> rows = {};  // of a select
    bool ordered = false;                               // whether these come in that order

    std::string made = {};  // a table with direct-mapped columns, which SQL can't make
    shelf files = {};       // when it has succeeded
};

class author {
public:
    author(std::mt19937_64& dice, const world& now, const shelf& files)
        : dice(dice), now(now), files(files) {}

    statement next() {
        using kind = void (author::*)();
        static const struct {
            u64 weight;
            kind write;
        } kinds[] = {
            {20, &author::insert},       {14, &author::update},     {9, &author::remove},
            {12, &author::select},       {4, &author::join},        {3, &author::insert_select},
            {3, &author::import},        {3, &author::load},        {2, &author::truncate},
            {4, &author::create},        {1, &author::drop},        {2, &author::add_column},
            {1, &author::modify_column}, {1, &author::drop_column}, {1, &author::rename_column},
            {2, &author::select_into},   {2, &author::atom_exec},   {2, &author::exec},
            {2, &author::save},          {3, &author::load_script}, {1, &author::backup},
            {1, &author::restore},
        };
        u64 all = 0;
        for (const auto& k : kinds) all += k.weight;
        for (;;) {
            s = {.states = {now}, .files = files};
            u64 at = below(all);
            const auto* k = kinds;
            for (; at >= k->weight; ++k) at -= k->weight;
            if (now.empty()) k = &kinds[9];
            if (!now.empty()) pick_table();
            (this->*k->write)();
            if (!s.text.empty()) return std::move(s);
        }
    }

private:
    using row = std::vector<i64>;
    using ids = std::set<u64>;

    u64 below(u64 n) { return n ? dice() % n : 0; }
    bool one_in(u64 n) { return below(n) == 0; }

    // Mostly small, now and then near most.
    u64 some(u64 most) {
        return std::min(most, 1 + below(u64{1} << below(std::bit_width(most) + 1)));
    }

    template <class map>
    auto& one_of(map& all) {
        return *std::next(all.begin(), i64(below(all.size())));
    }

    void pick_table() {
        auto& [its_name, its_content] = one_of(now);
        name = its_name;
        t = *its_content;
    }

    std::string column_names() const {
        std::string out;
        for (const auto& [column, c] : t.columns)
            out += (out.empty() ? "" : ", ") + written(column);
        return out;
    }

    u64 place_of(const std::string& column) const {
        return u64(std::distance(t.columns.begin(), t.columns.find(column)));
    }

    // ---- What a change leaves

    void done(const table& after) {
        s.states.push_back(s.states.back());
        s.states.back()[name] = shared(after);
    }

    void refuse() { s.answer = statement::refused; }

    static bool holds(const table& t, u64 place, i64 cell) {
        return std::any_of(t.rows.begin(), t.rows.end(),
                           [&](const auto& r) { return r.second[place] == cell; });
    }

    static bool takes(const table& t, const row& cells) {
        u64 place = 0;
        for (const auto& [column, c] : t.columns) {
            const i64 cell = cells[place];
            if (!c.repeats &&
                (holds(t, place, cell) || (c.slots && !(0 <= cell && cell < c.slots))))
                return false;
            ++place;
        }
        return true;
    }

    // Appends rows to the table, up to the first that it can't take. Returns their number.
    static u64 append(table& t, const std::vector<row>& rows) {
        u64 taken = 0;
        while (taken < rows.size() && takes(t, rows[taken])) t.rows[++t.last_id] = rows[taken++];
        return taken;
    }

    // ---- Values

    i64 some_cell(const column_kind& c, u64 place) {
        if (!t.rows.empty() && one_in(3)) {
            const i64 cell = one_of(t.rows).second[place];
            if (c.has(cell)) return cell;
        }
        const u64 range = u64(c.end() - c.lowest());
        return c.lowest() + i64(below(c.repeats ? std::min<u64>(range, 12) : range));
    }

    row some_row() {
        row out;
        for (const auto& [column, c] : t.columns) {
            i64 cell = some_cell(c, out.size());
            // Otherwise hardly any row would fit.
            for (u64 i = 0; !c.repeats && i < 9 && holds(t, out.size(), cell) && !one_in(50); ++i)
                cell = c.lowest() + i64(below(u64(c.end() - c.lowest())));
            out.push_back(cell);
        }
        return out;
    }

    // Rows that mostly fit.
    std::vector<row> some_rows(table& after) {
        std::vector<row> rows;
        table grown = t;
        const u64 count = some(t.rows.size() > 500 ? 10 : 200);
        while (rows.size() < count) {
            const row next = some_row();
            const bool fits = takes(t, next) && takes(grown, next);
            if (!fits && !one_in(30)) {
                if (one_in(3)) break;
                continue;
            }
            rows.push_back(next);
            append(grown, {next});
        }
        if (rows.empty()) rows.push_back(some_row());
        after = t;
        return rows;
    }

    std::string cells(const row& r, const char* separator, auto write) const {
        std::string out;
        auto c = t.columns.begin();
        for (const i64 cell : r)
            out += (c == t.columns.begin() ? "" : separator) + write(c->second, cell), ++c;
        return out;
    }

    std::string as_values(const std::vector<row>& rows) const {
        std::string out;
        for (const row& r : rows)
            out += (out.empty() ? "(" : ", (") + cells(r, ", ", literal) + ')';
        return out;
    }

    // False when a row would be a blank line, which readers skip.
    bool write_csv(const std::vector<row>& rows) {
        std::string out;
        for (const auto& [column, c] : t.columns) out += (out.empty() ? "" : ",") + column;
        out += '\n';
        for (const row& r : rows)
            out +=
                cells(r, ",", [](const column_kind& c, i64 cell) { return shown(c, cell); }) + '\n';
        s.file = "a.csv";
        s.content = out;
        return out.find("\n\n") == std::string::npos;
    }

    // ---- Conditions

    struct condition {
        std::string text;
        ids rows;
    };

    ids all_rows() const {
        ids out;
        for (const auto& [id, cells] : t.rows) out.insert(id);
        return out;
    }

    ids rows_with(u64 place, auto holds) const {
        ids out;
        for (const auto& [id, cells] : t.rows)
            if (holds(cells[place])) out.insert(id);
        return out;
    }

    condition comparison() {
        const auto& [its_name, c] = one_of(t.columns);
        const u64 place = place_of(its_name);
        const std::string column = written(its_name);
        const i64 a = some_cell(c, place), b = some_cell(c, place);
        const auto text = [&, &c = c](i64 cell) { return literal(c, cell); };
        switch (below(10)) {
            case 0:
                return {column + " != " + text(a), rows_with(place, [&](i64 v) { return v != a; })};
            case 1:
                return {column + " < " + text(a), rows_with(place, [&](i64 v) { return v < a; })};
            case 2:
                return {column + " >= " + text(a), rows_with(place, [&](i64 v) { return v >= a; })};
            case 3:
                return {text(a) + " < " + column + " <= " + text(b),
                        rows_with(place, [&](i64 v) { return a < v && v <= b; })};
            case 4:
                return {column + " in (" + text(a) + ", " + text(b) + ")",
                        rows_with(place, [&](i64 v) { return v == a || v == b; })};
            case 5:
                return {column + " not in (" + text(a) + ", " + text(b) + ")",
                        rows_with(place, [&](i64 v) { return v != a && v != b; })};
            case 6:
                return positions();
            default:
                return {column + " == " + text(a), rows_with(place, [&](i64 v) { return v == a; })};
        }
    }

    condition positions() {
        ids rows = all_rows();
        const u64 n = some(std::max<u64>(rows.size(), 1));
        if (n >= rows.size()) return {"last " + std::to_string(n), rows};
        const auto at = std::next(rows.begin(), i64(n));
        if (one_in(2)) return {"first " + std::to_string(n), {rows.begin(), at}};
        return {"range " + std::to_string(n + 1) + " 99999", {at, rows.end()}};
    }

    condition where(u64 depth = 0) {
        if (depth > 2 || one_in(2)) return comparison();
        condition a = where(depth + 1), b = where(depth + 1), out;
        const bool both = one_in(2);
        out.text = '(' + a.text + (both ? ") && (" : ") || (") + b.text + ')';
        if (both)
            std::set_intersection(a.rows.begin(), a.rows.end(), b.rows.begin(), b.rows.end(),
                                  std::inserter(out.rows, out.rows.end()));
        else
            std::set_union(a.rows.begin(), a.rows.end(), b.rows.begin(), b.rows.end(),
                           std::inserter(out.rows, out.rows.end()));
        return out;
    }

    // ---- Rows

    void insert() {
        table after;
        const std::vector<row> rows = some_rows(after);
        s.text = "insert into " + name + " (" + column_names() + ") values " + as_values(rows);
        append(after, rows) == rows.size() ? done(after) : refuse();
    }

    void insert_select() {
        if (t.rows.size() > 400) return;
        const auto& [from, other] = one_of(now);
        const table& source = *other;
        std::vector<row> rows;
        if (source.columns.size() != t.columns.size()) return;
        auto c = source.columns.begin();
        std::string wanted;
        for (const auto& [column, target] : t.columns) {
            if (target.type != c->second.type) return;
            wanted += (wanted.empty() ? "" : ", ") + written(c++->first);
        }
        for (const auto& [id, cells] : source.rows) rows.push_back(cells);
        s.text =
            "insert into " + name + " (" + column_names() + ") select " + wanted + " from " + from;
        table after = t;
        append(after, rows) == rows.size() ? done(after) : refuse();
    }

    void update() {
        const condition which = one_in(6) ? condition{"", all_rows()} : where();
        table after = t;
        s.text = "update " + name + " set ";
        std::set<u64> places;
        for (u64 n = 1 + below(2); n; --n) {
            const auto& [column, c] = one_of(t.columns);
            const u64 place = place_of(column);
            if (!places.insert(place).second) continue;
            if (places.size() > 1) s.text += ", ";
            const bool counts = c.info().is_numeric() && !one_in(3);
            const i64 by = 1 + i64(below(c.repeats || one_in(3) ? 3 : 900));
            const i64 to = some_cell(c, place);
            for (const u64 id : which.rows) {
                i64& cell = after.rows[id][place];
                cell = counts ? cell + by : to;
                if (!c.has(cell) && !c.slots) return s.text.clear();
            }
            s.text +=
                written(column) + (counts ? " += " + std::to_string(by) : " = " + literal(c, to));
        }
        if (!which.text.empty()) s.text += " where " + which.text;
        judge(after, which.rows, places);
    }

    // Unique values must not collide. Whether a row may take another one's old value depends on the
    // order of the rows.
    void judge(const table& after, const ids& changed, const std::set<u64>& places) {
        bool moves = false;
        for (const u64 place : places) {
            const column_kind& c = std::next(t.columns.begin(), i64(place))->second;
            if (c.repeats) continue;
            std::set<i64> values;
            for (const auto& [id, cells] : after.rows) {
                if (!values.insert(cells[place]).second || (c.slots && !c.has(cells[place])))
                    return refuse();
            }
            for (const u64 id : changed) {
                const i64 cell = after.rows.at(id)[place];
                moves |= cell != t.rows.at(id)[place] && holds(t, place, cell);
            }
        }
        if (moves) s.answer = statement::either;
        done(after);
    }

    void remove() {
        const condition which = where();
        if (which.rows.size() * 3 > t.rows.size() && !one_in(4)) return;
        s.text = "delete from " + name + " where " + which.text;
        if (which.rows.empty()) return refuse();
        table after = t;
        for (const u64 id : which.rows) after.rows.erase(id);
        done(after);
    }

    void import() {
        table after;
        const std::vector<row> rows = some_rows(after);
        if (!write_csv(rows)) return;
        s.text = "import " + name + " from csv path = \"a.csv\"";
        s.stepwise = true;
        for (const row& r : rows) {
            if (!append(after, {r})) return refuse();
            done(after);
        }
    }

    void load() {
        table after;
        const table before = std::exchange(t, {t.columns});
        std::vector<row> rows = some_rows(after);
        if (!write_csv(rows)) return;
        s.text = "load " + name + " from " + (one_in(2) ? "big_" : "") + "csv path = \"a.csv\"";
        append(after, rows) == rows.size() ? done(after) : refuse();
    }

    void truncate() {
        s.text = "truncate table " + name;
        done({t.columns});
    }

    // Several at once, or nothing.
    void atom_exec() {
        std::string all;
        const world before = now;
        world at = now;
        bool may = true, fails = false;
        for (u64 n = 1 + below(3); n && !fails; --n) {
            author part(dice, at, files);
            part.s.states = {at};
            part.pick_table();
            constexpr void (author::*changes[])() = {&author::insert, &author::update,
                                                     &author::remove};
            (part.*changes[below(3)])();
            if (part.s.text.empty()) continue;
            all += part.s.text + "; ";
            may &= part.s.answer != statement::either;
            // In an atom_exec, a delete may find nothing.
            fails = part.s.answer == statement::refused && part.s.text[0] != 'd';
            at = part.s.states.back();
            if (!may) break;
        }
        s.text = "atom_exec " + all + "commit";
        if (fails) return refuse();
        s.states.push_back(at);
        if (!may) s.answer = statement::either;
    }

    // One after the other, each on its own.
    void exec() {
        world at = now;
        for (u64 n = 1 + below(4); n; --n) {
            author part(dice, at, files);
            part.s.states = {at};
            part.pick_table();
            one_in(3) ? part.remove() : part.insert();
            if (part.s.text.empty()) continue;
            s.content += part.s.text + ";\n";
            at = part.s.states.back();
            s.states.push_back(at);
        }
        if (s.content.empty()) return;
        s.text = "exec \"s.sql\"";
        s.file = "s.sql";
        s.stepwise = true;
    }

    // ---- Tables and columns

    static std::string declared(const std::string& column, const column_kind& c) {
        return written(column) + ' ' + vor::db::disk::type_name_t[c.type] +
               (c.repeats ? "(true)" : "()");
    }

    std::string new_table() {
        const std::string out(1, "rstuvwxy"[below(8)]);
        return now.count(out) ? "" : out;
    }

    // Column names become file names, beside other files that are named after them.
    std::string new_column() {
        static const char* const names[] = {"a", "b", "c", "d", "e", "f", "1.a", "2.a"};
        const std::string out = names[below(std::size(names))];
        return t.columns.count(out) ? "" : out;
    }

    static std::string written(const std::string& column) {
        return column.size() == 1 ? column : '[' + column + ']';
    }

    column_kind some_column() {
        column_kind c{u8(below(vor::db::disk::column_type_count)), !one_in(4)};
        // A unique column with few possible values would keep the table small.
        if (!c.repeats && c.info().size == 0 && !one_in(4)) c.repeats = true;
        return c;
    }

    void create() {
        if (now.size() > 2) return;
        name = new_table();
        if (name.empty()) return;
        t = {};
        for (u64 n = 1 + below(4) * below(3); n; --n) {
            const std::string column = new_column();
            if (column.empty()) continue;
            column_kind c = some_column();
            if (!c.repeats && c.info().is_integer() && one_in(2)) {
                c.slots = c.info().size ? 100 + i64(below(3000)) : 100;
                s.made = name;
            }
            t.columns[column] = c;
        }
        if (t.columns.empty()) return;
        std::string columns;
        for (const auto& [column, c] : t.columns)
            columns += (columns.empty() ? "" : ", ") + declared(column, c);
        s.text = "create table " + name + " (" + columns + ")";
        done(t);
    }

    void drop() {
        s.text = "drop table " + name;
        s.states.push_back(now);
        s.states.back().erase(name);
    }

    // Existing rows get 0 or, if the column is unique, a number each.
    void fill(table& after, const std::string& column, const column_kind& c) {
        after.columns[column] = c;
        const i64 place = std::distance(after.columns.begin(), after.columns.find(column));
        i64 number = 0;
        for (auto& [id, cells] : after.rows)
            cells.insert(cells.begin() + place, c.repeats ? 0 : number++);
    }

    // A column that repeats if it can't give each row its own value.
    column_kind fillable_column() {
        column_kind c = some_column();
        if (t.rows.size() > c.info().is_temporal())
            c.repeats |= !(c.info().is_numeric() && c.info().size);
        return c;
    }

    void add_column() {
        const std::string column = new_column();
        if (column.empty()) return;
        const column_kind c = fillable_column();
        s.text = "alter table " + name + " add " + declared(column, c);
        table after = t;
        fill(after, column, c);
        done(after);
    }

    void take_out(table& after, const std::string& column) {
        const i64 place = i64(place_of(column));
        for (auto& [id, cells] : after.rows) cells.erase(cells.begin() + place);
        after.columns.erase(column);
    }

    void modify_column() {
        const std::string column = one_of(t.columns).first;
        const column_kind c = fillable_column();
        s.text = "alter table " + name + " modify " + declared(column, c);
        table after = t;
        take_out(after, column);
        fill(after, column, c);
        done(after);
    }

    void drop_column() {
        if (t.columns.size() < 2) return;
        const std::string column = one_of(t.columns).first;
        s.text = "alter table " + name + " drop " + written(column);
        table after = t;
        take_out(after, column);
        done(after);
    }

    void rename_column() {
        const std::string from = one_of(t.columns).first;
        const std::string to = new_column();
        if (to.empty()) return;
        s.text = "alter table " + name + " rename " + written(from) + ' ' + written(to);
        const column_kind c = t.columns[from];
        const i64 place = i64(place_of(from));
        table after = t;
        take_out(after, from);
        after.columns[to] = c;
        const i64 new_place = std::distance(after.columns.begin(), after.columns.find(to));
        for (auto& [id, cells] : after.rows)
            cells.insert(cells.begin() + new_place, t.rows[id][u64(place)]);
        done(after);
    }

    void select_into() {
        const std::string from = name;
        if (now.size() > 3 || t.rows.empty()) return;
        name = new_table();
        if (name.empty()) return;
        s.text = "select * into " + name + " from " + from;
        table made{t.columns};
        for (auto& [column, c] : made.columns) c = {c.type, true};
        for (const auto& [id, cells] : t.rows) made.rows[++made.last_id] = cells;
        done(made);
    }

    // ---- Files

    // The tables that a script makes: rows are numbered anew, and no column is direct-mapped.
    static world loaded(world w) {
        for (auto& [its_name, its] : w) {
            table made{its->columns};
            for (auto& [column, c] : made.columns) c.slots = 0;
            for (const auto& [id, cells] : its->rows) made.rows[++made.last_id] = cells;
            its = shared(made);
        }
        return w;
    }

    void save() {
        s.text = "save " + name + " path += \"t.sql\"";
        s.files.script = loaded({{name, shared(t)}});
        s.states.push_back(now);
    }

    void load_script() {
        if (files.script.empty()) return;
        const auto& [from, made] = *files.script.begin();
        s.text = "load " + from + " path = \"t.sql\"";
        if (now.count(from)) return refuse();
        s.states.push_back(now);
        s.states.back()[from] = made;
    }

    void backup() {
        s.text = "backup path += \"b.gz\"";
        s.files.backup = loaded(now);
        s.states.push_back(now);
    }

    void restore() {
        if (files.backup.empty()) return;
        s.text = "restore path = \"b.gz\"";
        s.states.push_back(files.backup);
    }

    // ---- Questions

    void select() {
        const condition which = where();
        std::vector<std::string> rows;
        s.text = "select * from " + name + " where " + which.text;
        const auto text = [](const column_kind& c, i64 cell) { return shown(c, cell); };
        const auto& [column, c] = one_of(t.columns);
        if (c.repeats || one_in(3)) {
            for (const u64 id : which.rows) rows.push_back(cells(t.rows[id], "|", text));
        } else {
            std::map<i64, std::string> sorted;
            for (const u64 id : which.rows)
                sorted[t.rows[id][place_of(column)]] = cells(t.rows[id], "|", text);
            for (const auto& [key, line] : sorted) rows.push_back(line);
            const bool falling = one_in(2);
            if (falling) std::reverse(rows.begin(), rows.end());
            s.text += " order by " + written(column) + (falling ? " desc" : " asc");
            s.ordered = true;
            if (one_in(2)) {
                const u64 most = some(20);
                s.text += " first " + std::to_string(most);
                rows.resize(std::min<u64>(most, rows.size()));
            }
        }
        s.rows = rows;
        s.states.push_back(now);
    }

    // Each row with the first one of the other table that has the same key.
    void join() {
        const condition which = where();
        const auto& [other, content] = one_of(now);
        const table& partners = *content;
        const auto& [key, c] = one_of(t.columns);
        const auto& [partner_key, p] = one_of(partners.columns);
        if (c.type != p.type) return;
        s.text = "select * from " + name + " where " + which.text + " join (select * from " +
                 other + " on " + written(key) + " == " + written(partner_key) + ")";
        const auto text = [](const column_kind& c, i64 cell) { return shown(c, cell); };
        const u64 place = place_of(key);
        const u64 partner_place =
            u64(std::distance(partners.columns.begin(), partners.columns.find(partner_key)));
        std::vector<std::string> rows;
        std::map<i64, const row*> first;
        for (const auto& [id, cells] : partners.rows)
            first.try_emplace(cells[partner_place], &cells);
        for (const u64 id : which.rows) {
            const auto partner = first.find(t.rows[id][place]);
            if (partner == first.end()) continue;
            author beside(dice, now, files);
            beside.t.columns = partners.columns;
            rows.push_back(cells(t.rows[id], "|", text) + '|' +
                           beside.cells(*partner->second, "|", text));
        }
        s.rows = rows;
        s.states.push_back(now);
    }

    std::mt19937_64& dice;
    const world& now;
    const shelf& files;
    std::string name;  // of the table that the statement is about
    table t;
    statement s;
};

}  // namespace life
