#include "platform/fetch.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>

#include "platform/clock.h"
#include "platform/text.h"
#include "support/servers.h"
#include "support/trouble.h"

using namespace zarn;
using namespace zarn::testing;

namespace {

// Answers by path; every answer ends the connection.
void serve_web(Connection& client) {
    auto request = split_words(client.line());
    std::string head;
    for (std::string line; !(line = client.line()).empty();) head += line + "\n";

    std::string path = request.at(1);
    auto answer = [&](const std::string& status, const std::string& headers,
                      const std::string& text) {
        client.write("HTTP/1.1 " + status + "\r\n" + headers + "\r\n" + text);
    };
    if (path == "/echo")
        answer("200 OK", "X-Kind: echo\r\n", request[0] + "\n" + head);
    else if (path == "/missing")
        answer("404 Not Found", "Content-Length: 4\r\n", "none");
    else if (path == "/cut")
        answer("200 OK", "Content-Length: 100\r\n", "only this");
    else if (path == "/large")
        answer("200 OK", "", std::string(100'000, 'x'));
    else if (path == "/declared")
        answer("200 OK", "Content-Length: 100000\r\n", "");
    else if (path == "/loop")
        answer("302 Found", "Location: /loop\r\n", "");
    else if (path == "/ftp")
        answer("302 Found", "Location: ftp://127.0.0.1/x\r\n", "");
    else if (path == "/early")
        answer("103 Early Hints", "Link: </x>\r\n", "HTTP/1.1 200 OK\r\nX-Kind: last\r\n\r\nbody");
    else if (path.starts_with("/to/")) {  // "/to/303/PERCENT-ENCODED-URL", with a body without end
        answer(path.substr(4, 3) + " Elsewhere",
               "Location: " + percent_decode(path.substr(8)) + "\r\n", "");
        for (int i = 0; i < 10'000; i++) client.write(std::string(1'000'000, '-'));
    } else if (path == "/silent")
        client.line();
    else if (path == "/pauses" || path == "/slow-head") {
        client.write(path == "/pauses" ? "HTTP/1.1 200 OK\r\n\r\n" : "HTTP/1.1 200 OK\r\nX-Slow: ");
        for (int i = 0; i < 4; i++) {
            client.write(".");
            std::this_thread::sleep_for(std::chrono::milliseconds(600));
        }
    }
}

std::string failure(const std::function<void()>& work) {
    try {
        work();
        return "";
    } catch (const BlockedAddress& error) {
        return std::string("blocked: ") + error.what();
    } catch (const TimeoutError&) {
        return "timeout";
    } catch (const ValueError& error) {
        return error.what();
    }
}

class Fetch : public ::testing::Test {
  protected:
    TestServer server{serve_web};
    std::string base = "http://127.0.0.1:" + std::to_string(server.port());
    std::string failure_of(const std::string& path, const FetchOptions& options = {}) {
        return failure([&] { fetch(base + path, options); });
    }
};

TEST_F(Fetch, SendsTheRequestAndReturnsAnyWholeAnswer) {
    auto result =
        fetch(base + "/echo", {.headers = {{"User-Agent", "ZarnStorage"}, {"X-Empty", ""}}});
    EXPECT_EQ(result.status, 200);
    EXPECT_EQ(result.headers.get("x-kind"), "echo");
    EXPECT_TRUE(result.body.starts_with("GET\n"));
    EXPECT_NE(result.body.find("User-Agent: ZarnStorage\n"), std::string::npos);
    EXPECT_NE(result.body.find("X-Empty:"), std::string::npos);

    EXPECT_EQ(fetch(base + "/missing").status, 404);
    EXPECT_EQ(fetch("HTTP" + base.substr(4) + "/missing").body, "none");
    auto early = fetch(base + "/early");
    EXPECT_EQ(early.status, 200);
    EXPECT_EQ(early.headers.fields().size(), 1u);
}

TEST_F(Fetch, FailsWhereTheAnswerIsNotWhole) {
    EXPECT_NE(failure_of("/cut"), "");
    EXPECT_EQ(failure_of("/large", {.max_bytes = 99'999}), "too large");
    EXPECT_EQ(failure_of("/declared", {.max_bytes = 99'999}), "too large");
    EXPECT_EQ(fetch(base + "/large", {.max_bytes = 100'000}).body.size(), 100'000u);
    EXPECT_NE(failure([] { fetch("http://no-such-host.invalid/"); }), "");
    EXPECT_NE(failure([] { fetch("file:///etc/passwd"); }), "");
    EXPECT_NE(failure([] { fetch("not a url"); }), "");
}

TEST_F(Fetch, GivesUpOnSilenceOnly) {
    double start = steady_now();
    EXPECT_EQ(failure_of("/silent", {.timeout = 1}), "timeout");
    EXPECT_LT(steady_now() - start, 4);
    EXPECT_EQ(fetch(base + "/pauses", {.timeout = 2}).body,
              "....");  // longer, but never silent so long
    EXPECT_EQ(failure_of("/pauses", {.patience = 1}), "timeout");
    EXPECT_EQ(failure_of("/slow-head", {.patience = 1}), "timeout");
}

// A byte now and then is no silence, and could go on for years.
TEST_F(Fetch, GivesUpOnWhatIsTooSlow) {
    for (const auto& [seconds, least_speed, error] :
         std::vector<std::tuple<int, double, std::string>>{
             {70, 1, "timeout"}, {50, 1000, ""}, {70, 0.01, ""}}) {
        int passed = 0;
        const FetchOptions options{.least_speed = least_speed, .on_body = [&](auto) {
                                       pass_time(passed ? 0 : seconds);
                                       return passed = seconds;
                                   }};
        EXPECT_EQ(failure_of("/pauses", options), error) << seconds << " " << least_speed;
        pass_time(-passed);
    }
}

TEST_F(Fetch, HandsOutTheBodyAsItArrives) {
    size_t size = 0;
    int seen = 0;
    auto result = fetch(base + "/large", {.on_body =
                                              [&](std::string_view piece) {
                                                  size += piece.size();
                                                  return true;
                                              },
                                          .on_headers =
                                              [&](int status, const Headers&) {
                                                  EXPECT_EQ(size, 0u);
                                                  seen = status;
                                                  return true;
                                              }});
    EXPECT_EQ(size, 100'000u);
    EXPECT_EQ(seen, 200);
    EXPECT_EQ(result.body, "");

    // Ended by the receiver: no error, and nothing more comes.
    int calls = 0;
    EXPECT_EQ(fetch(base + "/large", {.on_body = [&](auto) { return ++calls < 2; }}).status, 200);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(fetch(base + "/large", {.on_headers = [](int, auto&) { return false; }}).body, "");
    // What the receiver throws comes through.
    EXPECT_THROW(fetch(base + "/large", {.on_body = [](auto) -> bool { throw OsError(ENOSPC); }}),
                 OsError);
}

TEST_F(Fetch, StreamsAtThePaceOfItsReader) {
    const auto always = [] { return true; };
    FetchStream large(base + "/to/302/%2Flarge");
    EXPECT_EQ(large.head().status, 200);
    EXPECT_EQ(large.head().url, base + "/large");
    size_t size = 0;
    for (std::string_view piece; !(piece = large.read(always)).empty(); size += piece.size())
        EXPECT_LE(piece.size(), 64u << 10);
    EXPECT_EQ(size, 100'000u);
    EXPECT_TRUE(large.read(always).empty());

    // The time between two reads isn't the server's silence; a slow piece comes as it is.
    FetchStream slow(base + "/pauses", {.timeout = 1, .patience = 0.5});
    EXPECT_EQ(slow.read(always), ".");
    sleep(2);
    EXPECT_FALSE(slow.read(always).empty());

    FetchStream cut(base + "/cut");
    EXPECT_ANY_THROW(while (!cut.read(always).empty()) continue);
    FetchStream silent(base + "/pauses");
    silent.read(always);
    EXPECT_TRUE(silent.read([] { return false; }).empty());
    EXPECT_EQ(failure([&] { FetchStream(base + "/silent", {.timeout = 1}); }), "timeout");
    EXPECT_EQ(failure([&] { FetchStream(base + "/ftp"); }), "disallowed redirect scheme");
}

TEST_F(Fetch, FollowsRedirects) {
    TestServer other(serve_web);
    std::string elsewhere = "http://127.0.0.1:" + std::to_string(other.port()) + "/echo";
    const FetchOptions secret{.headers = {{"Authorization", "secret"}}};

    auto same = fetch(base + "/to/302/%2Fecho", secret);  // a relative target
    EXPECT_EQ(same.url, base + "/echo");
    EXPECT_NE(same.body.find("secret"), std::string::npos);

    auto kept = fetch(base + "/to/307/" + percent_encode(elsewhere), secret);
    EXPECT_EQ(kept.url, elsewhere);
    EXPECT_EQ(kept.body.find("secret"), std::string::npos);  // not another server's to know

    EXPECT_EQ(fetch(base + "/loop", {.redirects = 0}).status, 302);
    EXPECT_EQ(failure_of("/loop", {.redirects = 3}), "too many redirects");
    EXPECT_EQ(failure_of("/ftp"), "disallowed redirect scheme");
}

TEST(FetchPublic, CutsAddresses) {
    for (const auto& [url, parts] : std::vector<std::pair<std::string, std::string>>{
             {"HTTPS://User:pw@Name.Example:80/a%20b?c#d",
              "https name.example User:pw@Name.Example:80 /a%20b"},
             {"http://[::1]/", "http ::1 [::1] /"},
             {"http://a", "http a a /"},
             {"http:///x", ""},
             {"http:/x", ""},
             {"http://", ""},
             {"a/b", ""},
             {"name.example:80", ""}}) {
        const auto found = parse_url(url);
        EXPECT_EQ(found ? join({found->scheme, found->host, found->place, found->path}, " ") : "",
                  parts)
            << url;
    }
}

TEST(FetchPublic, KnowsInnerAddresses) {
    for (auto inner : {"127.0.0.1",
                       "10.1.2.3",
                       "172.31.255.255",
                       "192.168.1.1",
                       "169.254.169.254",
                       "100.64.0.1",
                       "100.127.255.255",
                       "0.0.0.0",
                       "192.0.0.8",
                       "198.18.0.1",
                       "224.0.0.1",
                       "240.0.0.1",
                       "255.255.255.255",
                       "::",
                       "::1",
                       "fe80::1",
                       "fe80::1%eth0",
                       "fec0::1",
                       "fd12::1",
                       "ff02::1",
                       "2001:db8::1",
                       "2002::1",
                       "64:ff9b::a00:1",
                       "::ffff:127.0.0.1",
                       "::ffff:100.64.0.1",
                       "4000::1",
                       "",
                       "example.org",
                       "8.8.8.8%lo",
                       "010.1.1.1"})
        EXPECT_TRUE(is_inner_address(inner)) << inner;
    for (auto outer : {"8.8.8.8", "100.128.0.1", "100.63.255.255", "172.32.0.1", "192.0.0.9",
                       "2a00::1", "2001:1::1", "2001:200::1", "::ffff:100.128.0.1"})
        EXPECT_FALSE(is_inner_address(outer)) << outer;
}

TEST(FetchPublic, ReachesPublicAddressesOnly) {
    auto identity = identity_for("public.test");
    auto work = [&] {
        std::atomic<int> reached = 0;
        TestServer inner([&](Connection&) { reached++; });
        TestServer outer(serve_web, "9.9.9.9");
        TestServer secure(
            [&](Connection& client) {
                client.start_tls(identity);
                serve_web(client);
            },
            "9.9.9.9");
        std::string port = ":" + std::to_string(outer.port()),
                    inside = ":" + std::to_string(inner.port());
        FetchOptions options{.timeout = 5, .public_only = true};
        auto failure_of = [&](const std::string& url) {
            return failure([&] { fetch(url, options); });
        };
        const std::string blocked = "blocked: host resolves to a disallowed address";

        EXPECT_EQ(fetch("http://public.test" + port + "/missing", options).status, 404);
        for (std::string host : {"127.0.0.1", "localhost", "inner.test", "mixed.test",
                                 "[::ffff:127.0.0.1]", "0x7f.1", "2130706433", "0"})
            EXPECT_EQ(failure_of("http://" + host + inside), blocked) << host;
        auto target = percent_encode("http://inner.test" + inside);
        EXPECT_EQ(failure_of("http://public.test" + port + "/to/302/" + target), blocked);
        EXPECT_EQ(reached, 0);

        EXPECT_TRUE(is_public_host("public.test"));
        EXPECT_FALSE(is_public_host("mixed.test"));
        EXPECT_FALSE(is_public_host("unknown.test"));

        // The certificate has to fit the name in the URL.
        std::string tls_port = ":" + std::to_string(secure.port()) + "/missing";
        EXPECT_EQ(fetch("https://public.test" + tls_port, options).status, 404);
        EXPECT_NE(failure_of("https://other.test" + tls_port), "");
        EXPECT_NE(failure_of("https://9.9.9.9" + tls_port), "");
    };
    PrivateNetwork network{.addresses = {"9.9.9.9"},
                           .hosts =
                               "127.0.0.1 localhost inner.test mixed.test\n"
                               "9.9.9.9 public.test other.test mixed.test\n",
                           .trusted = identity.certificate};
    if (!on_private_network(network, work)) GTEST_SKIP() << "needs root and namespaces";
}

// A name server whose answers for any name change: the first look-up hears a public address, every
// later one this host's own.
class TurncoatNames {
  public:
    TurncoatNames() : fd_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address{
            .sin_family = AF_INET, .sin_port = htons(53), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        if (bind(fd_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            throw_errno("port 53");
        thread_ = std::thread([this] { serve(); });
    }
    ~TurncoatNames() {
        shutdown(fd_, SHUT_RDWR);
        thread_.join();
        close(fd_);
    }
    std::atomic<int> lookups = 0;

  private:
    void serve() {
        char packet[512];
        sockaddr_in client{};
        socklen_t size = sizeof client;
        auto* from = reinterpret_cast<sockaddr*>(&client);
        for (ssize_t got; (got = recvfrom(fd_, packet, sizeof packet, 0, from, &size)) > 0;) {
            // The question ends with the name's last, empty label, its type and its class.
            std::string query(packet, size_t(got));
            size_t end = query.find('\0', 12) + 5;
            bool ipv4 = query[end - 3] == 1;
            std::string reply = query.substr(0, 2) + std::string("\x81\x80\0\1\0", 5) + char(ipv4) +
                                std::string(4, '\0') + query.substr(12, end - 12);
            if (ipv4)  // the same name, type A, class IN, no caching, 4 bytes
                reply += std::string("\xc0\x0c\0\1\0\1\0\0\0\0\0\4", 12) +
                         (lookups++ == 0 ? std::string("\x09\x09\x09\x09")
                                         : std::string("\x7f\0\0\1", 4));
            sendto(fd_, reply.data(), reply.size(), 0, from, size);
        }
    }
    const int fd_;
    std::thread thread_;
};

TEST(FetchPublic, JudgesTheAddressThatItConnectsTo) {
    auto work = [] {
        std::atomic<int> reached = 0;
        TestServer inner([&](Connection&) { reached++; });
        TurncoatNames names;
        auto url = "http://turncoat.test:" + std::to_string(inner.port());
        EXPECT_EQ(failure([&] { fetch(url, {.timeout = 5, .public_only = true}); }),
                  "blocked: host resolves to a disallowed address");
        EXPECT_EQ(names.lookups, 2);
        EXPECT_EQ(reached, 0);
    };
    if (!on_private_network({.resolver = "nameserver 127.0.0.1\n"}, work))
        GTEST_SKIP() << "needs root and namespaces";
}

}  // namespace
