// What the product needs of cryptography, over OpenSSL. Keys and messages are byte strings.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/json.h"

struct evp_md_ctx_st;  // OpenSSL's
struct evp_cipher_ctx_st;

namespace zarn {

std::string random_bytes(size_t count);
std::string random_token(size_t bytes);  // URL-safe Base64 of that many random bytes
uint32_t random_below(uint32_t limit);   // evenly distributed; the limit is at least 1
bool same_secret(std::string_view a, std::string_view b);  // in constant time
void wipe(std::string& secret);                            // overwrites, then empties
void wipe(char* secret, size_t size);

// Digests are raw bytes; hex() makes them readable.
std::string sha1(std::string_view data);
std::string sha256(std::string_view data);
std::string hmac_sha1(std::string_view key, std::string_view data);
std::string hmac_sha256(std::string_view key, std::string_view data);

// SHA-256 of what arrives piece by piece.
class Sha256 {
  public:
    Sha256();
    void add(std::string_view piece);
    std::string finish();  // once, at the end

  private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> digest_;
};

struct ScryptCost {
    uint64_t n = 32768;
    uint64_t r = 8;
    uint64_t p = 1;
    uint64_t max_memory = 0;  // bytes; 0 stands for 132 * n * r * p
};
// Takes about 128 * n * r bytes of memory while it runs, so at most four run at once in the whole
// process and others wait. ValueError for costs that are out of range or need more than
// `max_memory`.
std::string scrypt(std::string_view password, std::string_view salt, const ScryptCost& cost,
                   size_t length);
// `hash_name` is any that OpenSSL knows, such as "sha256"; ValueError for others and for no rounds.
// Without a length the key is as long as the hash.
std::string pbkdf2(std::string_view hash_name, std::string_view password, std::string_view salt,
                   uint32_t rounds, size_t length = 0);

// AES-256-GCM; the sealed text ends with its 16-byte tag. Opening gives nothing unless key, nonce,
// associated data and text are all right.
std::string gcm_seal(std::string_view key, std::string_view nonce, std::string_view text,
                     std::string_view associated = "");
std::optional<std::string> gcm_open(std::string_view key, std::string_view nonce,
                                    std::string_view sealed, std::string_view associated = "");

constexpr size_t GCM_NONCE = 12, GCM_TAG = 16;

// The same for many pieces under one key, in memory of the caller's. The source may be the target.
class Gcm {
  public:
    explicit Gcm(std::string_view key);
    void seal(std::string_view nonce, std::string_view associated, std::string_view text,
              char* sealed);  // takes GCM_TAG bytes more than the text
    bool open(std::string_view nonce, std::string_view associated, std::string_view sealed,
              char* text);

  private:
    void start(bool seal, std::string_view nonce, std::string_view associated);
    std::unique_ptr<evp_cipher_ctx_st, void (*)(evp_cipher_ctx_st*)> cipher_;
};

bool ed25519_verify(std::string_view public_key, std::string_view message,
                    std::string_view signature);

// --- Tokens that leave the house and come back ---

// Fernet: encrypted, dated, tamper-proof text, safe in URLs. `key` is 32 bytes. How old a token may
// be is the reader's to judge.
std::string fernet_seal(std::string_view key, std::string_view text);
struct FernetText {
    std::string text;
    int64_t made;  // epoch seconds
};
std::optional<FernetText> fernet_open(std::string_view key, std::string_view token);

// Readable but signed and dated JSON, safe in URLs. `purpose` keeps tokens of one kind from passing
// as another. Opening gives nothing for a forged token, nor for one made more than `max_age` seconds
// ago, or ahead: whoever sets the clock back must find his pages still working.
std::string sign_value(std::string_view secret, std::string_view purpose, const json& value);
std::optional<json> open_signed(std::string_view secret, std::string_view purpose,
                                std::string_view token, int64_t max_age);

}  // namespace zarn
