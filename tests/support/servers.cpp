/*
 * Lets a test play the far side of a network protocol, in plain text or TLS and on any address.
 * TestServer hands each accepted socket as a Connection to the test's own function, on a thread
 * apart, and its destructor waits for them all. Connection reads through one buffer, so lines and
 * counted bytes can be mixed. identity_for makes a certificate for start_tls, which
 * on_private_network can put in place of the system's trusted ones.
 */
#include "support/servers.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sched.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <stdexcept>

#include "platform/errors.h"

namespace zarn::testing {
namespace {

void must(bool done, const char* what) {
    if (!done) throw std::runtime_error(std::string("test server: ") + what);
}

// BIO_get_mem_data points into the BIO's own memory, so the text is copied into the result before
// `memory` frees it.
std::string pem(const std::function<int(BIO*)>& write) {
    std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
    must(write(memory.get()) == 1, "PEM");
    char* data = nullptr;
    long size = BIO_get_mem_data(memory.get(), &data);
    return {data, size_t(size)};
}

sockaddr_in socket_address(const std::string& address) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    must(inet_pton(AF_INET, address.c_str(), &result.sin_addr) == 1, "address");
    return result;
}

// Gives `lo` the addresses, each under a label of its own, without the `ip` program.
void set_addresses(const std::vector<std::string>& addresses) {
    int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    for (size_t i = 0; i < addresses.size(); i++) {
        ifreq wanted{};
        // Setting an address replaces the one that the label had, so the first goes to "lo" and
        // the next ones to "lo:1", "lo:2" and so on.
        std::snprintf(wanted.ifr_name, sizeof wanted.ifr_name, i ? "lo:%zu" : "lo", i);
        auto address = socket_address(addresses[i]);
        std::memcpy(&wanted.ifr_addr, &address, sizeof address);
        if (ioctl(fd, SIOCSIFADDR, &wanted) != 0) throw_errno(addresses[i]);
        wanted.ifr_flags = IFF_UP | IFF_RUNNING;
        if (ioctl(fd, SIOCSIFFLAGS, &wanted) != 0) throw_errno(addresses[i]);
    }
    close(fd);
}

// Covers a file with another text, for this thread's mount namespace alone.
void cover(const char* path, const std::string& text) {
    char name[] = "/tmp/zarn-cover-XXXXXX";
    int fd = mkstemp(name);
    if (fd < 0) throw_errno(name);
    close(fd);
    // The unnamed stream closes at the end of this statement, so the text is in the file before
    // the mount shows it.
    std::ofstream(name) << text;
    bool covered = mount(name, path, nullptr, MS_BIND, nullptr) == 0;
    unlink(name);
    if (!covered) throw_errno(path);
}

}  // namespace

// Subject and issuer are the same name and the signature is by the certificate's own key, so a
// client accepts it once this very certificate is among those it trusts. Signing comes last,
// because it covers the fields set before.
Identity identity_for(const std::string& host) {
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509* x = certificate.get();
    X509_set_version(x, X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(x), 1);
    X509_gmtime_adj(X509_getm_notBefore(x), -3600);
    X509_gmtime_adj(X509_getm_notAfter(x), 24 * 3600);
    X509_set_pubkey(x, key.get());
    auto* name = X509_get_subject_name(x);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(host.c_str()), -1, -1, 0);
    X509_set_issuer_name(x, name);
    // Clients compare the host with the alternative name; CA:TRUE lets the certificate stand as
    // its own issuer.
    for (auto& [kind, value] : {std::pair{NID_subject_alt_name, "DNS:" + host},
                                std::pair{NID_basic_constraints, std::string("CA:TRUE")}}) {
        std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
            X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str()), X509_EXTENSION_free);
        must(extension && X509_add_ext(x, extension.get(), -1) == 1, "certificate extension");
    }
    must(X509_sign(x, key.get(), EVP_sha256()) > 0, "certificate");
    return {pem([&](BIO* out) { return PEM_write_bio_X509(out, x); }), pem([&](BIO* out) {
                return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr,
                                                nullptr);
            })};
}

Connection::Connection(int fd) : fd_(fd) {}
Connection::~Connection() {
    if (tls_) SSL_shutdown(tls_.get());
}

void Connection::hang_up() {
    shutdown(fd_, SHUT_RDWR);
}

void Connection::fill() {
    char buffer[65536];
    ssize_t size =
        tls_ ? SSL_read(tls_.get(), buffer, sizeof buffer) : ::recv(fd_, buffer, sizeof buffer, 0);
    must(size > 0, "the client has gone");
    unread_.append(buffer, size_t(size));
}

std::string Connection::line() {
    size_t end;
    while ((end = unread_.find('\n')) == unread_.npos) fill();
    std::string line = read(end + 1);
    // From "HELO a\r\nrest", `end` is 7, read(8) takes the line with its break and this leaves
    // "HELO a", while "rest" waits in unread_. A line of nothing but a break becomes "", as npos +
    // 1 is 0.
    line.erase(line.find_last_not_of("\r\n") + 1);
    return line;
}

std::string Connection::read(size_t size) {
    while (unread_.size() < size) fill();
    std::string result = unread_.substr(0, size);
    unread_.erase(0, size);
    return result;
}

void Connection::write(std::string_view text) {
    while (!text.empty()) {
        ssize_t size = tls_ ? SSL_write(tls_.get(), text.data(), int(text.size()))
                            : ::send(fd_, text.data(), text.size(), MSG_NOSIGNAL);
        must(size > 0, "the client has gone");
        text.remove_prefix(size_t(size));
    }
}

// Takes the server's part of the handshake on the socket in use, so a protocol can begin in plain
// text and switch. Afterwards fill and write go through TLS by themselves, since both look at
// tls_.
void Connection::start_tls(const Identity& identity) {
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_server_method()),
                                                              SSL_CTX_free);
    auto read = [](const std::string& text) {
        return std::unique_ptr<BIO, decltype(&BIO_free)>(
            BIO_new_mem_buf(text.data(), int(text.size())), BIO_free);
    };
    std::unique_ptr<X509, decltype(&X509_free)> certificate(
        PEM_read_bio_X509(read(identity.certificate).get(), nullptr, nullptr, nullptr), X509_free);
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        PEM_read_bio_PrivateKey(read(identity.key).get(), nullptr, nullptr, nullptr),
        EVP_PKEY_free);
    SSL_CTX_use_certificate(context.get(), certificate.get());
    SSL_CTX_use_PrivateKey(context.get(), key.get());
    // The SSL object keeps its context alive, and that keeps certificate and key, so the locals
    // may go. The deleter is given here because the header only declares ssl_st.
    tls_.reset(SSL_new(context.get()), SSL_free);
    SSL_set_fd(tls_.get(), fd_);
    must(SSL_accept(tls_.get()) == 1, "TLS refused");
}

Connection connect_to(int port) {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = socket_address("127.0.0.1");
    address.sin_port = htons(uint16_t(port));
    must(::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connect");
    return Connection(socket);
}

TestServer::TestServer(Serve serve, const std::string& address, int port)
    : serve_(std::move(serve)), listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    signal(SIGPIPE, SIG_IGN);  // clients may go while TLS writes to them
    auto where = socket_address(address);
    where.sin_port = htons(uint16_t(port));
    const int yes = 1;  // a test before may have used the same port
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    auto* generic = reinterpret_cast<sockaddr*>(&where);
    socklen_t size = sizeof where;
    // With port 0 the system picks a free one, which getsockname writes back into `where`.
    if (bind(listener_, generic, size) != 0 || listen(listener_, 16) != 0 ||
        getsockname(listener_, generic, &size) != 0)
        throw_errno(address);
    port_ = ntohs(where.sin_port);
    accepting_ = std::thread([this] { accept_all(); });
}

void TestServer::accept_all() {
    for (int fd; (fd = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        std::lock_guard guard(lock_);
        open_.push_back(fd);
        threads_.emplace_back([this, fd] {
            try {
                Connection connection(fd);
                serve_(connection);
            } catch (const std::exception&) {  // the client sees a connection that ends
            }
            std::lock_guard guard(lock_);
            // Forgetting and closing happen under one lock; otherwise the destructor could shut
            // down a number that the system has already given to another file.
            std::erase(open_, fd);
            close(fd);
        });
    }
}

// The order matters: the shutdown wakes accept4, and once accepting_ has ended no thread or socket
// can be added. Cutting the open sockets then frees threads that wait for a client. They are
// joined without the lock, because each needs it to finish.
TestServer::~TestServer() {
    shutdown(listener_, SHUT_RDWR);
    accepting_.join();
    close(listener_);
    {
        std::lock_guard guard(lock_);
        for (int fd : open_) shutdown(fd, SHUT_RDWR);
    }
    for (auto& thread : threads_) thread.join();
}

// unshare moves only the calling thread, so a fresh one goes into the new namespaces and the rest
// of the process stays outside. What the work throws is carried back over the join.
bool on_private_network(const PrivateNetwork& network, const std::function<void()>& work) {
    bool allowed = false;
    std::exception_ptr thrown;
    std::thread([&] {
        // Without MS_PRIVATE the files that cover() mounts could spread to the system's own
        // namespace.
        allowed = unshare(CLONE_NEWNS | CLONE_NEWNET) == 0 &&
                  mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
        if (!allowed) return;
        try {
            auto addresses = network.addresses;
            addresses.insert(addresses.begin(), "127.0.0.1");
            set_addresses(addresses);
            if (!network.hosts.empty()) cover("/etc/hosts", network.hosts);
            if (!network.resolver.empty()) cover("/etc/resolv.conf", network.resolver);
            if (!network.trusted.empty())
                cover("/etc/ssl/certs/ca-certificates.crt", network.trusted);
            work();
        } catch (...) {
            thrown = std::current_exception();
        }
    }).join();
    if (thrown) std::rethrow_exception(thrown);
    return allowed;
}

}  // namespace zarn::testing
