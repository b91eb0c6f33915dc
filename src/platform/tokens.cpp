// Texts that leave the house and come back.
//
// Fernet: URL-safe Base64, padded, of
//     0x80 | time, 8 bytes, big-endian | IV, 16 bytes | AES-128-CBC text | HMAC-SHA256 of all
//     before
// The key's first half signs, the second encrypts.
//
// Signed value: JSON "." time "." HMAC-SHA256 of all before, each in URL-safe Base64 without
// padding but the time, which is decimal.
#include <openssl/err.h>
#include <openssl/evp.h>

#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/errors.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr char FERNET_VERSION = '\x80';
constexpr size_t HEAD_SIZE = 1 + 8 + 16, BLOCK = 16, MAC_SIZE = 32;

std::optional<std::string> aes_128_cbc(bool encrypt, std::string_view key, std::string_view iv,
                                       std::string_view text) {
    auto bytes = [](std::string_view s) {
        return reinterpret_cast<const unsigned char*>(s.data());
    };
    if (text.size() > (1u << 30)) throw ValueError("too long for a token");
    std::string result(text.size() + BLOCK, '\0');
    auto out = reinterpret_cast<unsigned char*>(result.data());
    int size = 0, rest = 0;
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                           EVP_CIPHER_CTX_free);
    if (!EVP_CipherInit_ex(cipher.get(), EVP_aes_128_cbc(), nullptr, bytes(key), bytes(iv),
                           encrypt) ||
        !EVP_CipherUpdate(cipher.get(), out, &size, bytes(text), int(text.size())) ||
        !EVP_CipherFinal_ex(cipher.get(), out + size, &rest)) {
        ERR_clear_error();
        return {};
    }
    result.resize(size_t(size + rest));
    return result;
}

void check_fernet_key(std::string_view key) {
    if (key.size() != 32) throw ValueError("a Fernet key has 32 bytes");
}

std::string signature(std::string_view secret, std::string_view purpose, std::string_view text) {
    return base64url(hmac_sha256(hmac_sha256(secret, purpose), text));
}

}  // namespace

std::string fernet_seal(std::string_view key, std::string_view text) {
    check_fernet_key(key);
    std::string token(1, FERNET_VERSION), iv = random_bytes(BLOCK);
    auto made = uint64_t(now());
    for (int shift = 56; shift >= 0; shift -= 8) token += char(made >> shift);
    token += iv;
    token += aes_128_cbc(true, key.substr(16), iv, text).value();
    token = base64url(token + hmac_sha256(key.substr(0, 16), token));
    return token.append((4 - token.size() % 4) % 4, '=');
}

std::optional<FernetText> fernet_open(std::string_view key, std::string_view token) {
    check_fernet_key(key);
    while (token.ends_with('=')) token.remove_suffix(1);
    auto bytes = unbase64url(token);
    if (!bytes || bytes->size() < HEAD_SIZE + BLOCK + MAC_SIZE) return {};
    if (base64url(*bytes) != token)
        return {};  // the last letter has spare bits: one text per token
    std::string_view signed_part(*bytes), mac = signed_part.substr(signed_part.size() - MAC_SIZE);
    signed_part.remove_suffix(MAC_SIZE);
    if (signed_part[0] != FERNET_VERSION ||
        !same_secret(mac, hmac_sha256(key.substr(0, 16), signed_part)))
        return {};
    uint64_t made = 0;
    for (char c : signed_part.substr(1, 8)) made = made << 8 | uint8_t(c);
    auto text = aes_128_cbc(false, key.substr(16), signed_part.substr(9, BLOCK),
                            signed_part.substr(HEAD_SIZE));
    if (!text) return {};
    return FernetText{std::move(*text), int64_t(made)};
}

std::string sign_value(std::string_view secret, std::string_view purpose, const json& value) {
    std::string text = base64url(dump_json(value)) + "." + std::to_string(int64_t(now()));
    return text + "." + signature(secret, purpose, text);
}

std::optional<json> open_signed(std::string_view secret, std::string_view purpose,
                                std::string_view token, int64_t max_age) {
    size_t last = token.rfind('.');
    if (last == token.npos) return {};
    std::string_view text = token.substr(0, last);
    if (!same_secret(token.substr(last + 1), signature(secret, purpose, text))) return {};

    // Ours from here on, so it has the form that sign_value gives it.
    size_t dot = text.find('.');
    int64_t age = int64_t(now()) - parse_int(text.substr(dot + 1)).value();
    if (std::abs(age) > max_age) return {};
    return parse_json(unbase64url(text.substr(0, dot)).value());
}

}  // namespace zarn
