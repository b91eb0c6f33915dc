/*
 * Answers UDP requests with whatever a test's callback makes of them; ntp_answer() builds a
 * regular reply for such a callback. The constructor binds the socket and then starts the thread
 * that runs serve(), and the destructor ends both.
 */
#include "support/ntp_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/errors.h"

namespace zarn::testing {

std::string ntp_answer(const std::string& request, int64_t time) {
    std::string answer(48, '\0');
    answer[0] = 0x24;  // version 4, mode 4
    answer[1] = 2;     // stratum
    // The client's transmit time comes back as the originate time, by which it matches reply and
    // request. A request under 40 bytes makes substr throw.
    answer.replace(24, 8, request.substr(40, 8));
    // NTP counts seconds from 1900 and sends the highest byte first: time 0 gives 83 AA 7E 80.
    for (int i = 0; i < 4; i++) answer[40 + i] = char((time + 2208988800) >> (24 - 8 * i));
    return answer;
}

NtpServer::NtpServer(const std::string& address, int port, Answer answer)
    : socket_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in where{.sin_family = AF_INET, .sin_port = htons(uint16_t(port))};
    auto* generic = reinterpret_cast<sockaddr*>(&where);
    socklen_t size = sizeof where;
    if (inet_pton(AF_INET, address.c_str(), &where.sin_addr) != 1 ||
        bind(socket_, generic, size) != 0 || getsockname(socket_, generic, &size) != 0)
        throw_errno(address);
    // For port 0 this is the one that the kernel chose.
    port_ = ntohs(where.sin_port);
    serving_ = std::thread([this, answer] { serve(answer); });
}

void NtpServer::serve(const Answer& answer) {
    while (true) {
        char buffer[100];
        sockaddr_storage client;
        socklen_t size = sizeof client;
        auto* generic = reinterpret_cast<sockaddr*>(&client);
        const ssize_t length = recvfrom(socket_, buffer, sizeof buffer, 0, generic, &size);
        if (length <= 0) return;  // shut down
        const std::string reply = answer({buffer, size_t(length)});
        if (!reply.empty()) sendto(socket_, reply.data(), reply.size(), 0, generic, size);
    }
}

NtpServer::~NtpServer() {
    shutdown(socket_, SHUT_RDWR);  // wakes a waiting recvfrom, though it says that it can't
    // Joined before the close, so that the thread never reads from a descriptor that is closed or
    // already used for something else.
    serving_.join();
    close(socket_);
}

}  // namespace zarn::testing
