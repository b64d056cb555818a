// qel_sql_s: the server. It serves the database ./qdb to the accounts of qel_rdb.toml.

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "algorithm/hash.h"
#include "server/event_loop.h"
#include "util/load_settings.h"
#include "util/process.h"
#include "util/version.h"

using namespace vor;
using adt::string::xstring;

namespace {

// A crashing process closes nothing: the next start repairs the database.
void sig_exit(int signal) {
    util::print_signal(signal);
    std::signal(signal, SIG_DFL);
    std::raise(signal);  // delivered when this handler returns
}

void at_exit() {
    std::puts("exit!");
}

void install_handlers() {
    for (const int ending : {SIGINT, SIGTERM}) std::signal(ending, want_exit);
    for (const int fault : {SIGSEGV, SIGABRT, SIGILL}) std::signal(fault, sig_exit);
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGTTIN, SIG_IGN);  // in the background, reading the terminal then only fails
    std::signal(SIGCHLD, SIG_IGN);  // a container's first process inherits orphaned children
    std::atexit(at_exit);
}

int number(const char* text) {
    return static_cast<int>(std::strtol(text, nullptr, 10));
}

void print_usage(const char* program, const server_settings& set) {
    const int port = set.def_port;
    std::printf("%s             run as -tm 4.\n", program);
    std::printf(
        "%s < port > -tm 1           \n        use port as bind port( default is: %d) run as "
        "single process single thread mode.\n",
        program, port);
    std::printf(
        "%s < port > -tm 2 [-n [num]]\n        use port as bind port( default is: %d) run as "
        "fixsize thread mode -n specify max thread's number(default is %d).\n",
        program, port, set.fsn);
    std::printf(
        "%s < port > -tm 3 [-n [num]]\n        use port as bind port( default is: %d) run as "
        "fxisize thread mode and with task queue each thread(default is %d).\n",
        program, port, set.qsn);
    std::printf(
        "%s < port > -tm 4 [-n [num]]\n        use port as bind port( default is: %d) run as "
        "thread queqe mode -n specify max thread's number(default is %d).\n",
        program, port, set.qn);
}

// PORT -tm [MODE [-n [THREADS]]]
bool parse_param(int argc, char** argv, server_settings& set) {
    set.def_port = static_cast<u16>(number(argv[1]));
    if (argc < 3 || std::strcmp(argv[2], "-tm") != 0) {
        print_usage(argv[0], set);
        return false;
    }
    const int mode = argc > 3 ? number(argv[3]) : set.mm;
    if (mode >= 1 && mode <= 4) set.mm = mode;
    if (argc == 6 && std::strcmp(argv[4], "-n") == 0) {
        if (set.mm == 2) set.fsn = number(argv[5]);
        if (set.mm == 3) set.qsn = number(argv[5]);
        if (set.mm == 4) set.qn = number(argv[5]);
    }
    std::printf("now mm = %d, fsn = %d, qsn = %d, qn = %d, port = %d\n", set.mm, set.fsn, set.qsn,
                set.qn, set.def_port);
    return true;
}

// A password written into the file as plain text can't be used to log in.
bool is_hash(const xstring& password) {
    return password.length == db::hash_passwd("").length &&
           std::strspn(password.data, "0123456789ABCDEF") == password.length;
}

void add_user(const algorithm::toml::table& user, server_settings& set) {
    const xstring name = user.get("name", xstring()), password = user.get("password", xstring());
    if (!name.length || !password.length) {
        std::puts("an account without a name or a password is ignored.");
        return;
    }
    set.users.insert(name, password);
    if (!is_hash(password))
        std::printf("the password of %.*s is not a hash: select hash_passwd(\"...\") shows it.\n",
                    static_cast<int>(name.length), name.data);
}

// has_port: the command line named one.
void load_conf(server_settings& set, bool has_port) {
    algorithm::toml reader;
    const algorithm::toml::table* root = util::read_toml_file("qel_rdb.toml", reader);
    if (!root || !root->has_key("server")) {
        std::puts("load conf failed");
        if (root) std::puts("qel_rdb.toml has no table [server]: the whole file is ignored.");
        return;
    }
    const u16 port = root->sub("server").get("port", set.def_port);
    if (port != set.def_port && has_port)
        std::printf("the port %d in qel_rdb.toml overrides the one on the command line.\n", port);
    set.def_port = port;
    for (const algorithm::toml::val* entry : root->sub("users").list("users_list"))
        add_user(entry->sub(), set);
    util::load_engine_settings(*root);
}

}  // namespace

int main(int argc, char** argv) {
    util::open_standard_streams();
    util::set_language();
    std::setvbuf(stdout, nullptr, _IOLBF, 0);  // the log: write each line at once, even to a file
    install_handlers();
    server_settings settings;
    if (argc > 1 && !parse_param(argc, argv, settings)) {
        std::puts("parse paramter failed.");
        return -1;
    }
    std::printf("qel_sql_s version: %s by %s, mail: %s. code: %s.\n", util::server_version,
                util::maker_team, util::maker_mail, util::maker_author);
    load_conf(settings, argc > 1);
    if (settings.users.count == 0) std::puts("there are no accounts: nobody can log in.");
    return run_server(settings);
}
