#include "server/event_loop.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <new>
#include <utility>

#include "server/mtp.h"
#include "server/sql_s_filter.h"
#include "util/process.h"

using namespace std::chrono_literals;

namespace vor {

namespace {

constexpr int socket_buffer = 524288;
constexpr int backlog = 1024;

constexpr char help_text[] =
    "    help              display this help infomation.\n"
    "    +icout [sid]      enable console out(in).\n"
    "    -icout [sid]      disable console out(in).\n"
    "    +ocout [sid]      enable console out(out).\n"
    "    -ocout [sid]      disable console out(out).\n"
    "    exit              quit the application in 3 seconds.\n";

struct descriptor {
    const int number;
    ~descriptor() {
        if (number >= 0) ::close(number);
    }
};

constexpr int by_console = -1;
std::atomic<int> quit_sig = 0;  // the signal that ends the server, or by_console

// Another signal is urgent only after this time: some programs send each one twice.
std::atomic<mtp::clock::time_point> patience_ends{mtp::clock::time_point::max()};

bool is_urgent() {
    return mtp::clock::now() > patience_ends.load();
}

void set_option(int socket, int option, int value, const char* name, int level = SOL_SOCKET) {
    if (::setsockopt(socket, level, option, &value, sizeof value) == 0) return;
    std::printf("setsockopt %s with error info %s!\n", name, std::strerror(errno));
}

// Sockets get numbers below this; the others are left to the files of tables.
u32 numbers_for_sockets() {
    constexpr rlim_t most_for_files = 1024;
    rlimit files;
    if (::getrlimit(RLIMIT_NOFILE, &files) != 0) return mtp::max_slots;
    const rlim_t rest = files.rlim_cur - std::min(files.rlim_cur / 4, most_for_files);
    return static_cast<u32>(std::min<rlim_t>(rest, mtp::max_slots));
}

u32 threads_of(const server_settings& settings) {
    const int counts[] = {0, 0, settings.fsn, settings.qsn, settings.qn};
    return static_cast<u32>(std::max(counts[settings.mm], 0));
}

class event_loop {
public:
    event_loop(const server_settings& settings, db::disk::db& database)
        : service{database, settings.users},
          port(settings.def_port),
          dispatcher(settings.mm, threads_of(settings), epfd.number),
          sockets(std::min(dispatcher.sockets(), numbers_for_sockets())) {}

    bool start();  // false, after a message, when it can't
    void run();    // until an exit is requested and all connections have ended

private:
    bool listen();
    bool watch(int number);
    void handle_events(std::chrono::milliseconds longest_wait);
    void handle(const epoll_event& event);
    void read_console(bool readable);
    void cp_cmd(const xstring_view& text);
    void accept();
    void connect(u32 number, const sockaddr_in& address);
    std::unique_ptr<slot> make_slot(u32 number);

    sql_service service;
    const u16 port;
    const descriptor listener{::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)};
    const descriptor epfd{::epoll_create1(EPOLL_CLOEXEC)};
    mtp dispatcher;        // destroyed before the members above, which it uses
    const u32 sockets;     // their numbers are below this
    int accept_error = 0;  // the last one, printed once
};

// ---- start

bool event_loop::start() {
    if (!listen()) return false;
    if (epfd.number < 0 || !watch(listener.number)) {
        std::printf("epoll error %s!\n", std::strerror(errno));
        return false;
    }
    watch(STDIN_FILENO);  // a file or /dev/null can't be watched: then there is no console
    if (!dispatcher.is_running()) std::puts("the system can't start enough threads.");
    return dispatcher.is_running();
}

bool event_loop::listen() {
    // Connections of the previous server can hold the port for a minute. With this option, only a
    // server that still listens there is in the way.
    set_option(listener.number, SO_REUSEADDR, 1, "reuseaddr");
    set_option(listener.number, SO_RCVBUF, socket_buffer, "rcvbuf");
    set_option(listener.number, SO_SNDBUF, socket_buffer, "sndbuf");
    set_option(listener.number, SO_KEEPALIVE, 1, "keepalive");
    // A reply is sent in pieces: without this, the end of the last one would wait 40 ms for the
    // client to acknowledge the one before.
    set_option(listener.number, TCP_NODELAY, 1, "tcp_nodelay", IPPROTO_TCP);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    if (::bind(listener.number, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        std::perror("bind error!\n");
        return false;
    }
    if (::listen(listener.number, backlog) != 0) {
        std::printf("listen error %s!\n", std::strerror(errno));
        return false;
    }
    std::printf("run qel_s at port %d.\n", port);
    return true;
}

bool event_loop::watch(int number) {
    epoll_event event = {};
    event.events = EPOLLIN;
    event.data.fd = number;
    return ::epoll_ctl(epfd.number, EPOLL_CTL_ADD, number, &event) == 0;
}

// ---- events

void event_loop::run() {
    ::prctl(PR_SET_TIMERSLACK, 1);  // otherwise the pause takes five times as long
    auto next_look = mtp::clock::now();
    while (!quit_sig) {
        handle_events(100ms);  // a signal can come just before the wait, or to another thread
        if (mtp::clock::now() < next_look) continue;
        dispatcher.cut_off();
        watch(STDIN_FILENO);  // in the background it had to be given up; `fg` brings it back
        watch(listener.number);
        next_look = mtp::clock::now() + 1s;
    }
    if (quit_sig == SIGINT) std::puts("want to exit!");
    if (quit_sig == SIGTERM) util::print_signal(SIGTERM);
    for (const int number : {listener.number, STDIN_FILENO})
        ::epoll_ctl(epfd.number, EPOLL_CTL_DEL, number, nullptr);
    ::shutdown(listener.number, SHUT_RDWR);
    db::sql::sql::ending = true;
    bool is_told = false;
    while (!dispatcher.end()) {
        handle_events(10ms);
        if (is_told || !is_urgent()) continue;
        std::puts(
            "statements are still running: another signal ends the server at once. No finished "
            "statement is lost.");
        is_told = true;
    }
}

void event_loop::handle_events(std::chrono::milliseconds longest_wait) {
    constexpr timespec pause{0, 10'000};
    ::nanosleep(&pause, nullptr);
    epoll_event events[512];
    const int wait = static_cast<int>(longest_wait.count());
    const int count = ::epoll_wait(epfd.number, events, std::size(events), wait);
    if (count < 0 && errno != EINTR) std::printf("epoll_wait error %s\n", std::strerror(errno));
    for (int i = 0; i < count; ++i) handle(events[i]);
}

// An error or a hang-up is found by reading.
void event_loop::handle(const epoll_event& event) {
    const int number = event.data.fd;
    if (number == STDIN_FILENO) {
        read_console(event.events & EPOLLIN);
    } else if (number == listener.number) {
        accept();
    } else {
        dispatcher.cp(static_cast<u32>(number));
    }
}

// ---- console

void event_loop::read_console(bool readable) {
    char text[32];
    const ssize_t got = readable ? ::read(STDIN_FILENO, text, sizeof text) : 0;
    if (got > 0) return cp_cmd({text, static_cast<u64>(got)});
    if (got < 0 && (errno == EAGAIN || errno == EINTR)) return;
    // Ended input would stay readable for ever.
    ::epoll_ctl(epfd.number, EPOLL_CTL_DEL, STDIN_FILENO, nullptr);
}

// One read is one command, with its line feed.
void event_loop::cp_cmd(const xstring_view& text) {
    const auto begins_with = [&text](const xstring_view& word) {
        return text.length > word.length && xstring_view(text.data, word.length) == word;
    };
    if (text.length == 5 && begins_with("help")) std::fputs(help_text, stdout);
    if (text.length == 5 && begins_with("exit")) want_exit(by_console);

    const bool input = begins_with("+icout") || begins_with("-icout");
    if (!input && !begins_with("+ocout") && !begins_with("-ocout")) return;
    const void* blank = std::memchr(text.data + 6, ' ', text.length - 6);
    i64 number = -1;
    if (blank) {
        const char* digits = static_cast<const char*>(blank) + 1;
        number = xstring_view::stol({digits, static_cast<u64>(text.data + text.length - digits)},
                                    nullptr, 10);
    }
    slot* s = number >= 0 && number < mtp::max_slots ? dispatcher.slot_of(static_cast<u32>(number))
                                                     : nullptr;
    if (!s) {
        std::printf("cant find sid=%d\n", static_cast<int>(number));
        std::fflush(stdout);
    } else if (input) {
        s->in->enable_cout(text.data[0] == '+');
    } else {
        s->out->enable_cout(text.data[0] == '+');
    }
}

// ---- connections

// When all numbers are taken, the oldest connection that hasn't logged in is ended to make room.
void event_loop::accept() {
    sockaddr_in address = {};
    socklen_t length = sizeof address;
    int number = ::accept4(listener.number, reinterpret_cast<sockaddr*>(&address), &length,
                           SOCK_NONBLOCK | SOCK_CLOEXEC);
    const bool is_full = number < 0 ? errno == EMFILE : number >= static_cast<int>(sockets);
    if (is_full && dispatcher.end_stranger()) {
        if (number < 0) return;  // the next event finds room
        const int high = number;
        number = ::fcntl(high, F_DUPFD_CLOEXEC, 0);
        ::close(high);
    }
    if (number >= 0) {
        accept_error = 0;
        try {
            connect(static_cast<u32>(number), address);
        } catch (const std::bad_alloc&) {  // other connections go on
            std::puts("a connection doesn't fit into the memory.");
            ::close(number);
        }
    } else if (errno != EAGAIN) {
        if (std::exchange(accept_error, errno) != errno)
            std::printf("accept err %s.\n", std::strerror(errno));
        // Removed until run() adds it again: a waiting connection would keep this thread busy.
        ::epoll_ctl(epfd.number, EPOLL_CTL_DEL, listener.number, nullptr);
    }
}

void event_loop::connect(u32 number, const sockaddr_in& address) {
    char ip[INET_ADDRSTRLEN] = "";
    ::inet_ntop(AF_INET, &address.sin_addr, ip, sizeof ip);
    std::printf("peer ip = \"%s\" with port = %d with sid = %d come in!\n", ip,
                ntohs(address.sin_port), static_cast<int>(number));
    if (number >= sockets) {
        std::printf(
            "connection sid = %d, is more the thread_fs's maximum number(%d), will close.\n",
            static_cast<int>(number), static_cast<int>(sockets));
        ::close(static_cast<int>(number));
        return;
    }
    slot* s = dispatcher.slot_of(number);
    if (!s) s = &dispatcher.add_slot(make_slot(number));
    dispatcher.connect(*s, ip);
}

std::unique_ptr<slot> event_loop::make_slot(u32 number) {
    auto s = std::make_unique<slot>();
    s->peer.sid = number;
    auto parser = std::make_unique<sql_s_parser>(service, s->peer);
    auto processor = std::make_unique<sql_s_cp>(parser->session);
    s->in = std::make_unique<in_filter_chain>(true, true, std::move(parser), std::move(processor),
                                              std::make_unique<decoder>());
    s->out = std::make_unique<out_filter_chain>(true, true, std::make_unique<sql_s_packer>(),
                                                std::make_unique<encoder>());
    s->in->enable_cout(false);
    s->out->enable_cout(false);
    return s;
}

}  // namespace

void want_exit(int signal) {
    int none = 0;
    if (quit_sig.compare_exchange_strong(none, signal)) {
        patience_ends = mtp::clock::now() + 1s;
    } else if (is_urgent()) {
        if (::getpid() == 1) ::_exit(128 + signal);  // in a container, SIG_DFL wouldn't end it
        std::signal(signal, SIG_DFL);
        std::raise(signal);  // delivered when this handler returns
    }
}

int run_server(const server_settings& settings) {
    util::manage_memory(threads_of(settings));
    db::disk::db database("qdb");
    if (!database.is_open()) return -1;
    event_loop loop(settings, database);
    if (!loop.start()) return -1;
    loop.run();
    return 0;
}

}  // namespace vor
