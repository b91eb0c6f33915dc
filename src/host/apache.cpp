#include "host/apache.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

#include <boost/asio/ip/tcp.hpp>
#include <chrono>
#include <memory>
#include <thread>

#include "core/constants.h"
#include "host/ipv6.h"
#include "host/public_dl.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::host {
namespace {

using boost::asio::ip::tcp;

tcp::endpoint place(const char* address, int port) {
    return {boost::asio::ip::make_address(address), uint16_t(port)};
}

// Also false where the host doesn't know this family.
bool is_taken(const tcp::endpoint& place) {
    const Fd probe(socket(place.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(probe.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return bind(probe.get(), place.data(), socklen_t(place.size())) != 0 && errno == EADDRINUSE;
}

// Also false when nobody can tell.
bool nobody_is_connected() {
    const std::string ports =
        format("( sport = :443 or sport = :%d or sport = :%d )", WEB_HTTPS_PORT, public_dl_port());
    const RunResult connections =
        run({"ss", "-Htn", "state", "established", ports}, {.timeout = std::chrono::seconds(10)});
    return connections.ok() && trim(connections.out).empty();
}

}  // namespace

std::string apache_control() {
    if (!is_folder("/etc/apache2/sites-enabled")) return "";
    for (const char* name : {"apache2ctl", "apachectl"})
        if (const std::string path = find_program(name); !path.empty()) return path;
    return "";
}

bool apache_could_start() {
    return run({apache_control(), "configtest"}, {.timeout = std::chrono::seconds(30)}).ok();
}

void apache(const char* action) {
    if (action == std::string_view("restart") && !apache_could_start())
        return log_warning("Apache goes on as it is: its files have a mistake");
    run({"systemctl", action, "apache2"}, {.timeout = std::chrono::seconds(30)});
}

bool port_in_use(int port, bool over_ipv6) {
    const tcp::endpoint here = place(over_ipv6 ? "::1" : "127.0.0.1", port);
    const Fd probe(socket(here.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (connect(probe.get(), here.data(), socklen_t(here.size())) == 0) return true;
    if (errno != EINPROGRESS) return false;
    pollfd answer{probe.get(), POLLOUT, 0};
    poll(&answer, 1, 500);
    return !(answer.revents & POLLERR);  // only a free port refuses: a busy program may stay silent
}

bool port_is_free(int port) {
    return !is_taken(place("0.0.0.0", port)) && !is_taken(place("::", port));
}

bool apache_shows(const std::string& certificate) {
    const auto own = [](auto* object, auto free) {
        return std::unique_ptr<std::remove_pointer_t<decltype(object)>, decltype(free)>(object,
                                                                                        free);
    };
    const auto text = own(BIO_new_mem_buf(certificate.data(), int(certificate.size())), &BIO_free);
    const auto wanted = own(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), &X509_free);
    const auto client = own(SSL_CTX_new(TLS_client_method()), &SSL_CTX_free);
    const auto tls = own(SSL_new(client.get()), &SSL_free);
    const Fd line(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const timeval patience{3, 0};  // somebody waits for a page
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(line.get(), SOL_SOCKET, option, &patience, sizeof patience);
    const tcp::endpoint panel = place("127.0.0.1", WEB_HTTPS_PORT);
    const bool greeted = connect(line.get(), panel.data(), socklen_t(panel.size())) == 0 &&
                         SSL_set_fd(tls.get(), line.get()) && SSL_connect(tls.get()) == 1;
    const auto shown = own(greeted ? SSL_get1_peer_certificate(tls.get()) : nullptr, &X509_free);
    ERR_clear_error();
    return !wanted || !shown || X509_cmp(wanted.get(), shown.get()) == 0;
}

// A restart cuts everybody's uploads and downloads, so a reload gets the time that a busy host
// needs.
bool apache_bind(int port, bool wanted) {
    for (const char* action : {"reload-or-restart", "restart"}) {
        apache(action);
        for (const double end = steady_now() + 5; steady_now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            if (port_in_use(port) == wanted) return true;
        }
    }
    return false;
}

bool apache_lacks_ipv6() {
    const auto lacks = [](int port) { return port_in_use(port) && !port_in_use(port, true); };
    return ipv6_enabled() && !apache_control().empty() &&
           (lacks(WEB_HTTPS_PORT) || (public_dl_enabled() && lacks(public_dl_port())));
}

void bring_ipv6_to_apache() {
    if (apache_control().empty()) return;
    start_thread("IPv6 for Apache", [] {
        using std::chrono::seconds, std::this_thread::sleep_for;
        // When the host starts, Apache may come later, and before the first IPv6 address.
        for (int left = 120; left && !port_in_use(WEB_HTTPS_PORT); left--) sleep_for(seconds(1));
        // Apache also ends connections between two pages, so a single look tells nothing.
        for (int quiet = 0; apache_lacks_ipv6(); sleep_for(seconds(1))) {
            quiet = nobody_is_connected() ? quiet + 1 : 0;
            if (quiet < 5) continue;
            log_warning("ipv6: Apache starts anew, to listen there too");
            return apache("restart");
        }
    });
}

}  // namespace zarn::host
