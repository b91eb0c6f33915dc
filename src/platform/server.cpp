#include "platform/server.h"

#include <grp.h>
#include <malloc.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/uio.h>

#include <algorithm>
#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/status.hpp>
#include <chrono>
#include <cstring>
#include <thread>

#include "platform/addresses.h"
#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/local_socket.h"
#include "platform/log.h"
#include "platform/text.h"

namespace zarn {
namespace {

namespace beast = boost::beast;
using beast::error_code;
using Name = beast::http::field;
using Refusal = beast::http::error;

constexpr size_t MOST_HEAD = 64 << 10;    // request line and headers; links carry long tokens
constexpr size_t IDLE_BUFFER = 4 << 10;   // what a sleeping connection keeps
constexpr size_t SHORT_REST = 256 << 10;  // of a body: worth reading to keep the connection
constexpr uint64_t PACKET = 64 << 10;     // no packet is larger
constexpr int LINGER = 30;                // seconds of silence that end a refused body
// Handlers render pages and read databases here. Pages that are never touched cost nothing, and
// below 2 MiB the kernel can't back a stack with one huge page.
constexpr size_t STACK = 1 << 20;

// One request as Beast takes it apart: first the head, then the chunks of its body.
class Parser : public beast::http::basic_parser<true> {
  public:
    Parser() {
        header_limit(MOST_HEAD);
        body_limit(boost::none);
    }

    RequestHead head;
    bool http_1_0 = false;
    bool expects_continue = false;

    // Where the bytes of the next chunk go.
    char* target = nullptr;
    size_t room = 0;
    size_t got = 0;

  private:
    void on_request_impl(beast::http::verb, beast::string_view method, beast::string_view target,
                         int version, error_code&) override {
        head.method = method;
        head.target = target;
        http_1_0 = version == 10;
    }

    // Whoever reads a request's length otherwise than the proxy in front would take a part of its
    // body for the next request. So only the plain forms pass.
    void on_field_impl(Name field, beast::string_view name, beast::string_view value,
                       error_code& error) override {
        if (head_done_) return;  // fields behind a chunked body
        bool digits = value.find_first_not_of("0123456789") == value.npos;
        if (field == Name::content_length && (!digits || has_length_))
            error = Refusal::bad_content_length;
        if (field == Name::transfer_encoding && (!beast::iequals(value, "chunked") || http_1_0))
            error = Refusal::bad_transfer_encoding;
        if (field == Name::host && has_host_) error = Refusal::bad_field;
        has_length_ |= field == Name::content_length;
        has_host_ |= field == Name::host;
        expects_continue |= field == Name::expect && beast::iequals(value, "100-continue");
        head.headers.add(name, value);
    }

    void on_header_impl(error_code& error) override {
        head_done_ = true;
        if (!has_host_ && !http_1_0) error = Refusal::bad_field;
    }

    size_t on_chunk_body_impl(uint64_t, beast::string_view piece, error_code&) override {
        got = std::min(room, piece.size());
        memcpy(target, piece.data(), got);
        return got;
    }

    void on_response_impl(int, beast::string_view, int, error_code&) override {}
    void on_body_init_impl(const boost::optional<uint64_t>&, error_code&) override {}
    size_t on_body_impl(beast::string_view piece, error_code&) override { return piece.size(); }
    void on_chunk_header_impl(uint64_t, beast::string_view, error_code&) override {}
    void on_finish_impl(error_code&) override {}

    bool head_done_ = false;
    bool has_length_ = false;
    bool has_host_ = false;
};

// The value that the proxy in front added: the last one.
std::string forwarded(const Headers& headers, std::string_view name) {
    std::string value;
    for (auto& [field, text] : headers.fields())
        if (beast::iequals(field, name)) value = trim(text.substr(text.rfind(',') + 1));
    return value;
}

// The host as the client sees it, with its port unless that is the scheme's own.
std::string visible_host(const RequestHead& head) {
    std::string host = forwarded(head.headers, "x-forwarded-host");
    if (host.empty()) host = head.headers.get("host", head.host);
    std::string port = forwarded(head.headers, "x-forwarded-port");
    size_t colon = host.ends_with(']') ? host.npos : host.rfind(':');
    if (!port.empty() && parse_int(port)) host = host.substr(0, colon) + ":" + port;
    std::string own = head.scheme == "https" ? ":443" : ":80";
    if (host.ends_with(own)) host.resize(host.size() - own.size());
    return host;
}

bool is_host(std::string_view host) {
    return std::ranges::all_of(host, [](unsigned char c) {
        return isalnum(c) || c == '.' || c == '-' || c == '_' || c == ':' || c == '[' || c == ']';
    });
}

std::string address_of(const sockaddr_storage& peer) {
    if (peer.ss_family == AF_UNIX) return "127.0.0.1";
    const std::string text = address_text(reinterpret_cast<const sockaddr*>(&peer));
    return text.starts_with("::ffff:") ? text.substr(7) : text;
}

void set_silence(int socket, int seconds) {
    timeval limit{seconds, 0};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

// As it comes, the allocator keeps up to 64 MB for each of 8 threads per processor, once they have made a
// large page.
void give_memory_back() {
    ::mallopt(M_MMAP_THRESHOLD, 1 << 20);
    ::mallopt(M_TRIM_THRESHOLD, 1 << 20);
}

class Connection {
  public:
    Connection(Fd socket, std::string peer, const ServerOptions& options)
        : socket_(std::move(socket)), peer_(std::move(peer)), options_(options) {}

    void serve() {
        while (answer_next()) continue;
    }

  private:
    // False when the connection has to end.
    bool answer_next() {
        if (begin_ == end_) {
            begin_ = end_ = 0;
            if (buffer_.size() > IDLE_BUFFER) std::vector<char>(IDLE_BUFFER).swap(buffer_);
        }
        parser_.emplace();
        if (int refused = read_head()) {
            if (refused > 0) refuse(refused);
            return false;
        }
        RequestHead& head = parser_->head;
        head.remote_addr = forwarded(head.headers, "x-forwarded-for");
        if (head.remote_addr.empty()) head.remote_addr = peer_;
        if (lower(forwarded(head.headers, "x-forwarded-proto")) == "https") head.scheme = "https";
        head.host = visible_host(head);
        if (!is_host(head.host)) return refuse(400);

        body_left_ = parser_->chunked() ? 1 : parser_->content_length().value_or(0);
        body_broken_ = false;
        keep_ = parser_->keep_alive();
        Request request(
            std::move(head), [this](char* buffer, size_t size) { return read_body(buffer, size); },
            [this] { return hung_up(); });
        RequestScope scope(request);
        int status = send(request, handle(request));
        if (options_.log) options_.log(request, status);
        if (!keep_ || body_broken_) {
            if (body_left_) linger();
            return false;
        }
        return pass_over_body();
    }

    // --- Reading ---

    std::string_view unread() const { return {buffer_.data() + begin_, end_ - begin_}; }

    bool fill() {
        if (begin_) memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
        end_ -= std::exchange(begin_, 0);
        if (end_ == buffer_.size()) buffer_.resize(buffer_.size() * 4);
        ssize_t got = recv(socket_.get(), buffer_.data() + end_, buffer_.size() - end_, 0);
        if (got > 0) end_ += size_t(got);
        return got > 0;
    }

    // 0 when a request has come, a status when it is refused, -1 when the client has gone.
    int read_head() {
        while (unread().empty() || unread() == "\r")
            if (!fill()) return -1;
        // Some clients end a body with a line break.
        while (unread().starts_with("\r\n")) begin_ += 2;
        while (!parser_->is_header_done()) {
            error_code error;
            begin_ += parser_->put(boost::asio::buffer(unread().data(), unread().size()), error);
            if (error == Refusal::header_limit) return 431;
            if (error && error != Refusal::need_more) return 400;
            if (error && !fill()) return -1;
        }
        return 0;
    }

    size_t read_body(char* target, size_t size) {
        if (body_broken_) fail(400);
        if (!body_left_ || !size) return 0;
        if (std::exchange(parser_->expects_continue, false) && unread().empty())
            send_all({"HTTP/1.1 100 Continue\r\n\r\n"});
        ssize_t got = parser_->chunked() ? read_chunk(target, size) : read_plain(target, size);
        if (got >= 0) return size_t(got);
        body_broken_ = true;
        fail(errno == EAGAIN ? 408 : 400);
    }

    ssize_t read_plain(char* target, size_t size) {
        size = size_t(std::min<uint64_t>(size, body_left_));
        ssize_t got = ssize_t(std::min(size, unread().size()));
        if (got) {
            memcpy(target, unread().data(), size_t(got));
            begin_ += size_t(got);
        } else {
            // Whole buffers: a fast upload would wake this thread for every few kilobytes.
            got = recv(socket_.get(), target, size, MSG_WAITALL);
            if (!got) errno = ECONNRESET;
            if (got <= 0) return -1;
        }
        body_left_ -= uint64_t(got);
        return got;
    }

    ssize_t read_chunk(char* target, size_t size) {
        parser_->target = target;
        parser_->room = size;
        parser_->got = 0;
        while (!parser_->got) {
            error_code error;
            begin_ += parser_->put(boost::asio::buffer(unread().data(), unread().size()), error);
            if (parser_->is_done()) {
                body_left_ = 0;
                return 0;
            }
            errno = EBADMSG;
            if (error && (error != Refusal::need_more || unread().size() >= MOST_HEAD)) return -1;
            if ((error || unread().empty()) && !parser_->got && !fill()) return -1;
        }
        return ssize_t(parser_->got);
    }

    // What a handler left of a short body stands before the next request.
    bool pass_over_body() {
        char piece[16 << 10];
        try {
            while (read_body(piece, sizeof piece)) continue;
            return true;
        } catch (const HttpError&) {
            return false;
        }
    }

    // Closing a socket with unread input resets the connection. A proxy in front reads the answer
    // only when it has sent the whole body, however long that takes, and would report a failure of
    // its own instead. So the client is told that no more comes, and what it still sends is thrown
    // away.
    void linger() {
        shutdown(socket_.get(), SHUT_WR);
        set_silence(socket_.get(), std::min(options_.silence, LINGER));
        std::vector<char> piece(SHORT_REST);
        while (recv(socket_.get(), piece.data(), piece.size(), 0) > 0) continue;
    }

    // --- Writing ---

    bool send_all(std::initializer_list<std::string_view> pieces, int flags = 0) {
        iovec parts[4];
        size_t count = 0;
        for (std::string_view piece : pieces)
            if (!piece.empty()) parts[count++] = {const_cast<char*>(piece.data()), piece.size()};
        msghdr message{};
        message.msg_iov = parts;
        message.msg_iovlen = count;
        while (message.msg_iovlen) {
            ssize_t sent = sendmsg(socket_.get(), &message, MSG_NOSIGNAL | flags);
            if (sent < 0 && errno == EINTR) continue;
            if (sent <= 0) return gone();
            while (message.msg_iovlen && size_t(sent) >= message.msg_iov->iov_len) {
                sent -= ssize_t(message.msg_iov->iov_len);
                message.msg_iov++;
                message.msg_iovlen--;
            }
            if (!message.msg_iovlen) break;
            message.msg_iov->iov_base = static_cast<char*>(message.msg_iov->iov_base) + sent;
            message.msg_iov->iov_len -= size_t(sent);
        }
        return true;
    }

    bool gone() {
        keep_ = false;
        body_broken_ = true;
        body_left_ = 0;  // nobody is there who could send it
        return false;
    }

    // Also decides whether the connection goes on: an unread body has to be worth waiting for.
    std::string head_of(const Response& response, std::optional<uint64_t> length) {
        bool long_rest = parser_->chunked() || body_left_ > SHORT_REST || parser_->expects_continue;
        if (body_broken_ || (body_left_ && long_rest)) keep_ = false;
        std::string text = "HTTP/1.1 " + std::to_string(response.status) + " ";
        text += beast::http::obsolete_reason(beast::http::int_to_status(unsigned(response.status)));
        text += "\r\nServer: " + options_.name + "\r\nDate: " + http_date(now()) + "\r\n";
        for (auto& [name, value] : response.headers.fields())
            if (!is_framing(name)) ((text += name) += ": ") += value + "\r\n";
        if (may_have_body(response.status)) {
            if (length)
                text += "Content-Length: " + std::to_string(*length) + "\r\n";
            else if (!parser_->http_1_0)
                text += "Transfer-Encoding: chunked\r\n";
            else
                keep_ = false;  // the end of the connection ends the answer
        }
        if (!keep_)
            text += "Connection: close\r\n";
        else if (parser_->http_1_0)
            text += "Connection: keep-alive\r\n";
        return text + "\r\n";
    }

    static bool is_framing(std::string_view name) {
        return beast::iequals(name, "content-length") || beast::iequals(name, "connection") ||
               beast::iequals(name, "transfer-encoding");
    }

    static bool may_have_body(int status) { return status != 204 && status != 304; }

    Response handle(Request& request) {
        try {
            return options_.handle(request);
        } catch (...) {
            log_exception("unhandled error in %s", request.endpoint);
            return text_response("Internal Server Error", "text/plain", 500);
        }
    }

    // Returns the status that went out.
    int send(const Request& request, const Response& response) {
        bool bare = request.method == "HEAD" || !may_have_body(response.status);
        if (auto* text = std::get_if<std::string>(&response.body)) {
            send_all({head_of(response, text->size()), bare ? "" : std::string_view(*text)});
        } else if (auto* slice = std::get_if<FileSlice>(&response.body)) {
            const bool filled = !bare && slice->length;
            // Where many packets leave, all of them are full; the rest goes at once when it ends.
            const bool many = filled && slice->length > PACKET;
            if (many) cork(true);
            if (send_all({head_of(response, slice->length)}, filled ? MSG_MORE : 0) && filled)
                send_slice(*slice);
            if (many) cork(false);
        } else {
            auto& stream = std::get<Stream>(response.body);
            if (bare)
                send_all({head_of(response, stream.length)});
            else if (!send_stream(request, response, stream))
                return send(request, text_response("Internal Server Error", "text/plain", 500));
        }
        return response.status;
    }

    void cork(int on) { setsockopt(socket_.get(), IPPROTO_TCP, TCP_CORK, &on, sizeof on); }

    void send_slice(const FileSlice& slice) {
        off_t offset = off_t(slice.offset);
        for (uint64_t left = slice.length; left;) {
            size_t size = size_t(std::min<uint64_t>(left, 1 << 30));
            ssize_t sent = sendfile(socket_.get(), slice.file->get(), &offset, size);
            if (sent < 0 && errno == EINTR) continue;
            if (sent <= 0) {  // also when the file has become shorter
                gone();
                return;
            }
            left -= uint64_t(sent);
        }
    }

    // The head leaves with the first piece. False when the stream failed before that: the client
    // can still be told. Later it only sees that the answer breaks off.
    bool send_stream(const Request& request, const Response& response, const Stream& stream) {
        std::string head = head_of(response, stream.length);
        bool chunked = !stream.length && !parser_->http_1_0;
        uint64_t written = 0;
        bool alive = true;
        auto write = [&](std::string_view piece) {
            if (!alive) return false;
            if (piece.empty()) return alive = !hung_up();
            written += piece.size();
            if (stream.length && written > *stream.length)
                throw std::length_error("answer longer than announced");
            std::string size = chunked ? format("%x\r\n", piece.size()) : "";
            alive = send_all({head, size, piece, chunked ? "\r\n" : ""});
            head.clear();
            return alive;
        };
        try {
            stream.produce(write);
            if (alive && stream.length && written != *stream.length)
                throw std::length_error("answer shorter than announced");
            if (alive) send_all({head, chunked ? "0\r\n\r\n" : ""});
            return true;
        } catch (...) {
            keep_ = false;
            if (alive) log_exception("answer of %s broke off", request.endpoint);
            return !alive || head.empty();
        }
    }

    bool hung_up() {
        pollfd state{socket_.get(), POLLRDHUP, 0};
        return poll(&state, 1, 0) > 0;
    }

    bool refuse(int status) {
        keep_ = false;
        Response response = text_response(format("%d\n", status), "text/plain", status);
        send(Request({}), response);
        linger();
        return false;
    }

    const Fd socket_;
    const std::string peer_;
    const ServerOptions& options_;
    std::vector<char> buffer_ = std::vector<char>(IDLE_BUFFER);
    size_t begin_ = 0;  // what has come and isn't read yet
    size_t end_ = 0;
    std::optional<Parser> parser_;
    uint64_t body_left_ = 0;  // of a chunked body: whether anything is left
    bool body_broken_ = false;
    bool keep_ = false;
};

Fd listen_on(const std::string& host, int port) {
    addrinfo hints{};
    hints.ai_flags = AI_PASSIVE;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    std::string place = host + ":" + std::to_string(port);
    if (port < 0 || port > 65535) throw OsError(EINVAL, place);
    if (getaddrinfo(host.empty() ? nullptr : host.c_str(), std::to_string(port).c_str(), &hints,
                    &found))
        throw OsError(EADDRNOTAVAIL, place);
    std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> address(found, freeaddrinfo);
    Fd socket(::socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    int on = 1;
    setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (!socket || bind(socket.get(), found->ai_addr, found->ai_addrlen) ||
        listen(socket.get(), SOMAXCONN))
        throw_errno(place);
    return socket;
}

Fd listen_for_proxy(const std::string& path) {
    Fd socket = listen_at(path);
    const group* proxy = getgrnam("www-data");
    if (proxy && (chown(path.c_str(), uid_t(-1), proxy->gr_gid) || chmod(path.c_str(), 0660)))
        throw_errno(path);
    return socket;
}

void* run_connection(void* argument) {
    std::unique_ptr<Connection> connection(static_cast<Connection*>(argument));
    pthread_setname_np(pthread_self(), "http");
    try {
        connection->serve();
    } catch (...) {
        log_exception("connection ended");
    }
    return nullptr;
}

[[noreturn]] void take_connections(const Fd& listener, const ServerOptions& options) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, STACK);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    while (true) {
        sockaddr_storage peer{};
        socklen_t size = sizeof peer;
        Fd socket(accept4(listener.get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC));
        int error = errno;
        pthread_t thread;
        if (socket) {
            set_silence(socket.get(), options.silence);
            int on = 1;
            setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            auto connection =
                std::make_unique<Connection>(std::move(socket), address_of(peer), options);
            error = pthread_create(&thread, &attributes, run_connection, connection.get());
            if (!error) connection.release();
        }
        if (!error || error == EINTR || error == ECONNABORTED) continue;
        log_error("can't take a connection: %s", OsError(error));
        // Out of descriptors or threads: some will be free again.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
    }
}

}  // namespace

void serve(const ServerOptions& options) {
    give_memory_back();
    signal(SIGPIPE, SIG_IGN);  // sendfile() to a client that has gone
    const Fd port = listen_on(options.host, options.port);
    if (!options.socket.empty())
        std::thread([&options, socket = listen_for_proxy(options.socket)] {
            take_connections(socket, options);
        }).detach();
    take_connections(port, options);
}

}  // namespace zarn
