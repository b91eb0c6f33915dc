#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"

namespace zarn::files {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

struct Deletes : ::testing::Test {
    Panel panel{{{"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client admin = panel.signed_in("admin");

    void SetUp() override {
        for (const char* folder : {"alice/docs/old", "datastore1", "alice.vault", "office"})
            make_folders(at(folder));
        for (const char* file : {"alice/a.txt", "alice/docs/old/b", "alice/\xFF", "office/c"})
            replace_file(at(file), "x");
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
};

TEST_F(Deletes, OneFileAtATime) {
    const auto remove = [&](const std::string& path) {
        return admin.post("/files/delete", {{"path", storage::path_token(path)},
                                            {"base", storage::path_token("alice")}});
    };
    EXPECT_EQ(admin.said(remove("alice/a.txt")), "File 'a.txt' deleted.");
    EXPECT_EQ(admin.said(remove("alice/a.txt")), "File not found.");
    EXPECT_EQ(admin.said(remove("alice/docs")), "File not found.");
    EXPECT_EQ(admin.said(remove("alice/\xFF")), "File '\uFFFD' deleted.");
    EXPECT_EQ(remove("../x").status, 400);
    EXPECT_EQ(remove("alice.vault/x").status, 400);
    EXPECT_EQ(
        admin.post("/files/delete", {{"path", storage::path_token("office/c")}, {"base", "abcde"}})
            .status,
        400);
    EXPECT_TRUE(is_file(at("office/c")));
}

TEST_F(Deletes, FoldersUnlessOthersDependOnThem) {
    for (auto& [path, message] : std::vector<std::pair<std::string, std::string>>{
             {"alice/docs", "Folder 'docs' and all its contents were deleted."},
             {"alice/docs", "Folder not found."},
             {"", "Folder not found."},
             {"office/c", "Folder not found."},
             {"datastore1", "This is a datastore (a mounted disk)."},
             {"alice", "This is a tenant's area."}})
        EXPECT_TRUE(admin.said(admin.post("/folders/delete", {{"path", storage::path_token(path)}}))
                        .starts_with(message))
            << path;
    EXPECT_FALSE(exists(at("alice/docs")));
    EXPECT_TRUE(exists(at("alice/a.txt")));
}

TEST_F(Deletes, ASelectionAsFarAsPossible) {
    Values form{{"base", storage::path_token("alice")}};
    for (const char* path :
         {"alice/a.txt", "alice/a.txt", "office", "datastore1", "alice.vault", "", "../x"})
        form.add("srcs", storage::path_token(path));
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected", form)),
              "2 item(s) deleted. 5 could not be deleted.");
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected")), "No items were deleted.");

    Values many;
    for (int i = 0; i < 1005; i++) {
        replace_file(at(format("alice/docs/%d", i)), "x");
        many.add("srcs", storage::path_token(format("alice/docs/%d", i)));
    }
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected", many)), "1000 item(s) deleted.");
    EXPECT_EQ(list_folder(at("alice/docs")).size(), 6u);
}

}  // namespace
}  // namespace zarn::files
