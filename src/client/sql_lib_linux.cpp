// The client library: result sets and values behind the C interface of client/sql_lib.h.

#include "client/sql_lib.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include "client/connection.h"
#include "db/dataset.h"
#include "db/wire.h"
#include "shell/printer.h"

using vor::adt::string::xstring;
using vor::adt::string::xstring_view;
using vor::db::disk::val_info;
namespace client = vor::client;
namespace disk = vor::db::disk;
namespace wire = vor::wire;

// Protected: the library uses these two even if the application has variables of the same names.
// Applications can still read them, since no linker copies thread-local variables.
__thread int sd = -1;
__thread char* buf = nullptr;
asm(".protected sd, buf");
unsigned long exec_tm = 0;

static const bool status_failed = wire::failed, status_done = wire::done;
const bool& exec_f = status_failed;
const bool& exec_s = status_done;

namespace {

constexpr u64 buf_size = 512 * 1024;

__thread pid_t connected_by = 0;  // the process: a forked child has a copy of its connection

std::span<char> receive_buffer() {
    return {buf, buf ? buf_size : 0};
}

void print_send_error() {
    std::printf("send error %s\n", std::strerror(errno));
}

void disconnect() {
    client::close_socket(sd);
    std::free(buf);
    buf = nullptr;
}

disk::dataset* set_of(dataset* ds) {
    return reinterpret_cast<disk::dataset*>(ds);
}

const disk::val& value_of(val* v) {
    static const disk::val null;
    return v ? *reinterpret_cast<disk::val*>(v) : null;
}

template <class T>
T number(val* v) {
    return value_of(v).info().is_string() ? T{} : T(value_of(v));
}

unsigned int see_text(char** out, val* v, u64 capacity) {
    const xstring_view text = value_of(v).text();
    *out = const_cast<char*>(text.data);
    return std::min(text.length, capacity - 1);
}

void copy_text(char** out, size_t* len, val* v, u64 capacity) {
    char* text;
    *len = see_text(&text, v, capacity);
    *out = static_cast<char*>(std::malloc(*len));
    if (*out) std::memcpy(*out, text, *len);
}

// Callers may pass null for what they don't need.
void tell(int* to, int what) {
    if (to) *to = what;
}

// The part that a date or a time lacks is zero.
vor::date_time date_time_of(val* v) {
    const disk::val& value = value_of(v);
    vor::date_time moment;
    if (value.info().type == disk::kind_date) moment.date = vor::date(value);
    if (value.info().type == disk::kind_time) moment.time = vor::time(value);
    if (value.info().type == disk::kind_datetime) moment = vor::date_time(value);
    return moment;
}

}  // namespace

// ---- Connection

int connect_to_server(const char* ip, int port, const char* user, const char* password) {
    disconnect();
    connected_by = getpid();
    sd = client::open_socket(buf_size);
    buf = static_cast<char*>(std::calloc(buf_size, 1));
    if (!buf || !client::connect_to(sd, ip, port)) {
        std::printf("connect error %s!\n", std::strerror(errno));
        return 0;
    }
    switch (client::log_in(sd, receive_buffer(), user, password)) {
        case client::login::accepted:
            return 1;
        case client::login::refused:
            std::puts("login failed.");
            break;
        case client::login::malformed_reply:
            std::puts("login failed(bad length).");
            break;
        case client::login::no_reply:
            std::puts("login failed(network).");
            break;
        case client::login::not_sent:
            print_send_error();
            client::close_socket(sd);
            break;
    }
    return 0;
}

int exit_to_server() {
    const bool is_copy = connected_by && connected_by != getpid();
    if (!is_copy && !client::send_all(sd, wire::close_frame())) print_send_error();
    disconnect();
    return 1;
}

// ---- Statements and result sets

static dataset* exchange(const char* sql, int len) {
    const xstring frame = wire::statement_frame({sql, sql ? u64(len) : 0});
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    __atomic_store_n(&exec_tm, std::chrono::nanoseconds(now).count(), __ATOMIC_RELAXED);

    // Any failure within an exchange ends the connection: otherwise the next statement would get
    // the rest of this one's reply.
    if (!client::send_all(sd, frame)) {
        print_send_error();
        client::close_socket(sd);
        return nullptr;
    }
    xstring reply;
    const client::received result = client::receive(sd, receive_buffer(), reply);
    if (result != client::received::reply) {
        if (result == client::received::closed)
            std::printf("rsz == 0 and error is: %s\n", std::strerror(errno));
        client::close_socket(sd);
        return nullptr;
    }
    const xstring_view payload = wire::payload_of(reply);
    if (!wire::is_done(payload)) return nullptr;
    auto set = std::make_unique<disk::dataset>();
    if (!set->from_string({payload.data + 1, payload.length - 1})) return nullptr;
    return reinterpret_cast<dataset*>(set.release());
}

dataset* exec(const char* sql, int len) {
    if (len < 0) return nullptr;
    try {
        return exchange(sql, len);
    } catch (const std::bad_alloc&) {  // the rest of the reply would be taken for the next one
        std::puts("the result doesn't fit into the memory.");
        client::close_socket(sd);
        return nullptr;
    }
}

void del_datas(dataset* ds) {
    delete set_of(ds);
}

unsigned long rows_of(dataset* ds) {
    return ds ? set_of(ds)->rows() : 0;
}

unsigned long cols_of(dataset* ds) {
    return ds ? set_of(ds)->cols() : 0;
}

const char* col_name(int* len, dataset* ds, int col) {
    if (col < 0 || u64(col) >= cols_of(ds)) return nullptr;
    const xstring& name = set_of(ds)->names[col];
    tell(len, name.length);
    return name.length ? name.data : "";
}

unsigned long sid_of(dataset* ds, unsigned long row) {
    return row < rows_of(ds) ? set_of(ds)->row_at(row).id : 0;
}

val* at(unsigned long row, unsigned long col, dataset* ds) {
    if (row >= rows_of(ds) || col >= cols_of(ds)) return nullptr;
    return reinterpret_cast<val*>(&set_of(ds)->at(row, col));
}

void print(dataset* ds) {
    if (cols_of(ds)) vor::shell::print_table(*set_of(ds), vor::shell::width_of_client);
}

// ---- Values

int val_type(val* v) {
    const val_info& info = value_of(v).info();
    switch (info.type) {
        case disk::kind_integer:
            return 0;
        case disk::kind_float:
            return 1;
        case disk::kind_string:
            return std::clamp(info.size - 2, 2, 8);
        case disk::kind_date:
            return 9;
        case disk::kind_time:
            return 10;
        case disk::kind_datetime:
            return 11;
        default:
            return -1;
    }
}

int val_size(val* v) {
    return 1 << std::min<int>(value_of(v).info().size, 3);
}

int val_sign(val* v) {
    return value_of(v).info().sign != disk::sign_signed;
}

#define NUMBER_READER(name, T) \
    T name(val* v) {           \
        return number<T>(v);   \
    }

NUMBER_READER(as_int8, i8)
NUMBER_READER(as_int16, i16)
NUMBER_READER(as_int32, i32)
NUMBER_READER(as_int64, i64)
NUMBER_READER(as_uint8, u8)
NUMBER_READER(as_uint16, u16)
NUMBER_READER(as_uint32, u32)
NUMBER_READER(as_uint64, u64)
NUMBER_READER(as_float, float)
NUMBER_READER(as_double, double)

#define TEXT_READERS(N, capacity)                     \
    void as_str##N(char** out, size_t* len, val* v) { \
        copy_text(out, len, v, capacity);             \
    }                                                 \
    unsigned int as_s##N(char** out, val* v) {        \
        return see_text(out, v, capacity);            \
    }

TEXT_READERS(, ~u64{0})
TEXT_READERS(4, 4)
TEXT_READERS(8, 8)
TEXT_READERS(16, 16)
TEXT_READERS(32, 32)
TEXT_READERS(64, 64)
TEXT_READERS(128, 128)
TEXT_READERS(256, 256)

void as_date(int* y, int* m, int* d, val* v) {
    const vor::date day = date_time_of(v).date;
    tell(y, day.year);
    tell(m, day.month);
    tell(d, day.day);
}

void as_time(int* h, int* mi, int* s, int* ns, val* v) {
    const vor::time clock = date_time_of(v).time;
    tell(h, clock.hour);
    tell(mi, clock.minute);
    tell(s, clock.second);
    tell(ns, clock.nanosecond);
}

void as_datetime(int* y, int* mo, int* d, int* h, int* mi, int* s, int* ns, val* v) {
    as_date(y, mo, d, v);
    as_time(h, mi, s, ns, v);
}
