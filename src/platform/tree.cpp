// Everything that goes through folders. Trees may be deeper than the system's limit on a path, and
// others may be changing them meanwhile: folders are opened below one that is already open, never
// through a link, and the stack doesn't grow with the depth.
#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/files.h"

namespace zarn {
namespace {

Fd try_open_below(int folder, std::string_view path, int flags = O_RDONLY | O_DIRECTORY,
                  uint64_t limits = 0) {
    std::string relative(path.substr(std::min(path.find_first_not_of('/'), path.size())));
    struct open_how how {};
    how.flags = uint64_t(flags | O_CLOEXEC);
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS | limits;
    return Fd(int(::syscall(SYS_openat2, folder, relative.empty() ? "." : relative.c_str(), &how,
                            sizeof how)));
}

class FolderReader {
  public:
    // Calls each(name, type) for what an open folder holds. False when it can't be read to its end.
    template <class Each>
    bool read(int folder, Each each) {
        for (;;) {
            long got = ::syscall(SYS_getdents64, folder, buffer_.get(), SIZE);
            if (got <= 0) return got == 0;
            for (long at = 0; at < got;) {
                auto* entry = reinterpret_cast<const dirent64*>(buffer_.get() + at);
                at += entry->d_reclen;
                std::string_view name = entry->d_name;
                if (name == "." || name == "..") continue;
                if (auto type = type_of(folder, *entry); type != DT_UNKNOWN) each(name, type);
            }
        }
    }

  private:
    static unsigned char type_of(int folder, const dirent64& entry) {
        if (entry.d_type != DT_UNKNOWN) return entry.d_type;
        struct stat status {};
        if (::fstatat(folder, entry.d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) return DT_UNKNOWN;
        return IFTODT(status.st_mode);
    }

    static constexpr size_t SIZE = 64 << 10;
    std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(SIZE);
};

// The way through a tree: each folder before what it holds, with a note that travels with it.
template <class Note>
class Descent {
  public:
    // `limits` are RESOLVE_ flags for what not to enter.
    Descent(Fd root, Note note, uint64_t limits = 0) : limits_(limits) {
        base_ = std::make_shared<Base>(Base{std::move(root), 0});
        ahead_.push_back({"", 0, base_, std::move(note)});
    }

    bool next() {  // goes on to the next folder that waits; false when none is left
        if (ahead_.empty()) return false;
        here_ = std::move(ahead_.back());
        ahead_.pop_back();
        base_ = here_.base;
        length_ = here_.parent;
        if (!here_.name.empty()) length_ = path_of(here_.name).size();  // the root has none
        return true;
    }
    Fd open() {  // nothing when the folder has gone or is closed to us
        Fd folder = try_open_below(base_->fd.get(), path().substr(base_->length),
                                   O_RDONLY | O_DIRECTORY, limits_);
        if (folder && length_ - base_->length > MOST_BELOW_BASE)
            base_ = std::make_shared<Base>(
                Base{Fd(::fcntl(folder.get(), F_DUPFD_CLOEXEC, 0)), length_});
        return folder;
    }
    Fd open_parent() const {
        return try_open_below(here_.base->fd.get(),
                              path().substr(here_.base->length, here_.parent - here_.base->length));
    }

    std::string_view path() const { return {path_.data(), length_}; }  // relative to the root
    std::string_view path_of(std::string_view name) {  // of something in this folder
        path_.resize(length_);
        if (length_) path_ += '/';
        return path_ += name;
    }
    const std::string& name() const { return here_.name; }
    const Note& note() const { return here_.note; }

    // Gives the folder away that would come last, opened, for somebody else to go through.
    struct Part {
        Fd folder;
        std::string path;
        Note note;
    };
    std::optional<Part> split() {
        if (ahead_.empty()) return {};
        const Step step = std::move(ahead_.front());
        ahead_.erase(ahead_.begin());
        std::string path = path_.substr(0, step.parent);  // this folder is below its parent
        if (!path.empty()) path += '/';
        path += step.name;
        return Part{try_open_below(step.base->fd.get(), path.substr(step.base->length)), path,
                    step.note};
    }

    void enter(std::string_view name, Note note) {  // later: what was entered last comes first
        ahead_.push_back({std::string(name), length_, base_, std::move(note)});
    }
    void come_back(Note note) {  // here, after every folder that is entered from now on
        ahead_.push_back({here_.name, here_.parent, here_.base, std::move(note)});
    }

  private:
    static constexpr size_t MOST_BELOW_BASE = 3000;  // and one more name still make a path
    struct Base {
        Fd fd;
        size_t length;  // of its path
    };
    struct Step {
        std::string name;
        size_t parent;  // length of the parent's path: `path_` begins with it when the turn comes
        std::shared_ptr<const Base> base;
        Note note;
    };
    uint64_t limits_;
    std::vector<Step> ahead_;
    Step here_;
    std::string path_;  // of this folder, `length_` long, perhaps with the name of an entry behind
    size_t length_ = 0;
    std::shared_ptr<const Base> base_;
};

// One measurement of many trees. Asking for a file's size is slow enough that several threads share
// a large tree: whoever has nothing to do is given a folder by one who has many.
class Measurement {
  public:
    using Sizes = std::map<std::string, TreeSize>;
    using Way = Descent<TreeSize*>;
    explicit Measurement(Sizes& sizes) : sizes_(sizes) {}

    // Its path is absolute. One that isn't open yet is opened when its turn comes.
    void add(Way::Part part) {
        std::lock_guard lock(lock_);
        parts_.push_back(std::move(part));
        changed_.notify_one();
    }
    void run() {
        working_ = 1;
        work();
        for (auto& helper : helpers_) helper.join();
    }

  private:
    static constexpr size_t ALONE = 20'000;  // entries that aren't worth a second thread
    static constexpr size_t HELPERS = 3;

    std::optional<Way::Part> next_part() {
        std::unique_lock lock(lock_);
        working_--;
        hungry_++;
        changed_.wait(lock, [&] { return !parts_.empty() || working_ == 0; });
        hungry_--;
        if (parts_.empty()) {
            changed_.notify_all();
            return {};
        }
        working_++;
        Way::Part part = std::move(parts_.back());
        parts_.pop_back();
        return part;
    }

    void work() {
        std::map<TreeSize*, TreeSize> found;
        FolderReader reader;
        size_t entries = 0;
        while (auto part = next_part()) {
            if (!part->folder)
                part->folder =
                    Fd(::open(part->path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            Way way(std::move(part->folder), part->note);
            while (way.next()) {
                if (hungry_)
                    if (auto more = way.split(); more && more->folder) {
                        more->path = join_path(part->path, more->path);
                        add(std::move(*more));
                    }
                entries += measure(way, part->path, reader, found);
                if (entries > ALONE) get_help();
            }
        }
        std::lock_guard lock(lock_);
        for (auto& [size, more] : found) {
            size->bytes += more.bytes;
            size->files += more.files;
        }
    }

    // One folder: its files count, what it holds comes later.
    size_t measure(Way& way, const std::string& root, FolderReader& reader,
                   std::map<TreeSize*, TreeSize>& found) {
        size_t entries = 0;
        Fd folder = way.open();
        TreeSize* size = way.note();
        if (auto own = sizes_.find(way.path().empty() ? root : join_path(root, way.path()));
            own != sizes_.end())
            size = &own->second;
        TreeSize& sum = found[size];
        reader.read(folder.get(), [&](std::string_view name, unsigned char type) {
            entries++;
            if (type == DT_DIR) return way.enter(name, size);
            struct stat status;
            if (type == DT_LNK && ::fstatat(folder.get(), name.data(), &status, 0) == 0 &&
                S_ISDIR(status.st_mode))
                return;
            if (::fstatat(folder.get(), name.data(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
            sum.bytes += uint64_t(status.st_size);
            sum.files++;
        });
        return entries;
    }

    void get_help() {
        std::lock_guard lock(lock_);
        if (!helpers_.empty()) return;
        try {
            for (size_t i = 0; i < HELPERS; i++, working_++)
                helpers_.emplace_back([this] { work(); });
        } catch (const std::system_error&) {
            // No more threads to be had: fewer do it too.
        }
    }

    Sizes& sizes_;  // its keys stay as they are meanwhile
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Way::Part> parts_;
    std::vector<std::thread> helpers_;
    size_t working_ = 0;
    std::atomic<size_t> hungry_ = 0;
};

}  // namespace

Fd open_below(const Fd& folder, const std::string& path, int flags) {
    c_path(path);
    Fd file = try_open_below(folder.get(), path, flags);
    if (!file) throw_errno(path);
    return file;
}

std::vector<Entry> list_folder(const std::string& path) {
    Fd folder = open_file(path, O_RDONLY | O_DIRECTORY);
    std::vector<Entry> entries;
    auto add = [&](std::string_view name, unsigned char type) {
        entries.push_back({std::string(name), type});
    };
    if (!FolderReader().read(folder.get(), add)) throw_errno(path);
    return entries;
}

bool remove_tree(const std::string& path, const std::function<bool(const struct stat&)>& may_go) {
    auto remove = [&](int folder, const std::string& name) {
        struct stat status;
        bool goes =
            !may_go ||
            (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && may_go(status));
        return goes && ::unlinkat(folder, name.c_str(), 0) == 0;
    };
    auto status = lstat_of(path);
    if (!status) return true;
    if (!S_ISDIR(status->st_mode)) return remove(AT_FDCWD, path) || !lstat_of(path);

    // What is mounted in there belongs to somewhere else.
    constexpr bool EMPTIED = true;
    FolderReader reader;
    Descent<bool> way(Fd(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)),
                      !EMPTIED, RESOLVE_NO_XDEV);
    while (way.next()) {
        if (way.note() == EMPTIED) {
            ::unlinkat(way.open_parent().get(), way.name().c_str(), AT_REMOVEDIR);
            continue;
        }
        Fd folder = way.open();
        if (!way.path().empty()) way.come_back(EMPTIED);
        std::vector<std::string> others;
        reader.read(folder.get(), [&](std::string_view name, unsigned char type) {
            if (type == DT_DIR)
                way.enter(name, !EMPTIED);
            else
                others.emplace_back(name);
        });
        for (auto& name : others) remove(folder.get(), name);
    }
    // Whatever stayed keeps its folders in place, up to this one.
    return ::rmdir(path.c_str()) == 0 || errno == ENOENT;
}

void walk_tree(const std::string& root, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit) {
    FolderReader reader;
    Descent<int> way(Fd(::open(c_path(root), O_RDONLY | O_DIRECTORY | O_CLOEXEC)), 0);
    while (way.next()) {
        Fd folder = way.open();
        reader.read(folder.get(), [&](std::string_view name, unsigned char type) {
            struct stat status;
            if (with_status &&
                ::fstatat(folder.get(), name.data(), &status, AT_SYMLINK_NOFOLLOW) != 0)
                return;
            auto path = way.path_of(name);
            bool enter = visit({path, path.substr(path.size() - name.size()), type, way.note(),
                                with_status ? &status : nullptr});
            if (enter && type == DT_DIR) way.enter(name, way.note() + 1);
        });
    }
}

std::vector<TreeSize> measure_folders(const std::vector<std::string>& folders) {
    std::map<std::string, TreeSize> sizes;  // by real path
    std::vector<std::string> real;
    for (auto& folder : folders) {
        real.push_back(real_path(folder));
        sizes[real.back()];
    }
    // The nearest wanted folder above a path, or the end.
    auto holder = [&](std::string path) {
        auto found = sizes.end();
        while (path != "/" && found == sizes.end()) found = sizes.find(path = parent_path(path));
        return found;
    };
    Measurement measurement(sizes);
    for (auto& [path, size] : sizes)
        if (holder(path) == sizes.end())  // else it is measured on the way through that one
            measurement.add({Fd(), path, &size});
    measurement.run();
    for (auto size = sizes.rbegin(); size != sizes.rend(); ++size)  // inner folders come last
        if (auto outer = holder(size->first); outer != sizes.end()) {
            outer->second.bytes += size->second.bytes;
            outer->second.files += size->second.files;
        }
    std::vector<TreeSize> result;
    for (auto& path : real) result.push_back(sizes[path]);
    return result;
}

}  // namespace zarn
