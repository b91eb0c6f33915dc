#include "platform/crypto.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <limits>

#include "platform/errors.h"
#include "platform/text.h"
#include "platform/turns.h"

namespace zarn {
namespace {

const unsigned char* bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* bytes(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

// OpenSSL counts in int; a longer text would be cut without a word.
int size_of(std::string_view text) {
    if (text.size() > size_t(std::numeric_limits<int>::max()))
        throw ValueError("too much data for one piece");
    return int(text.size());
}

// For calls that fail only when the program is wrong or memory has run out.
void must(int result) {
    if (result == 1) return;
    char reason[256];
    ERR_error_string_n(ERR_get_error(), reason, sizeof reason);
    ERR_clear_error();
    throw std::runtime_error(std::string("OpenSSL: ") + reason);
}

// Refusals leave notes in a queue of the thread, where a later TLS connection would trip over them.
bool accepted(int result) {
    if (result == 1) return true;
    ERR_clear_error();
    return false;
}

std::string digest(const EVP_MD* hash, std::string_view data) {
    std::string result(size_t(EVP_MD_get_size(hash)), '\0');
    must(EVP_Digest(data.data(), data.size(), bytes(result), nullptr, hash, nullptr));
    return result;
}

std::string hmac(const EVP_MD* hash, std::string_view key, std::string_view data) {
    std::string result(size_t(EVP_MD_get_size(hash)), '\0');
    must(HMAC(hash, key.data(), size_of(key), bytes(data), data.size(), bytes(result), nullptr) !=
         nullptr);
    return result;
}

}  // namespace

std::string random_bytes(size_t count) {
    std::string result(count, '\0');
    arc4random_buf(result.data(), count);  // the kernel's generator; cannot fail
    return result;
}

std::string random_token(size_t count) {
    return base64url(random_bytes(count));
}

uint32_t random_below(uint32_t limit) {
    return arc4random_uniform(limit);
}

bool same_secret(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

void wipe(std::string& secret) {
    wipe(secret.data(), secret.size());
    secret.clear();
}
void wipe(char* secret, size_t size) {
    OPENSSL_cleanse(secret, size);
}

std::string sha1(std::string_view data) {
    return digest(EVP_sha1(), data);
}
std::string sha256(std::string_view data) {
    return digest(EVP_sha256(), data);
}
std::string hmac_sha1(std::string_view key, std::string_view data) {
    return hmac(EVP_sha1(), key, data);
}
std::string hmac_sha256(std::string_view key, std::string_view data) {
    return hmac(EVP_sha256(), key, data);
}

Sha256::Sha256() : digest_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    must(EVP_DigestInit_ex(digest_.get(), EVP_sha256(), nullptr));
}
void Sha256::add(std::string_view piece) {
    must(EVP_DigestUpdate(digest_.get(), piece.data(), piece.size()));
}
std::string Sha256::finish() {
    std::string result(32, '\0');
    must(EVP_DigestFinal_ex(digest_.get(), bytes(result), nullptr));
    return result;
}

std::string scrypt(std::string_view password, std::string_view salt, const ScryptCost& cost,
                   size_t length) {
    uint64_t most = cost.max_memory;
    if (!most && (__builtin_mul_overflow(cost.n, cost.r, &most) ||
                  __builtin_mul_overflow(most, cost.p, &most) ||
                  __builtin_mul_overflow(most, uint64_t(132), &most)))
        throw ValueError("scrypt: costs out of range");
    std::string key(length, '\0');
    static auto& turns = *new Turns{.most = 4};  // for their memory
    const Turn turn(turns, "");
    // A limit of 0 would mean OpenSSL's own.
    if (!most ||
        !accepted(EVP_PBE_scrypt(password.data(), password.size(), bytes(salt), salt.size(), cost.n,
                                 cost.r, cost.p, most, bytes(key), length)))
        throw ValueError("scrypt: costs out of range");
    return key;
}

std::string pbkdf2(std::string_view hash_name, std::string_view password, std::string_view salt,
                   uint32_t rounds, size_t length) {
    const EVP_MD* hash = EVP_get_digestbyname(std::string(hash_name).c_str());
    if (!hash) throw ValueError("unknown hash function " + std::string(hash_name));
    if (rounds == 0 || rounds > uint32_t(std::numeric_limits<int>::max()))
        throw ValueError("PBKDF2: rounds out of range");
    std::string key(length ? length : size_t(EVP_MD_get_size(hash)), '\0');
    must(PKCS5_PBKDF2_HMAC(password.data(), size_of(password), bytes(salt), size_of(salt),
                           int(rounds), hash, size_of(key), bytes(key)));
    return key;
}

Gcm::Gcm(std::string_view key) : cipher_(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
    if (key.size() != 32) throw ValueError("AES-256-GCM: wrong key size");
    must(EVP_CipherInit_ex(cipher_.get(), EVP_aes_256_gcm(), nullptr, bytes(key), nullptr, 1));
}

// Ready for a piece: the nonce set, the associated data taken in. The key stays as it is.
void Gcm::start(bool seal, std::string_view nonce, std::string_view associated) {
    if (nonce.empty()) throw ValueError("AES-256-GCM: no nonce");
    must(EVP_CIPHER_CTX_ctrl(cipher_.get(), EVP_CTRL_AEAD_SET_IVLEN, size_of(nonce), nullptr));
    must(EVP_CipherInit_ex(cipher_.get(), nullptr, nullptr, nullptr, bytes(nonce), seal));
    int size = 0;
    if (!associated.empty())
        must(EVP_CipherUpdate(cipher_.get(), nullptr, &size, bytes(associated),
                              size_of(associated)));
}

void Gcm::seal(std::string_view nonce, std::string_view associated, std::string_view text,
               char* sealed) {
    const auto out = reinterpret_cast<unsigned char*>(sealed);
    start(true, nonce, associated);
    int size = 0, rest = 0;
    must(EVP_CipherUpdate(cipher_.get(), out, &size, bytes(text), size_of(text)));
    must(EVP_CipherFinal_ex(cipher_.get(), out + size, &rest));
    must(EVP_CIPHER_CTX_ctrl(cipher_.get(), EVP_CTRL_AEAD_GET_TAG, GCM_TAG, out + text.size()));
}

bool Gcm::open(std::string_view nonce, std::string_view associated, std::string_view sealed,
               char* text) {
    if (sealed.size() < GCM_TAG) return false;
    const auto out = reinterpret_cast<unsigned char*>(text);
    std::string tag(sealed.substr(sealed.size() - GCM_TAG));
    sealed.remove_suffix(GCM_TAG);
    start(false, nonce, associated);
    int size = 0, rest = 0;
    must(EVP_CipherUpdate(cipher_.get(), out, &size, bytes(sealed), size_of(sealed)));
    must(EVP_CIPHER_CTX_ctrl(cipher_.get(), EVP_CTRL_AEAD_SET_TAG, GCM_TAG, tag.data()));
    return accepted(EVP_CipherFinal_ex(cipher_.get(), out + size, &rest));
}

std::string gcm_seal(std::string_view key, std::string_view nonce, std::string_view text,
                     std::string_view associated) {
    std::string sealed(text.size() + GCM_TAG, '\0');
    Gcm(key).seal(nonce, associated, text, sealed.data());
    return sealed;
}

std::optional<std::string> gcm_open(std::string_view key, std::string_view nonce,
                                    std::string_view sealed, std::string_view associated) {
    std::string text(sealed.size() - std::min(sealed.size(), GCM_TAG), '\0');
    if (!Gcm(key).open(nonce, associated, sealed, text.data())) return {};
    return text;
}

bool ed25519_verify(std::string_view public_key, std::string_view message,
                    std::string_view signature) {
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, bytes(public_key),
                                    public_key.size()),
        EVP_PKEY_free);
    if (!key) return accepted(0);
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> verifier(EVP_MD_CTX_new(),
                                                                     EVP_MD_CTX_free);
    must(EVP_DigestVerifyInit(verifier.get(), nullptr, nullptr, nullptr, key.get()));
    return accepted(EVP_DigestVerify(verifier.get(), bytes(signature), signature.size(),
                                     bytes(message), message.size()));
}

}  // namespace zarn
