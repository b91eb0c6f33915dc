// A panel with two tenants, and short forms for what people do on it.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/owners.h"
#include "support/panel.h"

namespace zarn::admin {

using testing::Client;
using testing::Panel;

constexpr const char* PASSWORD = "a good password";

// Whether it is there within half a minute.
inline bool appears(const std::string& path) {
    for (const double end = steady_now() + 30; !exists(path); ::usleep(10'000))
        if (steady_now() > end) return false;
    return true;
}

// The tenants are alice and bob. Accounts are real and gone with the test's private host.
struct Admin : ::testing::Test {
    Panel panel{
        {{"web_users",
          {{"alice", Panel::user("alice", "tenant")}, {"bob", Panel::user("bob", "tenant")}}}}};
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");

    void TearDown() override {
        for (const std::string& name : storage::read_userlist()) run({"userdel", "-f", name});
        remove_file(USERLIST_FILE);
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }

    static std::string add(Client& client, const std::string& name, const std::string& folder = "",
                           const std::string& password = PASSWORD) {
        return client.said(
            client.submit(client.get("/"), "/users/add",
                          {{"username", name}, {"password", password}, {"new_folder", folder}}));
    }
    static std::string entry(const std::string& name) {
        return trim(run({"getent", "passwd", name}).out);
    }
    // "P" for an account with a password, "L" for a locked one.
    static std::string state(const std::string& name) {
        return split(run({"passwd", "-S", name}).out + "  ", " ").at(1);
    }
    static std::string owner(const std::string& path) {
        return trim(run({"stat", "-c", "%U:%G %a", path}).out);
    }
    // As soon as it is the wanted one, or after ten seconds: the panel sees to it in the background.
    static std::string owner_soon(const std::string& path, const std::string& wanted) {
        for (const double end = steady_now() + 10; owner(path) != wanted && steady_now() < end;)
            ::usleep(10'000);
        return owner(path);
    }
};

}  // namespace zarn::admin
