// Known answers come from the standards: FIPS 180, RFC 2202, 4231, 6070, 7914 and 8032, the GCM
// paper's test case 16 and the published Fernet example.
#include "platform/crypto.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <set>
#include <thread>

#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/text.h"

using namespace zarn;

namespace {

std::string unhex(std::string_view digits) {
    std::string bytes;
    for (size_t i = 0; i < digits.size(); i += 2)
        bytes += char(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
    return bytes;
}

std::string with_bit_changed(std::string text, size_t at) {
    text.at(at) ^= 1;
    return text;
}

TEST(Crypto, DigestsMatchTheStandards) {
    EXPECT_EQ(hex(sha1("abc")), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(hex(sha256("")), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    std::string_view message = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
    std::string expected = "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1";
    EXPECT_EQ(hex(sha256(message)), expected);
    Sha256 pieces;
    for (char c : message) pieces.add({&c, 1});
    EXPECT_EQ(hex(pieces.finish()), expected);

    std::string_view question = "what do ya want for nothing?";
    EXPECT_EQ(hex(hmac_sha1("Jefe", question)), "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79");
    EXPECT_EQ(hex(hmac_sha256("Jefe", question)),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(Crypto, ScryptMatchesItsStandardAndKeepsToItsMemory) {
    EXPECT_EQ(hex(scrypt("password", "NaCl", {1024, 8, 16}, 64)),
              "fdbabe1c9d3472007856e7190d01e9fe7c6ad7cbc8237830e77376634b373162"
              "2eaf30d92e22a3886ff109279d9830dac727afb94a83ee6d8360cbdfa2cc0640");
    EXPECT_EQ(hex(scrypt("", "", {.n = 16, .r = 1, .p = 1, .max_memory = 1 << 20}, 64)),
              "77d6576238657b203b19ca42c18a0497f16b4844e3074ae8dfdffa3fede21442"
              "fcd0069ded0948f8326a753a0fc81f17e8d3e0fb2e0d3628cf35e20c38d18906");
    EXPECT_EQ(scrypt("a", "b", {}, 64).size(), 64u);  // the costs of stored passwords fit the limit

    for (ScryptCost refused : {ScryptCost{1000, 8, 1},  // no power of two
                               ScryptCost{1, 8, 1}, ScryptCost{0, 8, 1}, ScryptCost{1024, 0, 1},
                               ScryptCost{1024, 8, 0}, ScryptCost{uint64_t(1) << 60, 8, 16},
                               ScryptCost{32768, 8, 1, 32 << 20}})  // a few KiB too little
        EXPECT_THROW(scrypt("a", "b", refused, 64), ValueError) << refused.n << " " << refused.r;
}

// A burst of sign-ins would take 33 MiB each.
TEST(Crypto, ScryptsWaitForEachOthersMemory) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 32; i++) threads.emplace_back([] { scrypt("a", "b", {}, 64); });
    for (auto& thread : threads) thread.join();
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    EXPECT_LT(used.ru_maxrss >> 10, 600);  // the sanitizer keeps 256 of what was freed
}

TEST(Crypto, NobodyWaitsForAScryptWhileOthersHaveMany) {
    std::array<std::atomic<int>, 12> turns{};
    std::atomic<bool> over = false;
    std::vector<std::thread> threads;
    for (auto& own : turns)
        threads.emplace_back([&own, &over] {
            for (; !over; over = over || own == 40) scrypt("a", "b", {1024, 8, 1}, 64), own++;
        });
    for (auto& thread : threads) thread.join();
    EXPECT_GT(*std::ranges::min_element(turns), 20);
}

TEST(Crypto, Pbkdf2MatchesItsStandard) {
    EXPECT_EQ(hex(pbkdf2("sha1", "password", "salt", 4096)),
              "4b007901b765489abead49d926f721d065a429c1");
    EXPECT_EQ(hex(pbkdf2("sha256", "passwd", "salt", 1, 64)),
              "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
              "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783");
    EXPECT_THROW(pbkdf2("sha257", "a", "b", 1), ValueError);
    EXPECT_THROW(pbkdf2("sha256", "a", "b", 0), ValueError);
}

TEST(Crypto, GcmOpensOnlyWhatWasSealed) {
    auto key = unhex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    auto nonce = unhex("cafebabefacedbaddecaf888");
    auto text = unhex(
        "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
        "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39");
    auto associated = unhex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
    auto sealed = gcm_seal(key, nonce, text, associated);
    EXPECT_EQ(hex(sealed),
              "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
              "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662"
              "76fc6ece0f4e1768cddf8853bb2d551b");
    EXPECT_EQ(gcm_open(key, nonce, sealed, associated), text);

    EXPECT_FALSE(gcm_open(with_bit_changed(key, 31), nonce, sealed, associated));
    EXPECT_FALSE(gcm_open(key, with_bit_changed(nonce, 0), sealed, associated));
    EXPECT_FALSE(gcm_open(key, nonce, sealed, with_bit_changed(associated, 3)));
    EXPECT_FALSE(gcm_open(key, nonce, sealed));
    for (size_t at = 0; at < sealed.size(); at++)
        EXPECT_FALSE(gcm_open(key, nonce, with_bit_changed(sealed, at), associated)) << at;
    EXPECT_FALSE(gcm_open(key, nonce, sealed.substr(0, sealed.size() - 1), associated));
    EXPECT_FALSE(gcm_open(key, nonce, "short"));

    EXPECT_EQ(gcm_open(key, nonce, gcm_seal(key, nonce, "")), "");
    EXPECT_THROW(gcm_seal("a short key", nonce, text), ValueError);
}

TEST(Crypto, Ed25519AcceptsOnlyTheSignedMessage) {
    auto key = unhex("fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025");
    auto message = unhex("af82");
    auto signature = unhex(
        "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
        "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a");
    EXPECT_TRUE(ed25519_verify(key, message, signature));
    EXPECT_FALSE(ed25519_verify(key, with_bit_changed(message, 1), signature));
    EXPECT_FALSE(ed25519_verify(key, message, with_bit_changed(signature, 40)));
    EXPECT_FALSE(ed25519_verify(with_bit_changed(key, 0), message, signature));
    EXPECT_FALSE(ed25519_verify(key, message, ""));
    EXPECT_FALSE(ed25519_verify("short", message, signature));
}

TEST(Crypto, FernetReadsThePublishedExampleAndRefusesChanges) {
    auto key = unbase64url("cw_0x689RpI-jtRR7oE8h_eQsKImvJapLeSbXpwF4e4=").value();
    std::string token =
        "gAAAAAAdwJ6wAAECAwQFBgcICQoLDA0ODy021cpGVWKZ_eEwCGM4BLLF_"
        "5CV9dOPmrhuVUPgJobwOz7JcbmrR64jVmpU4I"
        "wqDA==";
    auto opened = fernet_open(key, token);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->text, "hello");
    EXPECT_EQ(opened->made, 499162800);

    for (size_t at = 0; token[at] != '='; at++) {
        auto changed = token;
        changed[at] = changed[at] == 'A' ? 'B' : 'A';
        EXPECT_FALSE(fernet_open(key, changed)) << at;
    }
    EXPECT_FALSE(fernet_open(with_bit_changed(key, 0), token));
    EXPECT_FALSE(fernet_open(key, ""));
    EXPECT_FALSE(fernet_open(key, "gAAA"));

    for (size_t size : {0, 15, 16, 17, 1000}) {
        std::string text(size, 'x');
        auto fresh = fernet_seal(key, text);
        EXPECT_EQ(fresh.size() % 4, 0u);
        EXPECT_EQ(fernet_open(key, fresh).value().text, text);
        EXPECT_NEAR(double(fernet_open(key, fresh)->made), now(), 2);
    }
}

TEST(Crypto, SignedValuesServeOnePurposeForTheirTime) {
    json value = {{"user", "Ștefan"}, {"n", 3}, {"list", {1.5, nullptr, true}}};
    auto token = sign_value("secret", "session", value);
    EXPECT_EQ(open_signed("secret", "session", token, 60), value);
    EXPECT_EQ(token, percent_encode(token));  // safe in URLs and cookies

    EXPECT_FALSE(open_signed("secret", "media", token, 60));
    EXPECT_FALSE(open_signed("other", "session", token, 60));
    EXPECT_FALSE(open_signed("secret", "session", token, -1));  // too old
    const std::string ahead =
        format("%s.%d", token.substr(0, token.find('.')), int64_t(now()) + 50);
    const std::string early =
        ahead + "." + base64url(hmac_sha256(hmac_sha256("secret", "session"), ahead));
    EXPECT_FALSE(open_signed("secret", "session", early, 40));
    EXPECT_EQ(open_signed("secret", "session", early, 60), value);
    for (size_t at = 0; at < token.size(); at++) {
        auto changed = token;
        changed[at] = changed[at] == 'A' ? 'B' : 'A';
        EXPECT_FALSE(open_signed("secret", "session", changed, 60)) << at;
    }
    for (auto bad : {"", ".", "..", "a.b", "a.b.c"})
        EXPECT_FALSE(open_signed("secret", "session", bad, 60)) << bad;
}

TEST(Crypto, SecretsCompareAndVanish) {
    EXPECT_TRUE(same_secret("", ""));
    EXPECT_TRUE(same_secret("abc", "abc"));
    EXPECT_FALSE(same_secret("abc", "abd"));
    EXPECT_FALSE(same_secret("abc", "ab"));
    std::string secret = "a password that is long enough to lie on the heap";
    const char* memory = secret.data();
    wipe(secret);
    EXPECT_TRUE(secret.empty());
    EXPECT_EQ(memory[5], 0);

    std::set<std::string> tokens;
    std::set<uint32_t> numbers;
    for (int i = 0; i < 200; i++) {
        tokens.insert(random_token(32));
        numbers.insert(random_below(5));
    }
    EXPECT_EQ(tokens.size(), 200u);
    EXPECT_EQ(tokens.begin()->size(), 43u);
    EXPECT_EQ(numbers, (std::set<uint32_t>{0, 1, 2, 3, 4}));
}

}  // namespace
