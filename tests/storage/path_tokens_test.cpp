// How names of any bytes travel through links and forms, and what is left of the names that
// clients send.
#include "storage/path_tokens.h"

#include <gtest/gtest.h>

#include "platform/http.h"
#include "routes.h"

namespace zarn::files {
namespace {

// Whatever bytes go into path_token must come back from detok unchanged: the empty name, a lone
// 0xFF that is no valid UTF-8, letters beyond ASCII and a line break. Tokens hold none of "=", "+"
// and "/", so that they can stand in a query as they are.
TEST(Paths, TokensCarryAnyBytes) {
    for (std::string path : {"", "a", "docs/2024", "50%?#+ x", "\xFF.txt", "Făină/😀.txt", "a\nb"}) {
        EXPECT_EQ(storage::detok(storage::path_token(path)), path);
        EXPECT_EQ(storage::path_token(path).find_first_of("=+/"), std::string::npos);
    }
    // Padding may be there or not, with the same result.
    EXPECT_EQ(storage::detok("_3w="), storage::detok("_3w"));
    // "/" is read like "_", both with the value 63. With "3" as 55 and "w" as 48 the bits are
    // 111111 110111 110000, which gives 0xFF, then 0x7C, the "|", and two spare zero bits.
    EXPECT_EQ(storage::detok("/3w"), "\xFF|");
    // Lengths of 5, 9 and 1 leave a single character over after the groups of four, and its six
    // bits make no byte. "abcé" holds bytes outside the alphabet.
    for (const char* bad : {"abcde", "abcdefghi", "a", "abcé"})
        EXPECT_THROW(storage::detok(bad), ValueError) << bad;
}

TEST(Paths, LinksArePlainWhereTheyCanBe) {
    install(panel("secret"));
    EXPECT_EQ(storage::browse_href(""), "/browse/");
    EXPECT_EQ(storage::download_href(""), "/download/");
    EXPECT_EQ(storage::browse_href("docs/2024"), "/browse/docs/2024");
    // Slashes stay, as they part the folders. A bare "?" would start the query and "#" the
    // fragment, so both are escaped, as is "%" itself.
    EXPECT_EQ(storage::download_href("docs/a b?#%.pdf"), "/download/docs/a%20b%3F%23%25.pdf");
    // A name that isn't valid UTF-8 leaves the path empty and travels as a token in "t".
    EXPECT_EQ(storage::download_href("docs/\xFF.txt"),
              "/download/?t=" + storage::path_token("docs/\xFF.txt"));
}

TEST(Paths, CleansNamesOfClients) {
    // Slashes and white space part words, which "_" then joins; other characters outside the plain
    // set vanish, and dots and underscores at the ends are cut. So "日本語.txt" shrinks to ".txt" and
    // then to "txt". The name with a NUL gives its length, or the string would end after "a".
    for (auto& [name, clean] : std::vector<std::pair<std::string, std::string>>{
             {"../../etc/passwd", "etc_passwd"},
             {"My Report (final).pdf", "My_Report_final.pdf"},
             {"Héllo  wörld.txt", "Hello_world.txt"},
             {"日本語.txt", "txt"},
             {"a\x1C\tb", "a_b"},
             {"<img src=x onerror=alert(1)>", "img_srcx_onerroralert1"},
             {"..._", ""},
             {"日本語", ""},
             {std::string("a\0b", 3), "ab"}})
        EXPECT_EQ(storage::secure_filename(name), clean);
}

TEST(Paths, KeepsNamesInOtherScripts) {
    // Where the strict cleaning would lose letters of another script, the name is kept with its
    // spaces, less folders, control characters and marks that turn the direction of text. "Poză"
    // loses no letter, as "ă" becomes "a", and so gets the strict form. "(!).pdf" would shrink to
    // "pdf" and is kept whole.
    for (auto& [name, kept] : std::vector<std::pair<std::string, std::string>>{
             {"Договор.docx", "Договор.docx"},
             {" ../..\x1F/日本語", "日本語"},
             {"..../\u202Eجدول 年\x7F\n.xlsx", "جدول 年.xlsx"},
             {"(!).pdf", "(!).pdf"},
             {"Ж.exe. .", "Ж.exe"},  // Windows drops them
             {"Фото 2024.jpg", "Фото 2024.jpg"},
             {"Poză de la mare.jpg", "Poza_de_la_mare.jpg"},
             {"My Report.pdf", "My_Report.pdf"},
             {"../../etc/passwd", "etc_passwd"},
             {".htaccess", "htaccess"},
             {"...", ""},
             {"/ .", ""}})
        EXPECT_EQ(storage::upload_name(name), kept);
}

}  // namespace
}  // namespace zarn::files
