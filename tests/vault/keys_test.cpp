#include "vault/keys.h"

#include <gtest/gtest.h>

#include "platform/http.h"
#include "support/trouble.h"

namespace zarn::vault {
namespace {

TEST(UnlockedKeys, EndHalfAnHourAfterTheirLastUseAndServeNobodyElse) {
    Request request({});
    const RequestScope scope(request);
    const auto opens_after = [](int seconds) {
        testing::pass_time(seconds);
        return vault_get_key().has_value();
    };
    session().set("user", "ann");
    vault_put_key(Key::random());
    EXPECT_TRUE(opens_after(1790));
    EXPECT_TRUE(opens_after(1790));
    EXPECT_FALSE(opens_after(1810));

    vault_put_key(Key::random());
    session().set("user", "bob");  // signed in with what ann's browser still had
    EXPECT_FALSE(opens_after(0));
    session().set("user", "ann");
    EXPECT_FALSE(opens_after(0));
    testing::pass_time(-5390);
}

}  // namespace
}  // namespace zarn::vault
