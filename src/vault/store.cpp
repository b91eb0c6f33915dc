#include "vault/store.h"

#include <fcntl.h>
#include <unistd.h>

#include "core/texts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/quota.h"
#include "vault/index.h"
#include "vault/keys.h"

namespace zarn::vault {
namespace {

constexpr size_t LONGEST_NAME = 255;
constexpr uint64_t CHECK_EVERY = 1 << 20;

// Answers 403 and 404 by itself.
Key key_for(const std::string& bid) {
    const auto key = vault_get_key();
    if (!key) fail(403);
    if (bid.size() != 32 || bid.find_first_not_of("0123456789abcdef") != bid.npos) fail(404);
    return *key;
}

}  // namespace

IncomingFile::IncomingFile() : spool_(new_spool(vault_dir())) {
    need(1);
}

void IncomingFile::need(uint64_t size) {
    if (!room_.reserve(size)) throw ValueError(t("quota_exceeded"));
}

void IncomingFile::write(std::string_view piece) {
    need(blob_.size() + piece.size());
    if (blob_.size() > next_check_) {
        next_check_ = blob_.size() + CHECK_EVERY;
        vault_get_key();  // in use for as long as files arrive
    }
    blob_.write(piece);
}

void IncomingFile::vault_store(const std::string& name) {
    need(blob_.size());
    // A large file takes its time: not while others wait for the lock.
    if (blob_.size() > CHECK_EVERY && ::fdatasync(spool_.fd.get()) != 0) throw_errno();
    const auto lock = lock_vault();
    const auto key = vault_get_key();
    if (!key) throw ValueError(t("vault_locked"));
    blob_.seal_for(*key);

    const std::string id = hex(random_bytes(16)), path = blob_path(id);
    publish(std::move(spool_), vault_dir(), base_name(path), {.mode = 0600});
    try {
        vault_update_index(*key, [&](json_object& index) {
            index[id] = {{"name", name.empty() ? "file" : cut(name, LONGEST_NAME)},
                         {"size", blob_.size()},
                         {"ts", now()}};
        });
    } catch (...) {
        remove_file(path);
        throw;
    }
    storage::count_stored(vault_dir(), blob_.size());
}

Response vault_download(const std::string& bid) {
    const Key key = key_for(bid);
    const json_object index = vault_read_index(key);
    const json& entry = member(index, bid);
    const std::string path = blob_path(bid);
    if (!truthy(entry) || !is_file(path)) fail(404);

    const auto blob = std::make_shared<BlobReader>(key, open_file(path, O_RDONLY));
    Response response;
    response.headers = {
        {"Content-Type", "application/octet-stream"},
        {"Content-Disposition", "attachment; filename*=UTF-8''" +
                                    percent_encode(text_of(member(entry, "name"), "file"), "/")}};
    Stream stream{[blob](const Writer& write) {
        for (auto piece = blob->next(); !piece.empty(); piece = blob->next())
            if (!write(piece)) return;
    }};
    if (const json& size = member(entry, "size"); !size.is_null())
        stream.length = uint64_t(int_of(size));
    response.body = std::move(stream);
    return response;
}

Response vault_delete(const std::string& bid) {
    key_for(bid);
    const auto lock = lock_vault();
    const Key key = key_for(bid);
    vault_update_index(key, [&](json_object& index) {
        // Before the new index is written: that may need the room. And what is still listed can be
        // deleted again, but a file that no index names would stay for ever.
        try {
            remove_file(blob_path(bid));
        } catch (const OsError& error) {
            log_warning("a deleted vault file stayed on the disk: %s", error);
        }
        remove_member(index, bid);
    });
    return redirect(url_for("vault_page"));
}

}  // namespace zarn::vault
