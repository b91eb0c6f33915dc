#include "pwmanager/totp.h"

#include <optional>

#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::pwmanager {
namespace {

constexpr int STEP = 30, WINDOW = 1;  // seconds; steps to either side
constexpr std::string_view BASE32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// 20 bytes fill 32 letters: there is never a rest to pad.
std::string base32(std::string_view bytes) {
    std::string text;
    uint32_t bits = 0;
    int held = 0;
    for (const uint8_t byte : bytes)
        for (bits = bits << 8 | byte, held += 8; held >= 5;)
            text += BASE32[bits >> (held -= 5) & 31];
    return text;
}

std::optional<std::string> unbase32(std::string_view text) {
    while (text.ends_with('=')) text.remove_suffix(1);
    std::string bytes;
    uint32_t bits = 0;
    int held = 0;
    for (const char letter : text) {
        const size_t value = BASE32.find(letter >= 'a' && letter <= 'z' ? letter - 32 : letter);
        if (value == BASE32.npos) return {};
        bits = bits << 5 | uint32_t(value);
        if ((held += 5) >= 8) bytes += char(bits >> (held -= 8));
    }
    if (bytes.empty() || held >= 5) return {};
    return bytes;
}

std::string code_at(std::string_view key, uint64_t step) {
    std::string message;
    for (int shift = 56; shift >= 0; shift -= 8) message += char(step >> shift);
    const std::string mac = hmac_sha1(key, message);
    const size_t at = mac.back() & 15;
    uint32_t number = 0;
    for (const uint8_t byte : mac.substr(at, 4)) number = number << 8 | byte;
    return format("%06d", (number & 0x7fffffff) % 1000000);
}

}  // namespace

std::string totp_new_secret() {
    return base32(random_bytes(20));
}

std::string totp_uri(const std::string& secret) {
    return "otpauth://totp/ZarnStorage:Lockhold?secret=" + secret +
           "&issuer=ZarnStorage&digits=6&period=30";
}

bool totp_verify(const std::string& secret, const json& code, double time) {
    const std::string typed = truthy(code) ? join(split_words(format("%s", code)), "") : "";
    if (typed.size() != 6 || typed.find_first_not_of("0123456789") != typed.npos) return false;
    const auto key = unbase32(secret);
    if (!key) return false;
    const int64_t step = int64_t(time) / STEP;
    bool fits = false;
    for (int64_t near = step - WINDOW; near <= step + WINDOW; near++)
        fits |= same_secret(code_at(*key, uint64_t(near)), typed);
    return fits;
}

}  // namespace zarn::pwmanager
