#include "accounts/users.h"

#include <gtest/gtest.h>

#include "accounts/passwords.h"
#include "core/db.h"
#include "core/settings_tables.h"
#include "platform/errors.h"
#include "platform/http.h"
#include "platform/text.h"
#include "support/trouble.h"

namespace zarn::accounts {
namespace {

struct WebUsers : ::testing::Test {
    void SetUp() override {
        init_db();
        CONFIG.update([](json_object& all) {
            all = {
                {"admin_user", "root"},
                {"admin_hash", "old"},
                {"web_users",
                 {{"root", {{"role", "admin"}, {"hash", "scrypt:1024:8:1$s$d"}}},
                  {"zoe", {{"role", "tenant"}}},
                  {"nobody", json_object{}},
                  {"alice", {{"role", "tenant"}, {"sess_epoch", 4}, {"of a newer version", 1}}}}}};
        });
    }
};

TEST_F(WebUsers, TenantsComeInTheOrderOfTheirCreation) {
    EXPECT_EQ(tenant_names(), (std::vector<std::string>{"zoe", "alice"}));
}

// Sessions from before there were roles have none.
TEST_F(WebUsers, OnlyAdministratorsAreSome) {
    for (const auto& [user, role, is] :
         std::vector<std::tuple<json, json, bool>>{{"root", nullptr, true},
                                                   {"alice", nullptr, false},
                                                   {"root", "admin", true},
                                                   {"root", "tenant", false},
                                                   {nullptr, "admin", false}}) {
        Request request({});
        const RequestScope scope(request);
        if (!user.is_null()) session().set("user", user);
        if (!role.is_null()) session().set("role", role);
        EXPECT_EQ(is_admin(), is) << user << role;
    }
}

TEST_F(WebUsers, ANewPasswordKeepsOnlyTheSessionThatSetIt) {
    Request request({});
    const RequestScope scope(request);
    session().set("user", "root");
    session().set("sev", 0);
    for (const auto& [user, epoch, own] : std::vector<std::tuple<std::string, int, int>>{
             {"alice", 5, 0}, {"zoe", 1, 0}, {"root", 1, 1}, {"root", 2, 2}}) {
        set_web_password(user, "new password");
        const std::string hash = text_of(user_value(user, "hash"));
        EXPECT_TRUE(check_pw(hash, "new password"));
        EXPECT_EQ(int_of(user_value(user, "sess_epoch")), epoch) << user;
        EXPECT_EQ(int_of(session().get("sev")), own) << user;
        EXPECT_EQ(CONFIG.text("admin_hash") == hash, user == "root");
    }
    EXPECT_THROW(set_web_password("gone", "new password"), ValueError);
    EXPECT_FALSE(is_web_user("gone"));

    const json_object saved = db([](Db& d) { return read_settings(d); });
    EXPECT_EQ(saved.at("web_users").at("alice").at("of a newer version"), 1);
    EXPECT_EQ(saved.at("web_users").at("root"), json(web_user("root")));
}

TEST_F(WebUsers, ResetTokensWorkOnceAndSideBySide) {
    const std::string first = make_reset_token("alice"), second = make_reset_token("alice");
    EXPECT_EQ(first.size(), 43u);
    EXPECT_EQ(reset_token_user(first), "alice");
    EXPECT_EQ(pop_reset_token(first), "alice");
    EXPECT_EQ(pop_reset_token(first), std::nullopt);
    EXPECT_EQ(pop_reset_token(second), "alice");

    // Whoever reads a mailbox that its owner has given up must not get in with a link from before.
    const std::string other = make_reset_token("zoe");
    const auto ends_with = [](const std::function<void()>& change) {
        const std::string token = make_reset_token("alice"), unused = make_reset_token("alice");
        EXPECT_EQ(reset_token_user(token), "alice");
        change();
        EXPECT_EQ(reset_token_user(token), std::nullopt);
        EXPECT_EQ(pop_reset_token(unused), std::nullopt);
    };
    ends_with([] { set_web_password("alice", "another one"); });
    ends_with([] {
        change_user("alice", [](json_object& record) { record["email"] = "new@example.com"; });
    });
    EXPECT_EQ(reset_token_user(other), "zoe");

    // For an hour, as the mails say, whatever the clock does.
    const std::string late = make_reset_token("zoe");
    testing::set_clock_ahead(-86400);
    testing::pass_time(3590);
    EXPECT_EQ(reset_token_user(late), "zoe");
    testing::pass_time(20);
    EXPECT_EQ(reset_token_user(late), std::nullopt);
    EXPECT_EQ(pop_reset_token(late), std::nullopt);
    testing::set_clock_ahead(0);
    testing::pass_time(-3610);
}

// Or the time of a refusal tells which names exist.
TEST_F(WebUsers, UnknownNamesCostAsMuchAsKnownOnes) {
    EXPECT_TRUE(dummy_hash().starts_with("scrypt:1024:8:1$"));
    EXPECT_EQ(dummy_hash(), dummy_hash());
}

}  // namespace
}  // namespace zarn::accounts
