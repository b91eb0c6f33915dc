// The container in which a vault keeps every file, and its index of names:
//
//      5  "ZVLT2"
//     12  a nonce
//     48  the file's own key, sealed under the vault's key with that nonce
//         then the content in pieces of up to 256 KiB, each behind its length (4 bytes):
//         sealed under the file's key with the piece's number as nonce. Associated data: 1 for the
//         last piece or else 0 (1 byte), the number once more (4 bytes).
//
// All numbers are big-endian, everything is sealed with AES-256-GCM. So a piece that was changed,
// moved, or taken from another file doesn't open, and a file without its end isn't taken for whole.
// The first version, "ZVLT1", is still read: it doesn't mark the last piece, but ends with the
// length FF FF FF FF.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "platform/crypto.h"
#include "platform/files.h"

namespace zarn::vault {

constexpr size_t VAULT_CHUNK = 262144;

// 32 bytes that leave the memory with their owner.
class Key {
  public:
    explicit Key(std::string_view bytes);
    Key(const Key&) = default;
    Key& operator=(const Key&) = default;
    ~Key() { wipe(bytes_.data(), bytes_.size()); }
    static Key random();
    operator std::string_view() const { return {bytes_.data(), bytes_.size()}; }

  private:
    std::array<char, 32> bytes_;
};

// Seals a file as it arrives. The vault's key is needed at the very end only: until then the file's
// own key is nowhere but here, and what is on the disk opens for nobody.
class BlobWriter {
  public:
    explicit BlobWriter(int file);  // empty, and open as long as this is
    void write(std::string_view piece);
    void finish();  // the content is complete
    void seal_for(const Key& vault_key);
    uint64_t size() const { return size_; }  // of the content
    static uint64_t sealed_size(uint64_t content);

  private:
    void put_chunk(bool last);

    int file_;
    Key file_key_ = Key::random();
    Gcm cipher_{file_key_};
    std::string chunk_, sealed_;
    uint32_t index_ = 0;
    uint64_t size_ = 0;
};

// Reads one back. Nothing is read before the first call of next(). A fault is a ValueError, thrown
// where it is found: the pieces until there are good.
class BlobReader {
  public:
    BlobReader(const Key& vault_key, Fd file) : vault_key_(vault_key), file_(std::move(file)) {}
    std::string_view next();  // valid until the next call; empty at the end

  private:
    void open();
    bool read_chunk();
    void open_chunk();

    Key vault_key_;
    Fd file_;
    std::unique_ptr<Gcm> cipher_;  // none until the header was read
    std::string sealed_, text_;
    uint64_t left_ = 0;  // bytes of the file behind the last one read
    uint32_t index_ = 0;
    bool first_version_ = false, ended_ = false;
};

// Writes a whole blob into an empty file; `next` gives pieces of any size, an empty one at the end.
// Returns the size of the content.
uint64_t vault_encrypt(const Key& key, const std::function<std::string_view()>& next, int file);
std::string vault_decrypt(const Key& key, Fd file);

bool opens_with(const Fd& file, const Key& key);  // judged by the header alone

}  // namespace zarn::vault
