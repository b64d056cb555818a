// qel_db_local: the local shell. It opens the database ./qdb in its own process and runs the
// statements that are typed.

#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "algorithm/str.h"
#include "db/disk/db.h"
#include "db/sql/sql.h"
#include "shell/printer.h"
#include "shell/prompt.h"
#include "util/load_settings.h"
#include "util/process.h"
#include "util/version.h"

using namespace vor;

namespace {

// The signal that ends the shell, SIGINT or SIGTERM: after the running statement, with the database
// closed. A second one ends it at once.
volatile std::sig_atomic_t ending = 0;

void want_exit(int signal) {
    if (ending) _exit(signal == SIGINT ? 0 : 255);
    ending = signal;
}

// A crashing process closes nothing: the next start repairs the database.
void sig_exit(int signal) {
    util::print_signal(signal);
    _exit(255);
}

void at_exit() {
    std::puts("exit!");
}

void install_handlers() {
    struct sigaction action = {};
    action.sa_handler = want_exit;
    action.sa_flags = SA_RESTART;
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    action.sa_handler = sig_exit;
    for (const int fault : {SIGSEGV, SIGABRT, SIGILL}) sigaction(fault, &action, nullptr);
    signal(SIGPIPE, SIG_IGN);
}

void load_conf() {
    algorithm::toml reader;
    const algorithm::toml::table* root = util::read_toml_file("qel_ldb.toml", reader);
    if (root)
        util::load_engine_settings(*root);
    else
        std::puts("load configuration failed");
}

void run_statement(db::sql::sql& engine, const adt::string::xstring& text, db::disk::dataset& set) {
    using clock = std::chrono::steady_clock;
    const auto start = clock::now();
    const bool done = engine.execute(text, set);
    const auto spent = std::chrono::duration_cast<std::chrono::microseconds>(clock::now() - start);
    const unsigned long long us = spent.count();
    if (done && set.cols()) shell::write_table(set, shell::width_of_local);
    std::printf("execute%s time: %llu us\n", done ? "" : " failed! and", us);
    set.clear();
}

void prompt_loop(db::disk::db& database) {
    db::sql::sql engine(database);
    db::disk::dataset set;
    adt::string::xstring line;
    shell::line_reader lines(ending);
    char version[256];
    std::snprintf(version, sizeof version, "version: %s, author: %s, mail: %s, code: %s.\n",
                  util::local_shell_version, util::maker_team, util::maker_mail,
                  util::maker_author);
    for (;;) {
        std::fputs("qel_db_local:>", stdout);
        if (lines.next(line) != shell::input::line || algorithm::str::starts_with(line, "exit"))
            return;
        if (!shell::run_command(line, version)) run_statement(engine, line, set);
    }
}

}  // namespace

int main() {
    util::manage_memory();
    util::open_standard_streams();
    util::set_language();
    install_handlers();
    std::atexit(at_exit);
    std::printf("qel_db_local version: %s by %s, mail: %s. code: %s.\n", util::local_shell_version,
                util::maker_team, util::maker_mail, util::maker_author);
    load_conf();
    {
        db::disk::db database("qdb");
        if (!database.is_open()) return -1;
        prompt_loop(database);
        database.close();
    }
    if (ending == SIGINT) std::fputs("ctrl-c ", stdout);
    if (ending == SIGTERM) std::printf("catch signal: %d, abnormal.\n", SIGTERM);
    return util::is_output_whole() && ending != SIGTERM ? 0 : -1;
}
