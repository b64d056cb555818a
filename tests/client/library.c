// An application of the client library, in C. clients_test.py runs it and compares what is printed:
//
//   client_library PORT                 checks everything, with a server that knows its statements
//   client_library PORT STATEMENT ...   prints the results

#include <float.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include "client/sql_lib.h"

static int port;

static void check(bool holds, int line) {
    if (holds) return;
    printf("line %d doesn't hold\n", line);
    exit(1);
}
#define CHECK(holds) check(holds, __LINE__)

static dataset* run(const char* sql) {
    return exec(sql, (int)strlen(sql));
}

static bool log_in(const char* password) {
    return connect_to_server("127.0.0.1", port, "bob", password) == 1;
}

static void check_text(val* v, int type, const char* whole) {
    const size_t length = strlen(whole);
    char* text;
    size_t copied;
    CHECK(val_type(v) == type && val_size(v) == 8 && val_sign(v) == 1);
    CHECK(as_s(&text, v) == length && memcmp(text, whole, length) == 0);
    as_str(&text, &copied, v);
    CHECK(copied == length && memcmp(text, whole, length) == 0);
    free(text);
}

static void every_type(void) {
    static const struct {
        int type, size, sign;
    } numbers[] = {{0, 1, 0}, {0, 2, 0}, {0, 4, 0}, {0, 8, 0}, {0, 1, 1},
                   {0, 2, 1}, {0, 4, 1}, {0, 8, 1}, {1, 4, 1}, {1, 8, 1}};
    static const char* texts[] = {"abc",    "seven b", "fifteen bytes..", "s32",
                                  "string", "",        "0123456789"};
    int y, mo, d, h, mi, s, ns;
    char* text;
    size_t copied;

    dataset* ds = run("every type");
    CHECK(ds && rows_of(ds) == 1 && cols_of(ds) == 21 && sid_of(ds, 0) == 5);
    for (int i = 0; i < 10; ++i) {
        val* v = at(0, i, ds);
        CHECK(val_type(v) == numbers[i].type && val_size(v) == numbers[i].size);
        CHECK(val_sign(v) == numbers[i].sign);
    }
    CHECK(as_int8(at(0, 0, ds)) == INT8_MIN);
    CHECK(as_int16(at(0, 1, ds)) == INT16_MIN);
    CHECK(as_int32(at(0, 2, ds)) == INT32_MIN);
    CHECK(as_int64(at(0, 3, ds)) == INT64_MIN);
    CHECK(as_uint8(at(0, 4, ds)) == UINT8_MAX);
    CHECK(as_uint16(at(0, 5, ds)) == UINT16_MAX);
    CHECK(as_uint32(at(0, 6, ds)) == UINT32_MAX);
    CHECK(as_uint64(at(0, 7, ds)) == UINT64_MAX);
    CHECK(as_float(at(0, 8, ds)) == 1.5f);
    CHECK(as_double(at(0, 9, ds)) == DBL_MAX);
    for (int i = 0; i < 7; ++i) check_text(at(0, 10 + i, ds), 2 + i, texts[i]);

    val* digits = at(0, 16, ds);
    as_str4(&text, &copied, digits);
    CHECK(copied == 3 && memcmp(text, "012", 3) == 0);
    free(text);
    CHECK(as_s4(&text, digits) == 3 && as_s8(&text, digits) == 7 && as_s16(&text, digits) == 10);

    CHECK(val_type(at(0, 17, ds)) == 9 && val_type(at(0, 18, ds)) == 10);
    CHECK(val_type(at(0, 19, ds)) == 11 && val_type(at(0, 20, ds)) == -1);
    as_date(&y, &mo, &d, at(0, 17, ds));
    CHECK(y == 2024 && mo == 2 && d == 29);
    as_datetime(&y, &mo, &d, &h, &mi, &s, &ns, at(0, 18, ds));
    CHECK(y == 0 && mo == 0 && d == 0 && h == 13 && mi == 5 && s == 9 && ns == 7);
    as_datetime(&y, &mo, &d, &h, &mi, &s, &ns, at(0, 19, ds));
    CHECK(y == 1999 && mo == 12 && d == 31 && h == 23 && mi == 59 && s == 58 && ns == 999999999);
    as_datetime(NULL, &d, NULL, NULL, NULL, &h, NULL, at(0, 19, ds));
    CHECK(d == 12 && h == 58 && strcmp(col_name(NULL, ds, 0), "c") == 0);
    del_datas(ds);
}

static void shapes(void) {
    int length = -7;
    dataset* ds = run("no rows");
    CHECK(ds && rows_of(ds) == 0 && cols_of(ds) == 2 && !at(0, 0, ds) && sid_of(ds, 0) == 0);
    CHECK(!col_name(&length, ds, 2) && !col_name(&length, ds, -1) && length == -7);
    CHECK(strcmp(col_name(&length, ds, 1), "name") == 0 && length == 4);
    print(ds);
    del_datas(ds);

    ds = run("no columns");
    CHECK(ds && cols_of(ds) == 0);
    print(ds);
    del_datas(ds);

    ds = run("two rows");
    CHECK(rows_of(ds) == 2 && as_int32(at(1, 0, ds)) == 8 && !at(2, 0, ds) && !at(0, 1, ds));
    CHECK(val_type(at(0, 0, ds)) == -1);  // a NULL beside values
    print(ds);
    CHECK(exit_to_server() == 1);
    CHECK(as_int32(at(1, 0, ds)) == 8);  // the result set outlives its connection
    del_datas(ds);
    CHECK(log_in("pw"));
}

static void nulls(void) {
    int length, y = 1, m, d;
    char* text;
    CHECK(!exec("select 1", -1));
    CHECK(rows_of(NULL) == 0 && cols_of(NULL) == 0 && sid_of(NULL, 0) == 0 && !at(0, 0, NULL));
    CHECK(!col_name(&length, NULL, 0));
    print(NULL);
    del_datas(NULL);
    CHECK(val_type(NULL) == -1 && as_int64(NULL) == 0 && as_s(&text, NULL) == 0);
    as_date(&y, &m, &d, NULL);
    CHECK(y == 0);
}

static void* count(void* result) {
    CHECK(sd == -1 && !buf && log_in("pw"));
    for (int i = 0; i < 200; ++i) {
        dataset* ds = run("two rows");
        CHECK(ds && as_int32(at(1, 0, ds)) == 8);
        del_datas(ds);
    }
    *(int*)result = sd;
    exit_to_server();
    return NULL;
}

static void threads(void) {
    pthread_t others[2];
    int sockets[2];
    for (int i = 0; i < 2; ++i) CHECK(!pthread_create(&others[i], NULL, count, &sockets[i]));
    for (int i = 0; i < 2; ++i) pthread_join(others[i], NULL);
    CHECK(sockets[0] != sd && sockets[1] != sd);
}

// The child closes only its own copy of the connection.
static void forked(void) {
    int status;
    const pid_t child = fork();
    if (child == 0) _exit(exit_to_server() == 1 && sd == -1 && !buf ? 0 : 1);
    CHECK(child > 0 && waitpid(child, &status, 0) == child && status == 0);
    dataset* ds = run("two rows");
    CHECK(ds && rows_of(ds) == 2);
    del_datas(ds);
}

static int print_results(char** statements) {
    CHECK(log_in("pw"));
    for (; *statements; ++statements) {
        dataset* ds = run(*statements);
        print(ds);
        del_datas(ds);
    }
    return !exit_to_server();
}

int main(int argc, char** argv) {
    CHECK(argc > 1);
    port = atoi(argv[1]);
    if (argc > 2) return print_results(argv + 2);

    CHECK(sd == -1 && !buf && exec_tm == 0 && *exec_f == 1 && *exec_s == 0);
    CHECK(!run("never connected"));
    CHECK(!log_in("wrong") && sd != -1);
    CHECK(log_in("pw") && buf);  // in place of the refused connection

    every_type();
    CHECK(exec_tm > 0);
    shapes();
    nulls();
    CHECK(!run("fails") && sd != -1);
    dataset* ds = run("in single bytes");
    CHECK(ds && as_int32(at(1, 0, ds)) == 8);
    del_datas(ds);
    threads();
    forked();

    // A truncated reply ends the connection, and nothing of it reaches the next statement.
    CHECK(!run("breaks off") && sd == -1);
    CHECK(!run("two rows"));
    CHECK(log_in("pw"));
    ds = run("two rows");
    CHECK(ds && rows_of(ds) == 2);
    del_datas(ds);

    const struct timeval limit = {.tv_usec = 10000};
    CHECK(setsockopt(sd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit) == 0);
    CHECK(!run("no reply") && sd == -1);
    CHECK(log_in("pw"));
    CHECK(exit_to_server() == 1 && sd == -1 && !buf);
    CHECK(exit_to_server() == 1);

    struct rlimit files, no_more;
    CHECK(getrlimit(RLIMIT_NOFILE, &files) == 0);
    no_more = files;
    no_more.rlim_cur = 3;
    CHECK(setrlimit(RLIMIT_NOFILE, &no_more) == 0 && !log_in("pw"));
    return setrlimit(RLIMIT_NOFILE, &files);
}
