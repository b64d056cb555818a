#include "db/row_file.h"

#include <cerrno>

#include "algorithm/str.h"

namespace vor::db::disk {

using algorithm::str::find_first;
using algorithm::str::hex_from_raw;

namespace {

constexpr u64 write_size = u64{1} << 20;
constexpr const char* format_names[] = {"csv", "csvs", "sql"};

}  // namespace

row_file::~row_file() {
    close();
}

bool row_file::open(const xstring& path, bool overwrite, bool append) {
    const char* const name = path.data ? path.data : "";
    const int shown = static_cast<int>(path.length);
    // "x" refuses an existing file without a gap in which somebody else could make it.
    file = std::fopen(name, append ? "ab" : overwrite ? "wb" : "wbx");
    if (!file) {
        if (errno == EEXIST)
            std::printf("exists %s file named %.*s\n", format_names[u8(format)], shown, name);
        else
            std::printf("open file named %.*s failed.\n", shown, name);
        return false;
    }
    // Rows behind those of an earlier export begin on a new line.
    std::fseek(file, 0, SEEK_END);
    if (format != row_format::sql && std::ftell(file) > 0) {
        has_header = true;
        between = "\n";
    }
    return true;
}

void row_file::write(const xstring_view& text) {
    buffer.append(text);
    if (buffer.length >= write_size) flush();
}

void row_file::write(const dataset& rows) {
    if (!has_header) write_header(rows);
    has_header = true;
    for (const dataset::row& line : rows.lines) {
        buffer.append(between);
        if (format == row_format::sql)
            write_literals(line);
        else
            write_cells(line);
        if (buffer.length >= write_size) flush();
    }
}

bool row_file::close() {
    if (!file) return false;
    flush();
    failed |= std::fclose(file) != 0;
    file = nullptr;
    if (cut_texts)
        std::printf("note: a text holds the separator or a line feed: only csvs reads it back\n");
    return !failed;
}

void row_file::write_header(const dataset& rows) {
    if (format == row_format::sql) {
        between = "\ninsert into " + normal_name(argument) + " (";
        for (u64 i = 0; i < rows.cols(); ++i) {
            if (i) between.append(", ");
            between.append(normal_name(rows.names[i]));
        }
        between.append(" ) values ( ");
        return;
    }
    for (u64 i = 0; i < rows.cols(); ++i) {
        if (i) buffer.append(argument);
        buffer.append(rows.names[i]);
    }
    buffer.append("\n");
}

void row_file::write_literals(const dataset::row& line) {
    for (u64 i = 0; i < line.values.size; ++i) {
        if (i) buffer.append(", ");
        buffer.append(val::format_str(line.values[i]));
    }
    buffer.append(" );");
}

void row_file::write_cells(const dataset::row& line) {
    const u64 start = buffer.length;
    text_room room;
    for (u64 i = 0; i < line.values.size; ++i) {
        const val& v = line.values[i];
        const xstring_view text = val::exact_str(v, room);
        if (i) buffer.append(argument);
        if (!v.info().is_string()) {
            buffer.append(text);
        } else if (format == row_format::csvs) {
            buffer.append(hex_from_raw(text.data, static_cast<u32>(text.length), ""));
        } else {
            buffer.append(text);
            cut_texts = cut_texts || find_first(text, argument) >= 0 || find_first(text, "\n") >= 0;
        }
    }
    if (buffer.length == start) buffer.append(argument);  // a blank line is no row
    between = "\n";
}

void row_file::flush() {
    failed |= std::fwrite(buffer.data, 1, buffer.length, file) != buffer.length;
    buffer.resize(0);
}

// --- a whole result set ---

namespace {

bool export_rows(const dataset& rows, row_format format, const xstring& argument,
                 const xstring& head, const xstring& path, bool overwrite, bool append) {
    row_file file(format, argument);
    if (rows.cols() == 0 || !file.open(path, overwrite, append)) return false;
    file.write(head);
    file.write(rows);
    return file.close();
}

}  // namespace

bool dataset::export_csv(const xstring& path, const xstring& separator, bool overwrite,
                         bool append) const {
    return export_rows(*this, row_format::csv, separator, {}, path, overwrite, append);
}

bool dataset::export_csvs(const xstring& path, const xstring& separator, bool overwrite,
                          bool append) const {
    return export_rows(*this, row_format::csvs, separator, {}, path, overwrite, append);
}

bool dataset::export_sql(const xstring& path, const xstring& table, const xstring& head,
                         bool overwrite, bool append) const {
    return export_rows(*this, row_format::sql, table, head, path, overwrite, append);
}

}  // namespace vor::db::disk
