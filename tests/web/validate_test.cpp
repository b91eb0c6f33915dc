/*
 * Checks the account input rules by calling them directly, without starting a panel. Folder paths,
 * emails and usernames give a plain yes or no, while a refused password gives a text in the
 * language of the current request, so that test sets up a request first. Generated passwords are
 * random and are therefore judged over many draws.
 */
#include "accounts/validate.h"

#include <gtest/gtest.h>

#include <set>

#include "core/texts.h"
#include "platform/http.h"

namespace zarn::web {
namespace {

// The forms of single names and addresses are tested with their patterns.
TEST(Validators, TakeFolderPathsThatNeverClimb) {
    // Outer spaces and slashes are tolerated, and eight levels are the most: the same path with a
    // ninth is refused below.
    for (const char* good : {"a", " /My files/b.c/ ", "1/2/3/4/5/6/7/8"})
        EXPECT_TRUE(accounts::valid_folder_path(good)) << good;
    for (const char* bad :
         {"", "/", " // ", "a//b", "a/../b", "a/.", "a\n/b", "a /\n/", "1/2/3/4/5/6/7/8/9"})
        EXPECT_FALSE(accounts::valid_folder_path(bad)) << bad;
    // Whitespace around an email is accepted, but a username with a leading space is not.
    EXPECT_TRUE(accounts::valid_email(" a@b.c\n"));
    EXPECT_FALSE(accounts::valid_username(" a"));
}

TEST(Validators, SayWhyAPasswordIsRefused) {
    // The scope must live through the loop, as the expected texts are the "ro" ones that this
    // cookie selects.
    Request request({.headers = {{"Cookie", "lang=ro"}}});
    const RequestScope scope(request);
    // Length counts characters, not bytes: seven ș take 14 bytes in UTF-8 and are still too short.
    // The \x7f literal is split because the d and e of "delete" would be read as more hex digits.
    for (const auto& [password, key] :
         std::vector<std::pair<std::string, std::string>>{{"", "pw_invalid"},
                                                          {"with\ttab", "pw_invalid"},
                                                          {"with\x7f"
                                                           "delete",
                                                           "pw_invalid"},
                                                          {"seven77", "pw_too_short"},
                                                          {"șșșșșșș", "pw_too_short"},
                                                          {"șșșșșșșș", ""},
                                                          {"PassWord", "pw_not_default"},
                                                          {"two words", ""}})
        EXPECT_EQ(accounts::password_policy_error(password).value_or(""),
                  key.empty() ? "" : t_in(key, "ro"))
            << password;
}

TEST(Validators, GeneratedPasswordsHoldEveryKindOfCharacter) {
    std::set<std::string> seen;
    for (int i = 0; i < 300; i++) {
        // Length 4 is the tightest case, with room for exactly one character of each of the four
        // kinds.
        const std::string password = accounts::gen_password(i % 2 ? 4 : 12);
        EXPECT_EQ(password.size(), i % 2 ? 4u : 12u);
        for (const char* kind :
             {"abcdefghijkmnopqrstuvwxyz", "ABCDEFGHJKLMNPQRSTUVWXYZ", "23456789", "!@#$%^&*-_=+"})
            EXPECT_NE(password.find_first_of(kind), password.npos) << password;
        EXPECT_EQ(password.find_first_of("lIO01"), password.npos) << password;
        seen.insert(password);
    }
    // At least 291 of the 300 must differ, which leaves room for a few chance repeats.
    EXPECT_GT(seen.size(), 290u);
    // A shorter request is raised to 4, the least that can hold every kind.
    EXPECT_EQ(accounts::gen_password(1).size(), 4u);
}

}  // namespace
}  // namespace zarn::web
