/*
 * Streams a package into a Spool, compares its SHA-256 and unpacks it with libarchive. The steps
 * share one file descriptor and so one reading position, which is why check_digest() and each new
 * Archive go back to the start first. The package is read three times in all: for the digest, to
 * judge the members and to write them. Whatever is refused leaves as an exception, and clearing a
 * half-filled folder is up to the caller.
 */
#include "update/package.h"

#include <archive.h>
#include <archive_entry.h>
#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <memory>

#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::update {
namespace {

constexpr int64_t UPDATE_MAX_BYTES = 419430400;

// Seconds for the whole package: a server that sends a byte now and then must not keep an update
// under way for ever, since nobody can begin another.
constexpr double PATIENCE = 7200;

constexpr size_t PIECE = 1 << 18;
constexpr const char* PROGRAM = "zarnstorage";

// Needs the handle on which the call failed, reader or disk writer, because libarchive keeps the
// reason there.
[[noreturn]] void fail_with(archive* of) {
    const char* reason = archive_error_string(of);
    throw ValueError(reason ? reason : "the package can't be read");
}

class Archive {
  public:
    // Reads tar alone, plain or packed with gzip, bzip2 or xz. Other formats aren't enabled and
    // fail on opening.
    explicit Archive(const Spool& package) {
        ::lseek(package.fd.get(), 0, SEEK_SET);
        archive_read_support_format_tar(get());
        archive_read_support_filter_gzip(get());
        archive_read_support_filter_bzip2(get());
        archive_read_support_filter_xz(get());
        if (archive_read_open_fd(get(), package.fd.get(), PIECE) != ARCHIVE_OK) fail_with(get());
    }
    archive* get() const { return archive_.get(); }

    archive_entry* next() {  // null after the last
        archive_entry* entry = nullptr;
        const int result = archive_read_next_header(get(), &entry);
        if (result == ARCHIVE_EOF) return nullptr;
        // libarchive's codes fall as things get worse: a warning is -20 and still delivers the
        // entry, while -25 and -30 are failures.
        if (result < ARCHIVE_WARN) fail_with(get());
        return entry;
    }

  private:
    std::unique_ptr<archive, decltype(&archive_read_free)> archive_{archive_read_new(),
                                                                    archive_read_free};
};

// One of the two is there, depending on how the archive was written.
std::string name_of(archive_entry* entry) {
    const char* name = archive_entry_pathname(entry);
    if (!name) name = archive_entry_pathname_utf8(entry);
    if (!name) throw ValueError("a member of the package has no readable name");
    return name;
}

// Where a member goes. Only files and folders may be in a package, so nothing that it brings can
// lead a later member elsewhere.
std::string target_of(archive_entry* entry, const std::string& folder) {
    const std::string name = name_of(entry);
    const auto type = archive_entry_filetype(entry);
    // A hard link can carry the type of a regular file, so it is asked for separately.
    if (archive_entry_hardlink(entry) || (type != AE_IFREG && type != AE_IFDIR))
        throw ValueError("unsafe tar member: " + name);
    // Resolving comes before comparing. With the folder /srv/p, "a/../x" becomes /srv/p/x and
    // passes, while "../x" becomes /srv/x and is refused. An absolute name has to lie within the
    // folder by itself.
    const std::string target = real_path(name.starts_with('/') ? name : join_path(folder, name));
    if (!is_within(target, folder)) throw ValueError("tar path escapes dest: " + name);
    return target;
}

// The number from the archive, the last argument, is ignored. `found` stays null for an unknown
// name, and also for an entry that doesn't fit the buffer; both give 0.
la_int64_t user_id(void*, const char* name, la_int64_t) {
    char buffer[16384];
    passwd entry{}, *found = nullptr;
    if (name) ::getpwnam_r(name, &entry, buffer, sizeof buffer, &found);
    return found ? found->pw_uid : 0;
}
la_int64_t group_id(void*, const char* name, la_int64_t) {
    char buffer[16384];
    group entry{}, *found = nullptr;
    if (name) ::getgrnam_r(name, &entry, buffer, sizeof buffer, &found);
    return found ? found->gr_gid : 0;
}

}  // namespace

Spool download_package(const std::string& url,
                       const std::function<void(uint64_t bytes)>& progress) {
    Spool package = new_spool(spool_folder());
    const auto take = [&](std::string_view piece) {
        // Tested before writing, so the file never grows past the cap; a package of exactly that
        // size passes.
        if (package.size + piece.size() > uint64_t(UPDATE_MAX_BYTES))
            throw ValueError("package exceeds size cap");
        package.write(piece);
        progress(package.size);
        return true;
    };
    fetch_release(url, {.timeout = 30, .patience = PATIENCE, .on_body = take});
    return package;
}

void check_digest(const Spool& package, const std::string& sha256) {
    ::lseek(package.fd.get(), 0, SEEK_SET);
    Sha256 digest;
    for (std::string piece; !(piece = read_some(package.fd.get(), PIECE)).empty();)
        digest.add(piece);
    const std::string got = hex(digest.finish());
    // The manifest may give its digest in capitals, hence lower().
    if (!same_secret(got, lower(sha256)))
        throw ValueError(format("sha256 mismatch (got %s)", got.substr(0, 16)));
}

void safe_extract(const Spool& package, const std::string& folder) {
    // Members are compared by their resolved paths, so the folder must be resolved too; with a
    // symbolic link on the way to it, they would all seem to lie outside.
    const std::string place = real_path(folder);
    for (Archive members(package); archive_entry* entry = members.next();) target_of(entry, place);

    const std::unique_ptr<archive, decltype(&archive_write_free)> disk(archive_write_disk_new(),
                                                                       archive_write_free);
    archive_write_disk_set_options(
        disk.get(), ARCHIVE_EXTRACT_OWNER | ARCHIVE_EXTRACT_PERM | ARCHIVE_EXTRACT_TIME);
    archive_write_disk_set_user_lookup(disk.get(), nullptr, user_id, nullptr);
    archive_write_disk_set_group_lookup(disk.get(), nullptr, group_id, nullptr);
    for (Archive members(package); archive_entry* entry = members.next();) {
        // The entry gets its full target as its name, since the disk writer would take a relative
        // one from the process's working folder. It is worked out anew here, with the earlier
        // members already on the disk.
        archive_entry_copy_pathname(entry, target_of(entry, place).c_str());
        // A full disk is only a warning there.
        if (archive_read_extract2(members.get(), entry, disk.get()) != ARCHIVE_OK)
            fail_with(members.get());
    }
    // Folder permissions and times may be set only on closing, so an error can still turn up here.
    if (archive_write_close(disk.get()) != ARCHIVE_OK) fail_with(disk.get());
}

void sanity_new_dir(const std::string& folder) {
    if (!exists(join_path(folder, PROGRAM)))
        throw ValueError(format("package missing %s", PROGRAM));
}

}  // namespace zarn::update
