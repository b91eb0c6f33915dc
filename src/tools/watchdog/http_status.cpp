#include "http_status.h"

#include <netdb.h>
#include <sys/socket.h>

#include <map>
#include <memory>

#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr size_t MAX_HEAD = 64 << 10;
constexpr int MAX_PLACES = 10, MAX_VISITS = 4;  // of redirects

Fd connect_to(const std::string& server, int seconds) {
    const size_t colon = server.rfind(':');
    const bool has_port = colon != server.npos && server.find(']', colon) == server.npos;
    std::string host = server.substr(0, has_port ? colon : server.npos);
    const std::string port = has_port ? server.substr(colon + 1) : "80";
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

    const addrinfo wanted{.ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (::getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return {};
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);
    for (const addrinfo* address = found; address; address = address->ai_next) {
        Fd socket(::socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC, 0));
        const timeval limit{seconds, 0};  // the one for sending holds for connecting too
        ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
        if (::connect(socket.get(), address->ai_addr, address->ai_addrlen) == 0) return socket;
    }
    return {};
}

// The lines before the body; none when the answer ends earlier.
std::vector<std::string> ask(const std::string& server, const std::string& path, int seconds) {
    const Fd socket = connect_to(server, seconds);
    const std::string request =
        "GET " + path + " HTTP/1.1\r\nHost: " + server + "\r\nConnection: close\r\n\r\n";
    if (::send(socket.get(), request.data(), request.size(), MSG_NOSIGNAL) < 0) return {};
    std::string head;
    while (head.size() < MAX_HEAD) {
        const std::string more = read_some(socket.get(), 4096);
        if (more.empty()) break;
        head += more;
        const size_t end = head.find("\r\n\r\n");
        if (end != head.npos) return split(head.substr(0, end), "\r\n");
    }
    return {};
}

int status_in(const std::string& line) {
    const auto words = split_words(line);
    if (words.size() < 2 || !words[0].starts_with("HTTP/")) return 0;
    return int(parse_int(words[1]).value_or(0));
}

std::string location_in(const std::vector<std::string>& head) {
    for (auto& line : head)
        if (lower(line).starts_with("location:")) return trim(line.substr(9));
    return "";
}

// False for a place that plain HTTP doesn't reach.
bool follow(const std::string& location, std::string& server, std::string& path) {
    if (location.find("://") == location.npos) {
        const bool whole = location.starts_with('/');
        path = (whole ? "" : path.substr(0, path.rfind('/') + 1)) + location;
        return !location.empty();
    }
    if (!lower(location).starts_with("http://")) return false;
    const size_t slash = std::min(location.find('/', 7), location.size());
    server = location.substr(7, slash - 7);
    path = slash < location.size() ? location.substr(slash) : "/";
    return true;
}

}  // namespace

int http_status(std::string server, std::string path, int seconds) {
    std::map<std::string, int> visits;
    while (true) {
        const auto head = ask(server, path, seconds);
        const int status = head.empty() ? 0 : status_in(head[0]);
        const bool moved =
            status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
        if (!moved) return status;
        if (visits.size() == MAX_PLACES || !follow(location_in(head), server, path)) return 0;
        if (++visits[server + path] > MAX_VISITS) return 0;
    }
}

}  // namespace zarn
