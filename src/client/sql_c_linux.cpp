// qel_sql_c: the network shell. It logs in at a server and sends it the statements that are typed.

#include <signal.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "client/connection.h"
#include "db/dataset.h"
#include "db/wire.h"
#include "shell/printer.h"
#include "shell/prompt.h"
#include "util/process.h"
#include "util/version.h"

using namespace vor;
using adt::string::xstring;
using adt::string::xstring_view;

namespace {

constexpr u16 default_port = 55555;
constexpr char default_address[] = "127.0.0.1";

char buf[1 << 20];  // what one receive can bring

void print_send_error(int reason) {
    std::printf("send error %s\n", std::strerror(reason));
}

bool log_in(int sd, const xstring& user, const xstring& password) {
    switch (client::log_in(sd, buf, user, password)) {
        case client::login::accepted:
            std::puts("login successful.");
            return true;
        case client::login::refused:
            std::puts("login failed.");
            return false;
        case client::login::malformed_reply:
            std::puts("login message is bad format.");
            return false;
        case client::login::not_sent:
            print_send_error(errno);
            [[fallthrough]];
        case client::login::no_reply:
            break;
    }
    std::puts("login failed!");
    return false;
}

void print_reply(const xstring_view& payload, long long us) {
    if (payload.length == 0 || static_cast<u8>(payload.data[0]) > wire::failed) return;
    db::disk::dataset set;
    if (!wire::is_done(payload) || !set.from_string({payload.data + 1, payload.length - 1})) {
        std::printf("execute failed, use time: %lld us.\n", us);
        return;
    }
    if (set.cols()) shell::write_table(set, shell::width_of_client);
    std::printf("execute successful, use time: %lld us.\n", us);
}

// Sends a statement and prints its reply. Closes a lost connection: the next statement fails too.
void run_statement(int& sd, const xstring& text) {
    using clock = std::chrono::steady_clock;
    if (text.length >= wire::close_mark) {
        print_send_error(EMSGSIZE);
        return;
    }
    const auto start = clock::now();
    if (!client::send_all(sd, wire::statement_frame(text))) {
        print_send_error(errno);
        client::close_socket(sd);
    }
    xstring reply;
    const client::received result = client::receive(sd, buf, reply);
    if (result == client::received::reply) {
        const auto spent = clock::now() - start;
        print_reply(wire::payload_of(reply),
                    std::chrono::duration_cast<std::chrono::microseconds>(spent).count());
        return;
    }
    if (result == client::received::closed)
        std::printf("rsz == 0 and error is: %s\n", std::strerror(errno));
    else
        std::puts("rsz == -1.");
    client::close_socket(sd);
    std::puts("socket is closed.");
}

void prompt_loop(int& sd, const char* address, const char* version) {
    shell::line_reader lines;
    xstring line;
    for (;;) {
        std::printf("%s:>", address);
        if (lines.next(line) != shell::input::line || line == "exit") return;
        if (shell::run_command(line, version)) continue;
        try {
            run_statement(sd, line);
        } catch (const std::bad_alloc&) {  // the rest of the reply would be taken for the next one
            std::puts("the result doesn't fit into the memory.");
            client::close_socket(sd);
        }
    }
}

int run_session(const xstring& user, const xstring& password, const char* address, u16 port,
                const char* version) {
    int sd = client::open_socket(sizeof buf);
    if (!client::connect_to(sd, address, port)) {
        std::printf("connect error %s!\n", std::strerror(errno));
        client::close_socket(sd);
        return -1;
    }
    if (log_in(sd, user, password)) {
        prompt_loop(sd, address, version);
        if (!client::send_all(sd, wire::close_frame())) print_send_error(errno);
    }
    client::close_socket(sd);
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    // The process list shows arguments to every user.
    const xstring password(argc > 2 ? argv[2] : "");
    if (argc > 2) std::memset(argv[2], 0, password.length);

    util::manage_memory();
    util::open_standard_streams();
    util::set_language();
    signal(SIGPIPE, SIG_IGN);

    char version[256];
    std::snprintf(version, sizeof version, "qel_sql_c version: %s by %s, mail: %s. code: %s.\n",
                  util::network_shell_version, util::maker_team, util::maker_mail,
                  util::maker_author);
    std::printf("%s\n\n\n%s", util::maker_banner, version);
    if (argc < 3) {
        std::puts(
            "\nusage: user password ip port.\n"
            "        default: ip = 127.0.0.1 port = 55555");
        return 0;
    }
    const char* address = argc > 3 ? argv[3] : default_address;
    const u16 port = argc == 5 ? std::strtol(argv[4], nullptr, 10) : default_port;
    const int status = run_session(argv[1], password, address, port, version);
    return util::is_output_whole() ? status : -1;
}
