/*
 * Plays NTP servers on loopback addresses to the client in ntp_time, and gives configured_servers
 * small configuration files to read. Each server is a callback from request to answer, so a test
 * can spoil one byte of a sound answer or give back nothing. The servers take a free port, which
 * NtpOptions then carries to the client. A failed query shows as an empty optional, whereas a
 * configuration without a usable server gives the public pool.
 */
#include "platform/sntp.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "platform/files.h"
#include "support/ntp_server.h"
#include "support/panel.h"

using namespace zarn;
using namespace zarn::testing;
using namespace std::chrono_literals;

TEST(Sntp, TakesOnlySoundAnswersToItsOwnRequest) {
    const int64_t time = 1800000000;
    struct Case {
        const char* what;
        void (*change)(std::string& answer);
        std::optional<int64_t> time;
        bool reachable;
    };
    // Each case spoils a sound answer in one place. The first byte packs leap bits, version and
    // mode: 0x25 is version 4 in broadcast mode, 0x23 a client's mode. Byte 31 ends the echo of
    // the request's timestamp. The seconds sent begin at byte 40 and count from 1900, so
    // 0x83aa7e80 is 1970 and yields no time, while one more yields 1. A large fraction in byte 44
    // must not round the second up.
    for (const auto& [what, change, expected, reachable] : std::vector<Case>{
             {"as it should be", [](auto&) {}, time, true},
             {"with an authenticator", [](auto& a) { a += "twenty more bytes..."; }, time, true},
             {"cut short", [](auto& a) { a.pop_back(); }, {}, false},
             {"to another request", [](auto& a) { a[31]++; }, {}, false},
             {"a broadcast", [](auto& a) { a[0] = 0x25; }, {}, true},
             {"a question", [](auto& a) { a[0] = 0x23; }, {}, false},
             {"from a clock that isn't synchronised", [](auto& a) { a[0] |= 0xc0; }, time, true},
             {"a kiss of death", [](auto& a) { a[1] = 0; }, {}, true},
             {"stratum 15", [](auto& a) { a[1] = 15; }, time, true},
             {"stratum 16", [](auto& a) { a[1] = 16; }, {}, true},
             {"just before the next second", [](auto& a) { a[44] = '\xff'; }, time, true},
             {"1970", [](auto& a) { a.replace(40, 4, "\x83\xaa\x7e\x80"); }, {}, true},
             {"a second later", [](auto& a) { a.replace(40, 4, "\x83\xaa\x7e\x81"); }, 1, true}}) {
        std::vector<std::string> requests;
        const NtpServer server("127.0.0.1", 0, [&](const std::string& request) {
            requests.push_back(request);
            std::string answer = ntp_answer(request, time);
            change(answer);
            return answer;
        });
        const NtpOptions strict{.timeout = 2s, .port = server.port()};
        EXPECT_EQ(ntp_time("127.0.0.1", strict), expected) << what;
        NtpOptions loose = strict;
        loose.only_reachable = true;
        EXPECT_EQ(ntp_time("127.0.0.1", loose).has_value(), reachable) << what;

        ASSERT_EQ(requests.size(), 2u);
        // The first 40 bytes are fixed: version 3, client mode, then zeros. What tells two
        // requests apart must therefore come after them.
        EXPECT_EQ(requests[0].substr(0, 40), "\x1b" + std::string(39, '\0'));
        EXPECT_NE(requests[0], requests[1]) << "an old answer would do";
    }
}

// Needs the private host's own /etc/hosts.
TEST(Sntp, TriesEveryAddressOfAName) {
    write_all(open_file("/etc/hosts", O_WRONLY | O_APPEND).get(),
              "127.0.0.21 two.test\n127.0.0.22 two.test\n");
    const NtpServer silent("127.0.0.21", 0, [](auto&) { return ""; });
    // This server must share the first one's port, because the options hold one port for both
    // addresses of the name.
    const NtpServer sound("127.0.0.22", silent.port(),
                          [](auto& request) { return ntp_answer(request, 1800000000); });
    const NtpOptions options{.timeout = 300ms, .port = silent.port()};
    EXPECT_EQ(ntp_time("two.test", options), 1800000000);
    EXPECT_EQ(ntp_time("127.0.0.21", options), std::nullopt);
    EXPECT_EQ(ntp_time("127.0.0.23", options), std::nullopt) << "nobody listens there";
    for (auto name : {"no-such-name.test", "", "a..b", "two.test two.test"})
        EXPECT_EQ(ntp_time(name, options), std::nullopt) << name;
}

TEST(Sntp, ReadsTheServersOfOpenntpd) {
    const std::vector<std::string> pool = {"pool.ntp.org"};
    const TempFolder folder;
    const std::string file = folder / "ntpd.conf";
    EXPECT_EQ(configured_servers(file), pool);
    EXPECT_EQ(configured_servers(folder.path), pool);
    struct Case {
        std::string text;
        std::vector<std::string> hosts;
    };
    // Order and duplicates are kept, and the keyword must be a whole word in lower case. A lone \r
    // ends a line and its comment too. A no-break space separates words, but \f doesn't end a
    // line, so y.test is only a further word behind x.test.
    for (const auto& [text, hosts] : std::vector<Case>{
             {"# ZarnStorage \u2014 edit\nservers b.test\nserver a.test\nservers b.test",
              {"b.test", "a.test", "b.test"}},
             {"\t server  2001:db8::1 weight 5\r\nserver x.test # near\rservers y.test\n",
              {"2001:db8::1", "x.test", "y.test"}},
             {"\xff bytes in no encoding\nserver\u00a0x.test\fserver y.test\n", {"x.test"}},
             {"#server a\n# server a\nServer a\nserver\nservera\nserver # a\nlisten on *\n",
              pool}}) {
        replace_file(file, text);
        EXPECT_EQ(configured_servers(file), hosts) << text;
    }
}
