// Folders are opened below one that is already open, never through a link, and the stack doesn't grow
// with the depth.
#include "platform/tree.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>

#include "platform/publish.h"
#include "platform/silent_disks.h"

namespace zarn {
namespace {

// A folder that can't be opened is passed over, but not when the panel is what lacks something:
// half a count would look like a whole one.
Fd or_nothing(int folder) {
    if (folder < 0 && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) throw_errno();
    return Fd(folder);
}

// Through no link, neither on the way nor at the end.
Fd try_open(int folder, const char* path, int flags = O_RDONLY | O_DIRECTORY, uint64_t limits = 0) {
    struct open_how how {};
    how.flags = uint64_t(flags | O_CLOEXEC);
    how.resolve = RESOLVE_NO_SYMLINKS | limits;
    return or_nothing(int(::syscall(SYS_openat2, folder, path, &how, sizeof how)));
}

Fd try_open_below(int folder, std::string_view path, int flags = O_RDONLY | O_DIRECTORY,
                  uint64_t limits = 0) {
    std::string relative(path.substr(std::min(path.find_first_not_of('/'), path.size())));
    return try_open(folder, relative.empty() ? "." : relative.c_str(), flags,
                    limits | RESOLVE_BENEATH);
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
                if (auto type = type_of(folder, entry->d_name, entry->d_type); type != DT_UNKNOWN)
                    each(name, type);
            }
        }
    }

  private:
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
                Base{or_nothing(::fcntl(folder.get(), F_DUPFD_CLOEXEC, 0)), length_});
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

    // Gives half of what waits away, those whose turn would come last, for somebody else to go
    // through.
    std::optional<Descent> split() {
        if (ahead_.empty()) return {};
        Descent other(limits_);
        other.path_ = path_;  // they all lie beside the way to this folder
        const auto half = ahead_.begin() + long(ahead_.size() + 1) / 2;
        other.ahead_.assign(std::move_iterator(ahead_.begin()), std::move_iterator(half));
        ahead_.erase(ahead_.begin(), half);
        return other;
    }

    void enter(std::string_view name, Note note) {  // later: what was entered last comes first
        ahead_.push_back({std::string(name), length_, base_, std::move(note)});
    }
    void come_back(Note note) {  // here, after every folder that is entered from now on
        ahead_.push_back({here_.name, here_.parent, here_.base, std::move(note)});
    }

  private:
    explicit Descent(uint64_t limits) : limits_(limits) {}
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
// a large tree: whoever has nothing to do is given folders by one who has many.
class Measurement {
  public:
    using Sizes = std::map<std::string, TreeSize>;
    Measurement(Sizes& sizes, std::atomic<uint64_t>* seen) : sizes_(sizes), seen_(seen) {}

    void add(const std::string& path, TreeSize* size) { starts_.emplace_back(path, size); }
    void run() {
        working_ = 1;
        work();
        for (auto& helper : helpers_) helper.join();
        if (error_) std::rethrow_exception(error_);
    }

  private:
    struct Part {
        Descent<TreeSize*> way;
        std::string root;  // where it began
    };
    struct Worker {
        FolderReader reader;
        std::map<TreeSize*, TreeSize> found;
        size_t entries = 0;
    };
    static constexpr size_t ALONE = 20'000;  // entries that aren't worth a second thread
    static constexpr size_t HELPERS = 3;

    void work() {
        Worker worker;
        try {
            while (auto part = next_part()) go_through(std::move(*part), worker);
        } catch (...) {
            std::lock_guard lock(lock_);
            error_ = std::current_exception();
            working_--;
            changed_.notify_all();
        }
        std::lock_guard lock(lock_);
        for (auto& [size, more] : worker.found) *size += more;
    }

    std::optional<Part> next_part() {
        std::unique_lock lock(lock_);
        working_--;
        hungry_++;
        changed_.wait(lock, [&] { return !parts_.empty() || !starts_.empty() || working_ == 0; });
        hungry_--;
        if (parts_.empty() && starts_.empty()) {
            changed_.notify_all();
            return {};
        }
        working_++;
        if (!parts_.empty()) {
            Part part = std::move(parts_.back());
            parts_.pop_back();
            return part;
        }
        const auto [path, size] = std::move(starts_.back());
        starts_.pop_back();
        lock.unlock();
        // Opened only now: there may be more of them than files a program may have open.
        return Part{{is_on_silent_disk(path) ? Fd() : try_open(AT_FDCWD, c_text(path)), size},
                    path};
    }

    void go_through(Part part, Worker& worker) {
        while (part.way.next()) {
            if (hungry_)
                if (auto half = part.way.split()) {
                    std::lock_guard lock(lock_);
                    parts_.push_back({std::move(*half), part.root});
                    changed_.notify_one();
                }
            measure(part, worker);
            if (worker.entries > ALONE && !helped_.exchange(true)) get_help();
        }
    }

    // One folder: its files count, what it holds comes later.
    void measure(Part& part, Worker& worker) {
        auto& way = part.way;
        const std::string path = way.path().empty() ? part.root : join_path(part.root, way.path());
        if (is_on_silent_disk(path)) return;
        Fd folder = way.open();
        TreeSize* size = way.note();
        const auto own = sizes_.find(path);
        if (own != sizes_.end()) size = &own->second;
        TreeSize& sum = worker.found[size];
        worker.reader.read(folder.get(), [&](std::string_view name, unsigned char type) {
            worker.entries++;
            if (seen_) ++*seen_;
            struct stat status;
            const auto look = [&] {
                return ::fstatat(folder.get(), name.data(), &status, AT_SYMLINK_NOFOLLOW) == 0;
            };
            if (type == DT_DIR) {
                if (is_hidden_name(name) && look() && is_roots_alone(status) && is_copy(name))
                    return;
                sum += TreeSize::of_folder();
                return way.enter(name, size);
            }
            if (!look()) return;
            sum += TreeSize::of_file(uint64_t(status.st_size));
        });
    }

    void get_help() {
        std::lock_guard lock(lock_);
        try {
            for (size_t i = 0; i < HELPERS; i++) {
                helpers_.emplace_back([this] { work(); });
                working_++;  // before its first look: that needs the lock
            }
        } catch (const std::system_error&) {
            // No more threads to be had: fewer do it too.
        }
    }

    Sizes& sizes_;  // its keys stay as they are meanwhile
    std::atomic<uint64_t>* const seen_;
    std::vector<std::pair<std::string, TreeSize*>> starts_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Part> parts_;
    std::vector<std::thread> helpers_;
    std::exception_ptr error_;
    size_t working_ = 0;
    std::atomic<size_t> hungry_ = 0;
    std::atomic<bool> helped_ = false;
};

}  // namespace

unsigned char type_of(int folder, const char* name, unsigned char told) {
    if (told != DT_UNKNOWN) return told;
    struct stat status {};
    if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0) return DT_UNKNOWN;
    return IFTODT(status.st_mode);
}

void Folder::each(const std::function<void(std::string_view, unsigned char)>& visit) const {
    if (!FolderReader().read(open(".", O_RDONLY | O_DIRECTORY).get(), visit)) throw_errno();
}

std::vector<Entry> Folder::list() const {
    std::vector<Entry> entries;
    each([&](std::string_view name, unsigned char type) {
        entries.push_back({std::string(name), type});
    });
    return entries;
}

Removed Folder::remove_tree(const std::string& path,
                            const std::function<bool(const struct stat&)>& may_go) const {
    const auto status = this->status(path);
    if (!status) return {};
    if (path.find('/') != path.npos)
        return below(parent_path(path)).remove_tree(base_name(path), may_go);
    Removed result;
    // The first reason counts. That a folder isn't empty follows from it.
    const auto note = [&](int error) {
        if (error == ENOENT) return;
        if (!result.error || result.error == ENOTEMPTY) result.error = error;
    };
    const auto remove = [&](int folder, const std::string& name, int kind) {
        struct stat status;
        bool goes =
            !may_go ||
            (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && may_go(status));
        if (goes && ::unlinkat(folder, name.c_str(), kind) != 0) note(errno);
    };
    const auto outcome = [&]() -> Removed {
        if (!this->status(path)) return {};
        return {result.error ? result.error : EBUSY};  // it may not go
    };
    if (!S_ISDIR(status->st_mode)) {
        remove(fd(), path, 0);
        return outcome();
    }

    // What is mounted in there belongs to somewhere else.
    constexpr bool EMPTIED = true;
    FolderReader reader;
    Descent<bool> way(try_open_below(fd(), path), !EMPTIED, RESOLVE_NO_XDEV);
    while (way.next()) {
        if (way.note() == EMPTIED) {
            remove(way.open_parent().get(), way.name(), AT_REMOVEDIR);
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
        for (auto& name : others) remove(folder.get(), name, 0);
    }
    // Whatever stayed keeps its folders in place, up to this one.
    remove(fd(), path, AT_REMOVEDIR);
    return outcome();
}

namespace {

void walk(Fd root, bool with_status, const std::function<bool(const WalkEntry&)>& visit) {
    FolderReader reader;
    Descent<int> way(std::move(root), 0);
    while (way.next()) {
        const Folder folder(way.open());
        reader.read(folder.fd(), [&](std::string_view name, unsigned char type) {
            struct stat status;
            if (with_status &&
                ::fstatat(folder.fd(), name.data(), &status, AT_SYMLINK_NOFOLLOW) != 0)
                return;
            auto path = way.path_of(name);
            bool enter = visit({path, path.substr(path.size() - name.size()), type, way.note(),
                                with_status ? &status : nullptr, folder});
            if (enter && type == DT_DIR) way.enter(name, way.note() + 1);
        });
    }
}

}  // namespace

void walk_tree(const Folder& root, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit) {
    walk(root.open(".", O_RDONLY | O_DIRECTORY), with_status, visit);
}

void walk_tree(const std::string& real_path, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit) {
    walk(try_open(AT_FDCWD, c_path(real_path)), with_status, visit);
}

std::vector<TreeSize> measure_folders(const std::vector<std::string>& folders,
                                      std::atomic<uint64_t>* seen) {
    std::map<std::string, TreeSize> sizes;  // by real path
    for (auto& folder : folders) sizes[folder];
    // The nearest wanted folder above a path, or the end.
    auto holder = [&](std::string path) {
        auto found = sizes.end();
        while (path != "/" && found == sizes.end()) found = sizes.find(path = parent_path(path));
        return found;
    };
    Measurement measurement(sizes, seen);
    for (auto& [path, size] : sizes)
        if (holder(path) == sizes.end())  // else it is measured on the way through that one
            measurement.add(path, &size);
    measurement.run();
    for (auto size = sizes.rbegin(); size != sizes.rend(); ++size)  // inner folders come last
        if (auto outer = holder(size->first); outer != sizes.end()) outer->second += size->second;
    std::vector<TreeSize> result;
    for (auto& path : folders) result.push_back(sizes[path]);
    return result;
}

}  // namespace zarn
