#include "platform/local_socket.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "platform/errors.h"

namespace zarn {
namespace {

sockaddr_un address_of(const std::string& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path) throw OsError(ENAMETOOLONG, path);
    path.copy(address.sun_path, path.size());
    return address;
}

Fd new_socket() {
    Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) throw_errno();
    return socket;
}

}  // namespace

Fd listen_at(const std::string& path) {
    const sockaddr_un address = address_of(path);
    Fd socket = new_socket();
    ::unlink(path.c_str());  // of the last run
    if (::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ||
        ::chmod(path.c_str(), 0600) || ::listen(socket.get(), SOMAXCONN))
        throw_errno(path);
    return socket;
}

Fd connect_to(const std::string& path) {
    const sockaddr_un address = address_of(path);
    Fd socket = new_socket();
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address))
        throw_errno(path);
    return socket;
}

}  // namespace zarn
