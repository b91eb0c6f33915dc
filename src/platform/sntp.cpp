// A request and its answer are the same 48 bytes (RFC 4330), of which these matter here:
//
//      0  version and mode: 3 asks, 4 answers, 5 broadcasts
//      1  stratum: how far the server is from a reference clock; 0 refuses, 16 has no time
//     24  eight bytes, in an answer those that the request had at 40
//     40  seconds since 1900, then their fraction; in our request a random number, so that only who
//         has seen the request can answer it
#include "platform/sntp.h"

#include <netdb.h>
#include <sys/random.h>
#include <sys/socket.h>

#include <algorithm>
#include <memory>

#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr size_t PACKET = 48, ECHO = 24, TRANSMITTED = 40;
constexpr int64_t NTP_UNIX_EPOCH = 2208988800;  // 1970 on a clock that began in 1900

std::string new_request() {
    std::string request(PACKET, '\0');
    request[0] = 0x1b;  // version 3, mode 3
    if (::getentropy(&request[TRANSMITTED], PACKET - TRANSMITTED) != 0) throw_errno();
    return request;
}

std::optional<int64_t> time_in(const std::string& answer, const std::string& request,
                               bool only_reachable) {
    if (answer.size() < PACKET || answer.substr(ECHO, 8) != request.substr(TRANSMITTED)) return {};
    int64_t seconds = 0;
    for (size_t i = 0; i < 4; i++) seconds = seconds << 8 | uint8_t(answer[TRANSMITTED + i]);
    const int mode = answer[0] & 7, stratum = uint8_t(answer[1]);
    const bool sound = mode == 4 && stratum >= 1 && stratum <= 15 && seconds > NTP_UNIX_EPOCH;
    if (!sound && !(only_reachable && (mode == 4 || mode == 5))) return {};
    return seconds - NTP_UNIX_EPOCH;
}

// "" when nothing comes. Connected, the socket takes datagrams from this address alone.
std::string exchange(const addrinfo& address, const std::string& request,
                     std::chrono::milliseconds timeout) {
    const Fd socket(
        ::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol));
    const timeval limit{timeout.count() / 1000, timeout.count() % 1000 * 1000};
    std::string answer(PACKET, '\0');
    if (::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit) != 0 ||
        ::connect(socket.get(), address.ai_addr, address.ai_addrlen) != 0 ||
        ::send(socket.get(), request.data(), request.size(), 0) < 0)
        return "";
    const ssize_t size = ::recv(socket.get(), answer.data(), answer.size(), 0);
    answer.resize(size_t(std::max<ssize_t>(size, 0)));
    return answer;
}

}  // namespace

std::optional<int64_t> ntp_time(const std::string& host, const NtpOptions& options) {
    const addrinfo wanted{.ai_flags = AI_IDN, .ai_socktype = SOCK_DGRAM};
    addrinfo* found = nullptr;
    if (::getaddrinfo(host.c_str(), std::to_string(options.port).c_str(), &wanted, &found) != 0)
        return {};
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);
    const std::string request = new_request();
    for (const addrinfo* address = found; address; address = address->ai_next) {
        const std::string answer = exchange(*address, request, options.timeout);
        if (auto time = time_in(answer, request, options.only_reachable)) return time;
    }
    return {};
}

std::vector<std::string> configured_servers(const std::string& file) {
    std::vector<std::string> hosts;
    std::string text;
    try {
        text = read_file(file);
    } catch (const OsError&) {  // as good as an empty one
    }
    for (auto& line : split(replace_all(text, "\r", "\n"), "\n")) {
        const auto words = split_words(line);
        if (words.size() < 2 || words[1].starts_with('#')) continue;
        if (words[0] == "server" || words[0] == "servers") hosts.push_back(words[1]);
    }
    if (hosts.empty()) hosts = {"pool.ntp.org"};
    return hosts;
}

}  // namespace zarn
