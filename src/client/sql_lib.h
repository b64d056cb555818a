// C interface of the client library. Link with -lqel_sql_lib.
//
//   if (connect_to_server("127.0.0.1", 55555, "user", "password")) {
//       dataset* ds = exec("select 1", 8);
//       if (ds && rows_of(ds)) printf("%lu\n", as_uint64(at(0, 0, ds)));
//       del_datas(ds);
//   }
//   exit_to_server();
//
// Every thread has a connection of its own. Result sets belong to no connection: they live until
// del_datas, and one thread at a time may use one. Network failures are printed to standard output.
//
// After a fork, replies go to whichever process reads first: leave the connection to the parent.
// connect_to_server gives the child one of its own, exit_to_server closes its copy.
//
// A C program's own functions called exec, print or at must be static: otherwise they would be
// called in place of these.

#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#else
#include <stdbool.h>
#endif

#pragma GCC visibility push(default)

typedef struct dataset dataset;  // a result set
typedef struct val val;          // a value in it, which lives as long

// ---- State

// This thread's socket, -1 without one. A failed connect_to_server can leave a socket here, too:
// only its result tells whether the thread is logged in. Time limits may be set on the socket
// (SO_RCVTIMEO, SO_SNDTIMEO): an exec that has to wait longer for the server fails and ends the
// connection.
extern __thread int sd;
extern __thread char* buf;  // its receive buffer, null without one

// When a statement was last sent by any thread: nanoseconds since 1970. Written atomically.
extern unsigned long exec_tm;

// Status bytes of a reply: *exec_f is 1 (failed), *exec_s is 0 (succeeded).
#ifdef __cplusplus
extern const bool& exec_f;
extern const bool& exec_s;
#else
extern const bool* const exec_f;
extern const bool* const exec_s;
#endif

// ---- Connection

// The address is IPv4 in dotted decimals. Returns 1 when the server accepted the login, else 0.
// Ends an earlier connection of this thread first. Waits for a busy or stopped server as long as it
// takes.
int connect_to_server(const char* ip, int port, const char* user, const char* password);

// Call it after a failed connect_to_server, too, and before the thread ends: otherwise its socket
// and buffer leak. Always returns 1.
int exit_to_server(void);

// ---- Statements and result sets. A null result set has no rows and no columns.

// Null when the statement or the connection failed. If it was the connection, sd is -1, and the
// statement may have been executed or may still be running: check before you repeat it. Free the
// result set with del_datas, even an empty one.
dataset* exec(const char* sql, int len);
void del_datas(dataset* ds);

unsigned long rows_of(dataset* ds);
unsigned long cols_of(dataset* ds);

// The name ends with a zero byte, so len may be null. Returns null, and leaves len unchanged, when
// there is no such column.
const char* col_name(int* len, dataset* ds, int col);

// The id of a row in its table; all ones or 0 for a computed row, 0 when there is no such row.
unsigned long sid_of(dataset* ds, unsigned long row);

// Null when there is no such row or column. The functions below read that as NULL.
val* at(unsigned long row, unsigned long col, dataset* ds);

// Prints a table to standard output, which is unbuffered afterwards.
void print(dataset* ds);

// ---- Values

// 0 integer, 1 float or double, 2 to 8 string04 to string256, 9 date, 10 time, 11 datetime,
// -1 NULL.
int val_type(val* v);
int val_size(val* v);  // bytes of a number; 8 for everything else
int val_sign(val* v);  // 0 for signed integers, else 1

// These convert nothing: take the one that fits val_type, val_size and val_sign.
int8_t as_int8(val* v);
int16_t as_int16(val* v);
int32_t as_int32(val* v);
int64_t as_int64(val* v);
uint8_t as_uint8(val* v);
uint16_t as_uint16(val* v);
uint32_t as_uint32(val* v);
uint64_t as_uint64(val* v);
float as_float(val* v);
double as_double(val* v);

// A copy of the text, without a terminating zero byte. Free it with free(). Null when there is no
// memory. as_strN gives at most N - 1 bytes.
void as_str(char** out, size_t* len, val* v);
void as_str4(char** out, size_t* len, val* v);
void as_str8(char** out, size_t* len, val* v);
void as_str16(char** out, size_t* len, val* v);
void as_str32(char** out, size_t* len, val* v);
void as_str64(char** out, size_t* len, val* v);
void as_str128(char** out, size_t* len, val* v);
void as_str256(char** out, size_t* len, val* v);

// The text itself, which lives as long as the result set and doesn't end with a zero byte. The
// result is its length; as_sN gives at most N - 1.
unsigned int as_s(char** out, val* v);
unsigned int as_s4(char** out, val* v);
unsigned int as_s8(char** out, val* v);
unsigned int as_s16(char** out, val* v);
unsigned int as_s32(char** out, val* v);
unsigned int as_s64(char** out, val* v);
unsigned int as_s128(char** out, val* v);
unsigned int as_s256(char** out, val* v);

// Parts that aren't needed may be null.
void as_date(int* y, int* m, int* d, val* v);
void as_time(int* h, int* mi, int* s, int* ns, val* v);
void as_datetime(int* y, int* mo, int* d, int* h, int* mi, int* s, int* ns, val* v);

#pragma GCC visibility pop

#ifdef __cplusplus
}
#endif
