// The format of vault files, against bytes that another program made.
#include <fcntl.h>
#include <gtest/gtest.h>

#include "platform/text.h"
#include "support/panel.h"
#include "vault/blob.h"

namespace zarn::vault {
namespace {

using testing::TempFolder;

// "Hello, " and "vault", sealed in two pieces under the key 00 01 02 ... 1F.
const char* const SECOND_VERSION =
    "5a564c5432a0a1a2a3a4a5a6a7a8a9aaab19e681d1be31fb4795937227f488312e9f42b4fc795dab847be8c3"
    "629c4994e1fd46b3ff639383faa50e31dcaca4f10900000017d8ff9fbb3748e3914f3276bf6f03841c0fc92f"
    "3c52c03000000015b016e5fd53c6c5b0f0d90f91ca990af9534e5456d5";
const char* const FIRST_VERSION =
    "5a564c5431a0a1a2a3a4a5a6a7a8a9aaab19e681d1be31fb4795937227f488312e9f42b4fc795dab847be8c3"
    "629c4994e1fd46b3ff639383faa50e31dcaca4f10900000017d8ff9fbb3748e3fa6c2f3b5661b7b50b1a9488"
    "a9f140bd00000015b016e5fd53cde00292e3115a9ab424e52ae23f7fa1ffffffff";
constexpr size_t HEADER = 65, FIRST_CHUNK = HEADER + 4 + 7 + 16;

std::string from_hex(std::string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2)
        bytes += char(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
    return bytes;
}

struct Blobs : ::testing::Test {
    TempFolder folder;
    std::string path = folder / "blob";
    Key key{from_hex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f")};

    // What comes out of such a file, and what then goes wrong: "Hello, |truncated".
    std::string read(const std::string& bytes, const Key& with) {
        replace_file(path, bytes);
        BlobReader blob(with, open_file(path, O_RDONLY));
        std::string text;
        try {
            for (auto piece = blob.next(); !piece.empty(); piece = blob.next()) text += piece;
        } catch (const ValueError& error) {
            text += "|" + std::string(error.what());
        }
        return text;
    }
    std::string read(const std::string& bytes) { return read(bytes, key); }

    std::string written(const std::vector<std::string>& pieces) {
        replace_file(path, [&](int file) {
            size_t i = 0, size = 0;
            for (auto& piece : pieces) size += piece.size();
            EXPECT_EQ(
                vault_encrypt(
                    key, [&] { return i < pieces.size() ? std::string_view(pieces[i++]) : ""; },
                    file),
                size);
        });
        return read_file(path);
    }
};

TEST_F(Blobs, OfBothVersionsOpen) {
    const std::string second = from_hex(SECOND_VERSION), first = from_hex(FIRST_VERSION);
    EXPECT_EQ(read(second), "Hello, vault");
    EXPECT_EQ(read(first), "Hello, vault");
    EXPECT_EQ(read(second + "what follows isn't read"), "Hello, vault");
    EXPECT_EQ(read(first + "what follows isn't read"), "Hello, vault");
}

TEST_F(Blobs, ThatWereDamagedSayWhere) {
    const std::string blob = from_hex(SECOND_VERSION), old = from_hex(FIRST_VERSION);
    const std::string one = blob.substr(HEADER, FIRST_CHUNK - HEADER),
                      two = blob.substr(FIRST_CHUNK);
    const auto bent = [](std::string bytes, size_t at) { return bytes[at] ^= 1, bytes; };
    const struct {
        const char* what;
        std::string bytes, result;
    } cases[] = {
        {"nothing", "", "|not a vault file"},
        {"another version", "ZVLT3" + blob.substr(5), "|not a vault file"},
        {"half a header", blob.substr(0, 45), "|bad header"},
        {"a bent key", bent(blob, 30), "|wrong key"},
        {"no pieces", blob.substr(0, HEADER), "|truncated"},
        {"without the last piece", blob.substr(0, FIRST_CHUNK), "Hello, |truncated"},
        {"cut in a length", blob.substr(0, FIRST_CHUNK + 2), "Hello, |truncated"},
        {"cut in a piece", blob.substr(0, blob.size() - 1), "Hello, |truncated chunk"},
        {"a bent last piece", bent(blob, blob.size() - 1), "Hello, |tampered chunk"},
        {"pieces swapped", blob.substr(0, HEADER) + two + one, "|tampered chunk"},
        {"a length beyond the file", blob.substr(0, FIRST_CHUNK) + "\xFF\xFF\xFF\xFF",
         "Hello, |truncated chunk"},
        {"a piece without a seal", blob.substr(0, HEADER) + std::string("\0\0\0\3abc", 7),
         "|tampered chunk"},
        {"first version without its end", old.substr(0, old.size() - 4), "Hello, vault|truncated"},
        {"first version, bent", bent(old, HEADER + 5), "|tampered chunk"},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.bytes), c.result) << c.what;
    EXPECT_EQ(read(blob, Key::random()), "|wrong key");
}

TEST_F(Blobs, AreWrittenInFullPieces) {
    const struct {
        std::vector<std::string> pieces;
        size_t size;
    } cases[] = {
        {{}, 85},
        {{std::string(VAULT_CHUNK, 'a')}, 262229},
        {{std::string(VAULT_CHUNK, 'a'), "b"}, 262229 + 21},
        {{std::string(100, 'x'), std::string(599000, 'y'), std::string(900, 'z')},
         600000 + 65 + 3 * 20},
    };
    for (const auto& c : cases) {
        const std::string blob = written(c.pieces);
        EXPECT_EQ(blob.size(), c.size);
        EXPECT_EQ(read(blob), join(c.pieces, ""));
    }
    EXPECT_EQ(hex(written({std::string(600000, 'x')}).substr(HEADER, 4)), "00040010");
    EXPECT_NE(written({"same"}).substr(HEADER), written({"same"}).substr(HEADER))
        << "every file has its own key";
    EXPECT_NE(written({""}).substr(5, 12), written({""}).substr(5, 12))
        << "two keys sealed with one nonce would betray each other";
}

}  // namespace
}  // namespace zarn::vault
