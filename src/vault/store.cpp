#include "vault/store.h"

#include <fcntl.h>
#include <unistd.h>

#include "core/texts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/quota.h"
#include "storage/vault_names.h"
#include "vault/keys.h"
#include "web/large_answers.h"

namespace zarn::vault {
namespace {

constexpr size_t LONGEST_NAME = 255;
constexpr uint64_t CHECK_EVERY = 1 << 20;
// Some 100,000 files. Each page, download and change takes the whole index into memory.
constexpr off_t LONGEST_INDEX = 16 << 20;

void check_id(const std::string& bid) {
    if (bid.size() != 32 || bid.find_first_not_of("0123456789abcdef") != bid.npos) fail(404);
}

}  // namespace

IncomingFile::IncomingFile() {
    need(0);
    const auto index = Vault().folder.status(INDEX);
    if (index && index->st_size > LONGEST_INDEX) throw ValueError(t("vault_full"));
}

void IncomingFile::need(uint64_t content) {
    const Room entry = Room::exactly(4096);  // in the index, with the longest name
    if (!room_.reserve(Room::of_file(BlobWriter::sealed_size(content)) + entry))
        throw ValueError(t("quota_exceeded"));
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
    check_session_again();  // it took hours to arrive, perhaps
    const auto vault = OpenVault::unlocked();
    if (!vault) throw ValueError(t("vault_locked"));
    blob_.seal_for(vault->key);

    json_object index = vault->index();
    const std::string id = hex(random_bytes(16));
    index[id] = {{"name", name.empty() ? "file" : cut(name, LONGEST_NAME)},
                 {"size", blob_.size()},
                 {"ts", now()}};
    publish(std::move(spool_), vault->folder, blob_name(id), {.mode = 0600});
    try {
        vault->write_index(index);
    } catch (...) {
        vault->folder.remove(blob_name(id));
        throw;
    }
    TreeSize stored = TreeSize::of_file(BlobWriter::sealed_size(blob_.size()));
    stored.room += Room::exactly(dump_json(index[id]).size());
    storage::count_stored(storage::vault_dir_for(vault->user), stored);
}

Response vault_download(const std::string& bid) {
    const auto key = vault_get_key();
    if (!key) fail_locked();
    check_id(bid);
    const Turn turn = web::turn_for_much_memory();
    const Vault vault;
    const json_object index = vault.files(*key);
    const json& entry = member(index, bid);
    const std::string blob_file = blob_name(bid);
    if (!truthy(entry) || !vault.folder.status(blob_file)) fail(404);

    const auto blob = std::make_shared<BlobReader>(
        *key, vault.folder.open(vault.readable(blob_file, *key), O_RDONLY));
    Response response;
    response.headers = {
        {"Cache-Control", "no-store"},  // or the browser keeps a readable copy for itself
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
    const auto vault = OpenVault::unlocked();
    if (!vault) fail_locked();
    check_id(bid);
    const std::string file = blob_name(bid);
    try {
        json_object index = vault->index();
        // Before the new index is written: that may need the room. And what is still listed can be
        // deleted again, but a file that no index names would stay for ever.
        if (const auto status = vault->folder.status(file)) {
            vault->folder.remove(file);
            storage::count_removed(join_path(storage::vault_dir_for(vault->user), file),
                                   TreeSize::of_file(uint64_t(status->st_size)));
        }
        const std::string name = text_of(member(member(index, bid), "name"));
        remove_member(index, bid);
        vault->write_index(index);
        if (!name.empty()) flash(fill(t("vault_deleted"), {{"name", name}}));
    } catch (const ValueError& error) {
        flash(error.what(), "err");
    } catch (const OsError& error) {
        log_warning("a vault file wasn't deleted: %s", error);
        flash(fill(t("vault_del_failed"), {{"why", error.reason()}}), "err");
    }
    return redirect(url_for("vault_page"));
}

}  // namespace zarn::vault
