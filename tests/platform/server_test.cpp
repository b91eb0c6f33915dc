/*
 * Tests the HTTP server over real sockets, byte by byte. The first Client starts a single server
 * in a detached thread, listening on a free loopback port and on a socket file, and all tests
 * share it together with its short limit on silence. answer() picks by path how a handler behaves:
 * reading the body, ignoring it, streaming, or failing halfway. Clients write raw requests and the
 * tests compare raw replies, so the framing itself is under test. saw_client_go brings news from
 * the streaming handlers back to the test that waits for it.
 */
#include "platform/server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

// This is 5368709120 bytes, more than 32 bits can hold, so an offset or length cut to 32 bits
// would show.
constexpr uint64_t HUGE = 5ull << 30;
constexpr const char* FILE_OF_PROXY = "/run/server-test.sock";
// Atomic because a handler sets it in a thread of the server while the test polls it.
std::atomic<bool> saw_client_go = false;

// What the handlers of this test's server answer, by path.
Response answer(Request& request) {
    if (request.path == "/read") return text_response(request.text(1ull << 30), "text/plain");
    if (request.path == "/size")
        return text_response(std::to_string(request.text(1ull << 30).size()), "text/plain");
    // Answers without touching the body, which the tests of unread bodies rely on.
    if (request.path == "/refuse") return Response("no", 413);
    if (request.path == "/who")
        return text_response(
            request.remote_addr + " " + request.root_url() + " " + request.host_name(),
            "text/plain");
    if (request.path == "/cookies") {
        Response response = empty_response();
        set_cookie(response, "a", "1");
        set_cookie(response, "b", "2");
        return response;
    }
    if (request.path == "/huge") {
        char name[] = "/tmp/server-test-XXXXXX";
        Fd file(mkstemp(name));
        // The file lives on without a name until its descriptor is closed, so nothing is left in
        // /tmp.
        unlink(name);
        // Only the length is set, so the file takes hardly any disk space and reads as zeros.
        EXPECT_EQ(ftruncate(file.get(), HUGE), 0);
        // The last three bytes differ from the zeros before them, so a reply shows whether it
        // reached the true end of the file.
        EXPECT_EQ(pwrite(file.get(), "end", 3, HUGE - 3), 3);
        return send_file(std::move(file), {.name = "huge.bin"});
    }
    // Puts a producer in place of the text body. With a length the server can announce the size
    // beforehand; without one it has to send chunks, or close the connection to mark the end.
    auto stream = [&](std::optional<uint64_t> length, std::function<void(const Writer&)> produce) {
        Response response = text_response("", "text/plain");
        response.body = Stream{std::move(produce), length};
        return response;
    };
    // The empty write in the middle must send nothing: a chunk of size 0 would end the body before
    // "two".
    if (request.path == "/stream")
        return stream({}, [](auto& write) { write("one"), write(""), write("two"); });
    if (request.path == "/known") return stream(6, [](auto& write) { write("one"), write("two"); });
    if (request.path == "/empty") return stream({}, [](auto&) {});
    if (request.path == "/fail-first") return stream({}, [](auto&) { throw ValueError("bad"); });
    if (request.path == "/fail-later")
        return stream({}, [](auto& write) {
            write("one");
            throw ValueError("bad");
        });
    // Promises six bytes and writes three.
    if (request.path == "/short") return stream(6, [](auto& write) { write("one"); });
    // Promises two bytes; the second write would make it three.
    if (request.path == "/long") return stream(2, [](auto& write) { write("o"), write("ne"); });
    // write() returns false once the client has gone, and nothing else ends this loop.
    if (request.path == "/endless")
        return stream({}, [](auto& write) {
            while (write("x")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
            saw_client_go = true;
        });
    // After the first byte only empty writes follow. They send nothing, yet they must still notice
    // that the client has gone.
    if (request.path == "/waiting")
        return stream({}, [](auto& write) {
            write("x");
            while (write("")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
            saw_client_go = true;
        });
    // Names the request in the answer, so a test can tell which of several requests got this
    // reply.
    return text_response(request.method + " " + request.path, "text/plain");
}

sockaddr_in local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(uint16_t(port));
    return address;
}

// Binding to port 0 lets the kernel choose, and getsockname tells what it chose. The probe closes
// on return, which leaves the port to the server.
int free_port() {
    Fd probe(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = local(0);
    socklen_t size = sizeof address;
    bind(probe.get(), reinterpret_cast<sockaddr*>(&address), size);
    getsockname(probe.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

// A raw connection to the one server of this program.
class Client {
  public:
    Client() : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
        // Asking for the port starts the server if this is the first client.
        sockaddr_in address = local(server_port());
        reach(reinterpret_cast<sockaddr*>(&address), sizeof address);
    }
    explicit Client(const sockaddr_un& file) : socket_(socket(AF_UNIX, SOCK_STREAM, 0)) {
        // Called only for its effect: without it the server might not be running yet, and there
        // would be no socket file to reach.
        server_port();
        reach(reinterpret_cast<const sockaddr*>(&file), sizeof file);
    }

    // One call may take only part of the text, hence the loop. If the server has closed, the rest
    // is dropped quietly, since many tests expect just that; MSG_NOSIGNAL keeps the closed
    // connection from killing the program by SIGPIPE.
    Client& send(std::string_view text) {
        while (!text.empty()) {
            ssize_t sent = ::send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
            if (sent <= 0) break;
            text.remove_prefix(size_t(sent));
        }
        return *this;
    }

    // Closes only the sending half: the server sees the end of the input, and its reply can still
    // be read.
    Client& hang_up() {
        shutdown(socket_.get(), SHUT_WR);
        return *this;
    }

    // What comes until the text ends like that, or, without an end, until the server closes.
    std::string read(std::string_view end = "") {
        std::string text;
        char piece[65536];
        // The end is compared after each piece with all the text so far. Bytes that follow it in
        // the same piece keep the loop waiting, so the end must be the last thing the server sends
        // for now.
        while (end.empty() || !text.ends_with(end)) {
            ssize_t got = recv(socket_.get(), piece, sizeof piece, 0);
            // Leaves a mark in the text, so a reset or a timeout can't pass for an orderly close.
            if (got < 0) text += "<reset or silent>";
            if (got <= 0) break;
            text.append(piece, size_t(got));
        }
        return text;
    }

  private:
    void reach(const sockaddr* address, socklen_t size) {
        // The server's thread may not be listening yet, so a failed attempt is repeated.
        while (connect(socket_.get(), address, size))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        // After 20 seconds without a byte recv gives up, and a server that hangs fails the test
        // instead of stopping the run.
        timeval limit{20, 0};
        setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    }

    static int server_port() {
        // A static local is initialised once, so later clients find the same server.
        static const int port = start_server();
        return port;
    }

    static int start_server() {
        // Static because the detached thread goes on using the options after this function has
        // returned.
        static ServerOptions options{
            .port = free_port(), .socket = FILE_OF_PROXY, .name = "ZarnStorage ", .silence = 1};
        // The server has to replace whatever already stands at this path. The descriptor is a
        // temporary and closes at once.
        Fd(open(FILE_OF_PROXY, O_CREAT | O_WRONLY, 0666));  // a killed one leaves it behind
        // Reading a body can throw an HttpError; its status becomes the status of the reply.
        options.handle = [](Request& request) {
            try {
                return answer(request);
            } catch (const HttpError& error) {
                return Response("error", error.status);
            }
        };
        std::thread([] { serve(options); }).detach();
        return options.port;
    }

    Fd socket_;
};

// Reads until the server closes, so the text should ask for that with "Connection: close" or give
// the server another reason to hang up.
std::string talk(std::string_view text) {
    return Client().send(text).read();
}

std::string get(const std::string& path, const std::string& headers = "",
                const std::string& version = "1.1") {
    return talk("GET " + path + " HTTP/" + version + "\r\nHost: box\r\nConnection: close\r\n" +
                headers + "\r\n");
}

// Anything that doesn't start like a reply gives 0, which no test expects.
int status(std::string_view reply) {
    return reply.starts_with("HTTP/1.1 ") ? atoi(std::string(reply.substr(9, 3)).c_str()) : 0;
}

// Chunk sizes are left in the body, so tests can check them too.
std::string body(const std::string& reply) {
    size_t end = reply.find("\r\n\r\n");
    return end == reply.npos ? "" : reply.substr(end + 4);
}

// All requests go out at once. The 37 bytes announced for /other are exactly the request for
// /smuggled; the handler doesn't read them, so the server has to skip them. A blank line after the
// first body, a chunk extension and a trailer must not upset the order, and /never comes after a
// close.
TEST(Server, AnswersRequestsOfOneConnectionInOrder) {
    std::string reply = talk(
        "POST /read HTTP/1.1\r\nHost: box\r\nContent-Length: 3\r\n\r\none\r\n"
        "POST /other HTTP/1.1\r\nHost: box\r\nContent-Length: 37\r\n\r\n"
        "GET /smuggled HTTP/1.1\r\nHost: box\r\n\r\n"
        "POST /read HTTP/1.1\r\nHost: box\r\nTransfer-Encoding: "
        "chunked\r\n\r\n3;x=y\r\ntwo\r\n0\r\nX: y\r\n\r\n"
        "HEAD /read HTTP/1.1\r\nHost: box\r\n\r\n"
        "GET /last HTTP/1.1\r\nHost: box\r\nConnection: close\r\n\r\nGET /never HTTP/1.1\r\nHost: "
        "box\r\n\r\n");
    size_t at = 0;
    // Each search starts where the last match was, which checks the order. The reply to HEAD has
    // no body, so its empty line is followed directly by the next status line.
    for (std::string expected :
         {"\r\n\r\none", "POST /other", "\r\n\r\ntwo", "\r\n\r\nHTTP/1.1", "\r\n\r\nGET /last"}) {
        at = reply.find(expected, at);
        ASSERT_NE(at, reply.npos) << expected << "\n" << reply;
    }
    EXPECT_TRUE(reply.ends_with("GET /last"));
    EXPECT_EQ(reply.find("smuggled"), reply.npos) << "an unread body is no request";
}

TEST(Server, NamesItselfAndKeepsHeadersApart) {
    std::string reply = get("/cookies");
    // The blank at the end belongs to the name and is sent as given.
    EXPECT_NE(reply.find("\r\nServer: ZarnStorage \r\n"), reply.npos);
    // Each cookie needs a header line of its own, since cookies can't be joined by commas.
    EXPECT_NE(reply.find("\r\nSet-Cookie: a=1; "), reply.npos);
    EXPECT_NE(reply.find("\r\nSet-Cookie: b=2; "), reply.npos);
    EXPECT_EQ(reply.find("Content-Length"), reply.npos);  // of a 204
}

TEST(Server, TakesLongRequestLines) {
    std::string path = "/" + std::string(20000, 'x');
    // 20000 bytes must pass whole, while 100000 are refused with 431, so the limit lies somewhere
    // between.
    EXPECT_EQ(body(get(path)), "GET " + path);
    EXPECT_EQ(status(get("/" + std::string(100000, 'x'))), 431);
}

// If the server and a proxy disagree on where a request ends, the rest of one request can pass for
// another. So double or odd lengths, a length beside chunks, blanks before a colon, and broken
// request lines or hosts all get a 400. The last text contains zero bytes, hence its explicit
// length of 11.
TEST(Server, RefusesWhatAProxyCouldReadOtherwise) {
    std::string head = "POST /read HTTP/1.1\r\nHost: box\r\n";
    for (std::string text :
         {head + "Content-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
          head + "Transfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n0\r\n\r\n",
          head + "Content-Length: 3\r\nContent-Length: 3\r\n\r\nabc",
          head + "Content-Length: 3\r\nContent-Length: 4\r\n\r\nabcd",
          head + "Content-Length: 3, 3\r\n\r\nabc",
          head + "Content-Length: +3\r\n\r\nabc",
          head + "Content-Length: -1\r\n\r\n",
          head + "Content-Length:\r\n\r\n",
          head + "Content-Length: 99999999999999999999999\r\n\r\n",
          head + "Content-Length: 0x3\r\n\r\nabc",
          head + "Transfer-Encoding: gzip\r\n\r\n",
          head + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n",
          head + "Transfer-Encoding: chunked\r\nTransfer-Encoding: identity\r\n\r\n0\r\n\r\n",
          head + "Transfer-Encoding : chunked\r\n\r\n0\r\n\r\n",
          head + "Content-Length : 3\r\n\r\nabc",
          std::string("POST /read HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n"),
          head + "Host: other\r\n\r\n",
          std::string("GET / HTTP/1.1\r\n\r\n"),
          std::string("GET / HTTP/1.1\r\nHost: a/b<c>\r\n\r\n"),
          std::string("GET /\r\n\r\n"),
          std::string("GET / HTTP/2.0\r\nHost: box\r\n\r\n"),
          std::string("G\x01T / HTTP/1.1\r\nHost: box\r\n\r\n"),
          std::string("GET /a b HTTP/1.1\r\nHost: box\r\n\r\n"),
          head + "no colon\r\n\r\n",
          head + "X: a\x01z\r\n\r\n",
          std::string("\x16\x03\x01\x02\x00\x01\x00\x01\xfc\x03\x03", 11) + "\r\n\r\n"}) {
        // Each text is followed by a proper request. It must stay unanswered, because after a 400
        // nobody knows where the next request begins.
        std::string reply = talk(text + "GET /smuggled HTTP/1.1\r\nHost: box\r\n\r\n");
        EXPECT_EQ(status(reply), 400) << text;
        EXPECT_EQ(reply.find("smuggled"), reply.npos) << text;
    }
}

TEST(Server, AsksForABodyOnlyWhenItIsRead) {
    std::string head =
        " HTTP/1.1\r\nHost: box\r\nContent-Length: 3\r\nExpect: 100-continue\r\n\r\n";
    Client reading;
    // Nothing of the body has been sent yet, so this interim answer can only come from the
    // handler's wish to read.
    EXPECT_EQ(reading.send("POST /read" + head).read("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    EXPECT_EQ(body(reading.send("abc").read("abc")), "abc");

    // The first status line is already the 413, so no "100 Continue" went before it. The
    // connection has to close, as the server can't know whether the client will still send the
    // three bytes.
    std::string refused = Client().send("POST /refuse" + head).read();
    EXPECT_EQ(status(refused), 413);
    EXPECT_NE(refused.find("Connection: close"), refused.npos);
}

// A TCP socket closed with unread input resets the connection, and the client may lose an answer
// already on its way. The server therefore has to take in the rest of the body before it closes.
TEST(Server, DeliversAnAnswerThatLeavesALongBodyUnread) {
    Client client;
    std::thread sender([&] {
        client.send("POST /refuse HTTP/1.1\r\nHost: box\r\nContent-Length: 100000000\r\n\r\n");
        client.send(std::string(100000000, 'x'));
        client.send("GET /smuggled HTTP/1.1\r\nHost: box\r\n\r\n");
    });
    sender.join();  // reads only when everything is sent, as some proxies do
    std::string reply = client.read();
    EXPECT_EQ(status(reply), 413);
    // The reply ends with the text of the refusal, so nothing answered the request sent after the
    // body.
    EXPECT_TRUE(reply.ends_with("\r\n\r\nno")) << reply;
}

TEST(Server, ReadsChunkedBodiesWhole) {
    std::string text;
    size_t size = 0;
    // The sizes run from a single byte to more than one read is likely to bring, and add up to
    // 374100, which the handler must count.
    for (size_t chunk : {1, 70000, 3, 300000, 4096}) {
        text += format("%x\r\n", chunk) + std::string(chunk, 'x') + "\r\n";
        size += chunk;
    }
    std::string head =
        "POST /size HTTP/1.1\r\nHost: box\r\nConnection: close\r\nTransfer-Encoding: "
        "chunked\r\n\r\n";
    EXPECT_EQ(body(talk(head + text + "0\r\n\r\n")), std::to_string(size));
    // The chunk announces 3 bytes, so a line end has to follow "abc", and "XYZ" is an error.
    EXPECT_EQ(status(talk(head + "3\r\nabcXYZ\r\n")), 400);
    EXPECT_EQ(status(talk(head + "zz\r\nabc\r\n0\r\n\r\n")), 400);
    // A size line that never ends is refused and not collected without limit.
    EXPECT_EQ(status(talk(head + "1;" + std::string(100000, 'x'))), 400);
}

// The client hangs up in the middle of a body, before its first byte, or after a whole chunk but
// without the closing chunk of size 0. The handler must get an error each time and not the part
// that came.
TEST(Server, NeverPassesOffHalfABodyAsWhole) {
    const std::string head = "POST /read HTTP/1.1\r\nHost: box\r\n";
    for (const char* half : {"Content-Length: 5\r\n\r\nab", "Content-Length: 5\r\n\r\n",
                             "Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n"})
        EXPECT_EQ(status(Client().send(head + half).hang_up().read()), 400) << half;
}

TEST(Server, GivesUpOnSilenceAndNotOnSlowness) {
    std::string head =
        "POST /read HTTP/1.1\r\nHost: box\r\nConnection: close\r\nContent-Length: 5\r\n\r\n";
    // Three of the five bytes never come, and the client stays connected without a word.
    EXPECT_EQ(status(Client().send(head + "ab").read()), 408);
    Client slow;
    slow.send(head);
    // Five pauses of 400 milliseconds make two seconds in all, longer than the limit on silence,
    // but each byte starts the wait afresh.
    for (char c : std::string("abcde")) {
        std::this_thread::sleep_for(std::chrono::milliseconds(400));
        slow.send({&c, 1});
    }
    EXPECT_EQ(body(slow.read()), "abcde");
}

TEST(Server, GivesUpOnClientsThatStopReading) {
    Client stalled;
    stalled.send("GET /huge HTTP/1.1\r\nHost: box\r\nRange: bytes=0-199999999\r\n\r\n");
    // Meanwhile the buffers between both sides fill up and the server can't go on sending. It must
    // give up within this time; a server that waited would still deliver all 200000000 bytes to
    // the read below.
    std::this_thread::sleep_for(std::chrono::seconds(5));
    EXPECT_LT(stalled.read().size(), 200000000u);
}

TEST(Server, StreamsAndNeverPassesOffABrokenAnswerAsWhole) {
    EXPECT_EQ(body(get("/stream")), "3\r\none\r\n3\r\ntwo\r\n0\r\n\r\n");
    // HTTP/1.0 knows no chunks, so the close of the connection marks the end.
    EXPECT_EQ(body(get("/stream", "", "1.0")), "onetwo");
    EXPECT_EQ(body(get("/known")), "onetwo");
    EXPECT_EQ(body(get("/empty")), "0\r\n\r\n");
    // Nothing has been sent when the producer fails, so the status can still become 500.
    EXPECT_EQ(status(get("/fail-first")), 500);
    // The 200 is already out. The missing closing chunk is what tells the client that the answer
    // is broken.
    EXPECT_EQ(body(get("/fail-later")), "3\r\none\r\n");
    // The client was promised six bytes and gets three before the close, so it can see the gap.
    EXPECT_EQ(body(get("/short")), "one");
    // A write that would go past the promised length is held back whole, not cut: "o" is sent and
    // nothing of "ne".
    EXPECT_EQ(body(get("/long")), "o");
}

TEST(Server, TellsAStreamThatItsClientHasGone) {
    for (const char* path : {"/endless", "/waiting"}) {
        // Reset for each path, or the second would pass on the success of the first.
        saw_client_go = false;
        // Waits for the first chunk, so the stream is surely running. The client is a temporary,
        // and its socket closes at the end of this statement.
        Client().send(format("GET %s HTTP/1.1\r\nHost: box\r\n\r\n", path)).read("x\r\n");
        // Waits for at most five seconds, a thousand times five milliseconds.
        for (int i = 0; i < 1000 && !saw_client_go; i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_TRUE(saw_client_go) << path;
    }
}

TEST(Server, SendsPartsOfHugeFiles) {
    std::string reply = get("/huge", "Range: bytes=" + std::to_string(HUGE - 4) + "-\r\n");
    EXPECT_EQ(status(reply), 206);
    EXPECT_NE(reply.find("Content-Range: bytes 5368709116-5368709119/5368709120\r\n"), reply.npos)
        << reply;
    // The range starts four bytes before the end: one zero and then "end". The explicit length
    // keeps the leading zero from ending the string.
    EXPECT_EQ(body(reply), std::string("\0end", 4));
    reply = talk("HEAD /huge HTTP/1.1\r\nHost: box\r\nConnection: close\r\n\r\n");
    EXPECT_NE(reply.find("Content-Length: 5368709120\r\n"), reply.npos);
    EXPECT_EQ(body(reply), "");
}

// The kernel would keep a packet that isn't full for a fifth of a second.
TEST(Server, HoldsBackNoEndOfAFile) {
    Client client;
    const double began = steady_now();
    for (int i = 0; i < 20; i++) {
        // The connection is reused for all rounds, and each asks for the last 100000 bytes, so a
        // delayed last packet would cost time in every round.
        client.send(
            format("GET /huge HTTP/1.1\r\nHost: box\r\nRange: bytes=%d-\r\n\r\n", HUGE - 100000));
        EXPECT_TRUE(client.read("end").ends_with("end"));
    }
    // Twenty delays of a fifth of a second would take four seconds.
    EXPECT_LT(steady_now() - began, 3);
}

TEST(Server, BelievesTheLastValueOfItsProxy) {
    for (auto& [headers, expected] : std::vector<std::pair<std::string, std::string>>{
             {"", "127.0.0.1 http://box/ box"},
             {"X-Forwarded-For: 6.6.6.6, 10.0.0.1\r\nX-Forwarded-For: 10.0.0.2\r\n",
              "10.0.0.2 http://box/ box"},
             {"X-Forwarded-For: 6.6.6.6, 2001:db8::1\r\nX-Forwarded-Proto: http, "
              "https\r\nX-Forwarded-Port: 8443\r\n",
              "2001:db8::1 https://box:8443/ box"},
             {"X-Forwarded-Host: a, nas.example:8443\r\nX-Forwarded-Proto: https\r\n",
              "127.0.0.1 https://nas.example:8443/ nas.example"},
             {"X-Forwarded-Host: nas.example:1\r\nX-Forwarded-Port: 443\r\nX-Forwarded-Proto: "
              "https\r\n",
              "127.0.0.1 https://nas.example/ nas.example"},
             {"X-Forwarded-Host: [::1]\r\nX-Forwarded-Port: 8444\r\nX-Forwarded-Prefix: /x\r\n",
              "127.0.0.1 http://[::1]:8444/ ::1"}})
        EXPECT_EQ(body(get("/who", headers)), expected) << headers;
}

TEST(Server, IsFoundByItsProxyAtAFile) {
    sockaddr_un file{.sun_family = AF_UNIX, .sun_path = {}};
    strcpy(file.sun_path, FILE_OF_PROXY);
    for (const char* from : {"", "X-Forwarded-For: 10.0.0.2\r\n"}) {
        const std::string answer =
            Client(file)
                .send(format("GET /who HTTP/1.1\r\nHost: box\r\nConnection: close\r\n%s\r\n", from))
                .read();
        EXPECT_EQ(body(answer), format("%s http://box/ box", *from ? "10.0.0.2" : "127.0.0.1"));
    }
    const auto owner = lstat_of(FILE_OF_PROXY);
    EXPECT_EQ(owner->st_mode & 0777, 0660u) << "others could say that they come from anywhere";
    // Mode 0660 opens the socket to its owner and to this group. The machine needs a group
    // www-data, since getgrnam gives null for an unknown one.
    EXPECT_EQ(owner->st_gid, getgrnam("www-data")->gr_gid);
}

TEST(Server, AnswersBesideManyIdleConnections) {
    // Keeping the clients here keeps their sockets open. None asks for a close, so each stays idle
    // after its reply.
    std::vector<std::unique_ptr<Client>> idle;
    for (int i = 0; i < 500; i++) {
        idle.push_back(std::make_unique<Client>());
        idle.back()->send("GET / HTTP/1.1\r\nHost: box\r\n\r\n").read("GET /");
    }
    // A new connection must still get its turn beside the 500 others.
    EXPECT_EQ(status(get("/")), 200);
}

}  // namespace
}  // namespace zarn
