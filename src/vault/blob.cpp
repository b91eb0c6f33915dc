#include "vault/blob.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace zarn::vault {
namespace {

constexpr std::string_view VAULT_MAGIC = "ZVLT2";
constexpr std::string_view VAULT_MAGIC_V1 = "ZVLT1";  // still read
constexpr size_t WRAPPED_KEY = 32 + GCM_TAG, LENGTH = 4;
constexpr size_t HEADER = VAULT_MAGIC.size() + GCM_NONCE + WRAPPED_KEY;
constexpr uint32_t END_OF_V1 = 0xFFFFFFFF;

std::string big_endian(uint32_t number) {
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

uint32_t from_big_endian(std::string_view bytes) {
    uint32_t number = 0;
    for (const char byte : bytes) number = number << 8 | uint8_t(byte);
    return number;
}

std::string chunk_nonce(uint32_t index) {
    return std::string(GCM_NONCE - 4, '\0') + big_endian(index);
}

// As many bytes as there still are, `most` at the most.
size_t read_full(int file, char* buffer, size_t most) {
    size_t got = 0;
    while (got < most) {
        const ssize_t some = ::read(file, buffer + got, most - got);
        if (some < 0 && errno == EINTR) continue;
        if (some < 0) throw_errno();
        if (some == 0) break;
        got += size_t(some);
    }
    return got;
}

// The key of a file, out of its header. What isn't such a file is a ValueError.
Key unwrap(std::string_view header, const Key& vault_key) {
    const auto magic = header.substr(0, VAULT_MAGIC.size());
    if (magic != VAULT_MAGIC && magic != VAULT_MAGIC_V1) throw ValueError("not a vault file");
    if (header.size() < HEADER) throw ValueError("bad header");
    auto key = gcm_open(vault_key, header.substr(magic.size(), GCM_NONCE),
                        header.substr(magic.size() + GCM_NONCE));
    if (!key) throw ValueError("wrong key");
    const Key result(*key);
    wipe(*key);
    return result;
}

std::string read_header(int file) {
    std::string header(HEADER, '\0');
    header.resize(read_full(file, header.data(), HEADER));
    return header;
}

}  // namespace

Key::Key(std::string_view bytes) {
    if (bytes.size() != bytes_.size()) throw ValueError("a key has 32 bytes");
    std::ranges::copy(bytes, bytes_.begin());
}

Key Key::random() {
    std::string bytes = random_bytes(32);
    const Key key(bytes);
    wipe(bytes);
    return key;
}

// --- Writing ---

BlobWriter::BlobWriter(int file) : file_(file) {
    if (::lseek(file_, HEADER, SEEK_SET) < 0) throw_errno();
}

uint64_t BlobWriter::sealed_size(uint64_t content) {
    const uint64_t pieces = std::max<uint64_t>(1, (content + VAULT_CHUNK - 1) / VAULT_CHUNK);
    return HEADER + content + pieces * (LENGTH + GCM_TAG);
}

void BlobWriter::write(std::string_view piece) {
    size_ += piece.size();
    while (!piece.empty()) {
        // A full one waits for what follows: it may be the last.
        if (chunk_.size() == VAULT_CHUNK) put_chunk(false);
        const size_t fits = std::min(piece.size(), VAULT_CHUNK - chunk_.size());
        chunk_ += piece.substr(0, fits);
        piece.remove_prefix(fits);
    }
}

void BlobWriter::finish() {
    put_chunk(true);
    std::string().swap(chunk_);  // a form may hold many files
    std::string().swap(sealed_);
}

void BlobWriter::put_chunk(bool last) {
    sealed_.resize(LENGTH + chunk_.size() + GCM_TAG);
    sealed_.replace(0, LENGTH, big_endian(uint32_t(chunk_.size() + GCM_TAG)));
    cipher_.seal(chunk_nonce(index_), char(last) + big_endian(index_), chunk_,
                 sealed_.data() + LENGTH);
    write_all(file_, sealed_);
    wipe(chunk_);
    index_++;
}

void BlobWriter::seal_for(const Key& vault_key) {
    const std::string nonce = random_bytes(GCM_NONCE);
    const std::string header =
        std::string(VAULT_MAGIC) + nonce + gcm_seal(vault_key, nonce, file_key_);
    if (::pwrite(file_, header.data(), HEADER, 0) != ssize_t(HEADER)) throw_errno();
}

uint64_t vault_encrypt(const Key& key, const std::function<std::string_view()>& next, int file) {
    BlobWriter writer(file);
    for (auto piece = next(); !piece.empty(); piece = next()) writer.write(piece);
    writer.finish();
    writer.seal_for(key);
    return writer.size();
}

// --- Reading ---

void BlobReader::open() {
    struct stat status {};
    if (::fstat(file_.get(), &status) != 0) throw_errno();
    const std::string header = read_header(file_.get());
    cipher_ = std::make_unique<Gcm>(unwrap(header, vault_key_));
    first_version_ = header.starts_with(VAULT_MAGIC_V1);
    left_ = uint64_t(status.st_size) - HEADER;
}

std::string_view BlobReader::next() {
    if (!cipher_) open();
    while (!ended_ && read_chunk()) {
        open_chunk();
        if (!text_.empty()) return text_;
    }
    return {};
}

// False at the end mark of a first version.
bool BlobReader::read_chunk() {
    char length[LENGTH];
    if (left_ < LENGTH || read_full(file_.get(), length, LENGTH) < LENGTH)
        throw ValueError("truncated");
    left_ -= LENGTH;
    const uint32_t size = from_big_endian({length, LENGTH});
    if (first_version_ && size == END_OF_V1) return !(ended_ = true);
    // A damaged length must not make us reserve gigabytes.
    if (size > left_) throw ValueError("truncated chunk");
    sealed_.resize(size);
    if (read_full(file_.get(), sealed_.data(), size) < size) throw ValueError("truncated chunk");
    left_ -= size;
    return true;
}

void BlobReader::open_chunk() {
    text_.resize(sealed_.size() - std::min(sealed_.size(), GCM_TAG));
    const std::string nonce = chunk_nonce(index_), number = big_endian(index_);
    index_++;
    const auto opens = [&](const std::string& mark) {
        return cipher_->open(nonce, mark + number, sealed_, text_.data());
    };
    if (first_version_) {
        if (!opens("")) throw ValueError("tampered chunk");
        return;
    }
    // Only the seal tells which one is the last. Nothing behind it makes that likely.
    ended_ = left_ == 0;
    if (opens({char(ended_)})) return;
    ended_ = !ended_;
    if (!opens({char(ended_)})) throw ValueError("tampered chunk");
}

bool opens_with(const Fd& file, const Key& key) {
    try {
        unwrap(read_header(file.get()), key);
        return true;
    } catch (const ValueError&) {
        return false;
    }
}

std::string vault_decrypt(const Key& key, Fd file) {
    BlobReader reader(key, std::move(file));
    std::string text;
    for (auto piece = reader.next(); !piece.empty(); piece = reader.next()) text += piece;
    return text;
}

}  // namespace zarn::vault
