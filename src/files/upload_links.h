// Upload links: guests who know one can leave files in one folder, for a time and within limits. What they
// may bring is measured as their maker's quota is: a link for 5 MB never takes more of that.
//
// A link's secret is the last part of its address; its id is the secret's SHA-256. Counters only
// grow, and a link that has stopped accepting files never starts again.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/json.h"
#include "storage/usage.h"

namespace zarn::files {

bool upload_links_enabled();
json upload_link_hours_default();  // how long a new one lives unless its maker says otherwise

struct UploadLink {
    std::string id, secret, emitter, target_dir, label;
    double created = 0, expires = 0;
    Room limit, used;                       // no limit: unlimited
    int64_t max_files = 0, used_files = 0;  // the same
    bool revoked = false;
    std::string pw_hash;  // "" for an open link

    std::string status() const;  // "active", "revoked", "expired" or "full"
    // Why one more file is refused: "revoked", "expired", "toomany", "toobig"; or "".
    std::string refusal(Room file = Room::of_file(0)) const;
};
struct ReceivedFile {
    std::string link_id, filename;
    int64_t size = 0;
    std::string ip;
    double ts = 0;
};

struct NewUploadLink {
    std::string emitter, target_dir, hours, label, password;
    int64_t max_bytes = 0, max_files = 0;
};
// Ended links count, too: their page lists them.
constexpr int UPLINKS_PER_USER = 1000;
// Returns its secret; "" where its maker has as many as he can have.
std::string new_upload_link(const NewUploadLink& link);

std::optional<UploadLink> upload_link_by_secret(const std::string& secret);
std::optional<UploadLink> upload_link_by_id(const std::string& id, const std::string& emitter);
// A user's newest links, and the last 5000 files that came through all of them; newest first.
std::vector<UploadLink> list_upload_links(const std::string& emitter);
std::vector<ReceivedFile> list_received_files(const std::string& emitter);

// Room for what a guest brings: together they can't pass the link's limit.
storage::Reservation room_behind(const UploadLink& link);
// Counts a file that has been stored, if the link still takes it: one step, so that files arriving
// together can't pass a limit. Returns the refusal, or "".
std::string admit_upload(const ReceivedFile& file);

void set_upload_link_password(const std::string& emitter, const std::string& id,
                              const std::string& password);
void revoke_upload_link(const std::string& emitter, const std::string& id);
int delete_upload_links(const std::string& emitter, const std::vector<std::string>& ids);
int delete_all_of(const std::string& user);
// For a folder that has moved: its links go with it, but reach nobody else's folders.
void move_links(const std::string& from, const std::string& to);
// For a folder that gets another owner: whoever has a link into it meant the former one's.
void revoke_links_into(const std::string& folder);

}  // namespace zarn::files
