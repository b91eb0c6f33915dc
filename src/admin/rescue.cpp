#include "admin/rescue.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <optional>
#include <thread>

#include "accounts/users.h"
#include "core/app_log.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/settings.h"
#include "host/firewall.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/local_socket.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "web/lockout.h"

namespace zarn::admin {
namespace {

constexpr const char* USAGE =
    R"(zarnstorage-rescue USER  gives a user of the panel a new password and prints it. It has to be
                         changed at the next sign-in, and the user's sessions end.
zarnstorage-rescue       switches access filtering off: every address reaches the panel, FTP and
                         SSH again.
)";

std::string administrators() {
    std::vector<std::string> names;
    for (const auto& [name, record] : accounts::web_users())
        if (text_of(member(record, "role")) == "admin") names.emplace_back(name);
    return join(names, ", ");
}

std::string new_password(const std::string& user) {
    if (!accounts::is_web_user(user))
        throw ValueError(
            format("the panel has no user \"%s\"; its administrators: %s", user, administrators()));
    const std::string password = accounts::give_new_password(user);
    web::sign_ins().forget_all();  // he has tried others before, from wherever he is
    log_warning("rescue: root gave user=%s a new password", user);
    return format("New password of %s, to be changed at the next sign-in: %s", user, password);
}

std::string let_everybody_in() {
    host::fw_disable();
    log_warning("rescue: root switched access filtering off");
    return "Access filtering is off: every address reaches this host. Switch it on again in the "
           "panel's settings.";
}

// An empty user for none.
std::string help(const std::string& user) {
    return user.empty() ? let_everybody_in() : new_password(user);
}

// --- Between the command and the panel: the user and a line break, then one sign and its words ---

constexpr char DONE = '+', FAILED = '-';
constexpr size_t MOST = 64 << 10;

std::string place() {
    return format("/run/zarnstorage-%d-rescue.sock", BIND_PORT);
}

std::string read_all(const Fd& socket, int silence) {
    const timeval limit{silence, 0};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    std::string all, piece;
    do all += piece = read_some(socket.get(), MOST);
    while (!piece.empty() && all.size() < MOST);
    return all;
}

void answer(const Fd& caller) {
    std::string user = read_all(caller, 10);
    if (!user.ends_with('\n')) return;  // cut short, it would name somebody else, or nobody
    user.pop_back();
    std::string words;
    try {
        words = DONE + help(user);
    } catch (const std::exception& error) {
        words = FAILED + std::string(error.what());
    }
    write_all(caller.get(), words);
}

// What the running panel says; nothing when it doesn't listen yet, or no longer.
std::optional<std::string> ask_panel(const std::string& user) {
    std::string words;
    try {
        const Fd panel = connect_to(place());
        write_all(panel.get(), user + "\n");
        ::shutdown(panel.get(), SHUT_WR);
        words = read_all(panel, 120);  // tools of the packet filter may hang for a while
    } catch (const OsError&) {
    }
    if (words.empty()) return {};
    if (words[0] == FAILED) throw ValueError(words.substr(1));
    return words.substr(1);
}

std::string help_here(const std::string& user) {
    init_db();
    migrate_json_to_db();
    load_settings();
    set_up_log();
    return help(user);
}

// A panel that can't start begins anew each second, and has the settings in between.
std::string help_somehow(const std::string& user) {
    for (const double begin = steady_now(); steady_now() < begin + 30;
         std::this_thread::sleep_for(std::chrono::milliseconds(50))) {
        if (hold_settings()) return help_here(user);
        if (const auto answer = ask_panel(user)) return *answer;
    }
    throw ValueError(
        "the panel runs, but doesn't answer. Stop it with \"systemctl stop quenlo\" and try "
        "again.");
}

}  // namespace

int rescue(const std::vector<std::string>& arguments) {
    const std::string user = arguments.empty() ? "" : arguments[0];
    const bool asks = user == "--help" || user == "-h";
    // Nobody's name, as from a variable that isn't set, opens no host.
    if (asks || arguments.size() > 1 || (arguments.size() == 1 && user.empty()) ||
        user.starts_with('-')) {
        std::fputs(USAGE, asks ? stdout : stderr);
        return asks ? 0 : 2;
    }
    try {
        if (::geteuid() != 0) throw ValueError("only root can do this");
        read_environment();
        std::puts(help_somehow(user).c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "zarnstorage-rescue: %s\n", error.what());
        return 1;
    }
}

void take_rescue_calls() {
    start_thread("rescue", [listener = std::make_shared<Fd>(listen_at(place()))] {
        while (true) {
            try {
                const Fd caller(::accept4(listener->get(), nullptr, nullptr, SOCK_CLOEXEC));
                if (!caller) throw_errno();
                answer(caller);
            } catch (...) {
                log_exception("a call for rescue broke off");
                std::this_thread::sleep_for(std::chrono::seconds(1));
            }
        }
    });
}

}  // namespace zarn::admin
