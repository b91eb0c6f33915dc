#include "platform/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn {
namespace {

// The first match on PATH that can be run, or one that can't, which then fails with the right
// error.
std::string look_up(const std::string& name) {
    if (name.empty() || name.find('/') != name.npos) return name;
    const char* path = ::getenv("PATH");
    std::string found;
    for (auto& folder : split(path ? path : "/usr/sbin:/usr/bin:/sbin:/bin", ":")) {
        std::string file = join_path(folder.empty() ? "." : folder, name);
        if (!is_file(file)) continue;
        if (::access(file.c_str(), X_OK) == 0) return file;
        if (found.empty()) found = file;
    }
    return found;
}

Fd input_file(const std::string& input) {
    if (input.empty()) return open_file("/dev/null", O_RDONLY);
    // In memory and not a pipe: nobody has to feed it, and a program that doesn't read it does no
    // harm.
    Fd file(::memfd_create("input", MFD_CLOEXEC));
    if (!file) throw_errno();
    write_all(file.get(), input);
    ::lseek(file.get(), 0, SEEK_SET);
    return file;
}

struct Output {
    Output(std::function<void(std::string_view)> take, uid_t owner) : take(std::move(take)) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw_errno();
        read = Fd(ends[0]);
        write = Fd(ends[1]);
        if (owner && ::fchown(write.get(), owner, gid_t(-1)) != 0) throw_errno();
    }
    void take_some() {
        const std::string more = read_some(read.get(), 64 << 10);
        if (more.empty()) read = Fd();
        take(more);
    }
    Fd read, write;
    const std::function<void(std::string_view)> take;
};

struct Setup {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    Setup() {
        ::posix_spawn_file_actions_init(&files);
        ::posix_spawnattr_init(&attributes);
    }
    ~Setup() {
        ::posix_spawn_file_actions_destroy(&files);
        ::posix_spawnattr_destroy(&attributes);
    }
    Setup(const Setup&) = delete;
};

std::vector<std::string> environment(const std::map<std::string, std::string>& added) {
    std::vector<std::string> result;
    for (char** entry = environ; *entry; entry++) {
        std::string_view text = *entry;
        if (!added.contains(std::string(text.substr(0, text.find('='))))) result.emplace_back(text);
    }
    for (auto& [name, value] : added) result.push_back(name + "=" + value);
    return result;
}

std::vector<char*> pointers(const std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (auto& text : texts) result.push_back(const_cast<char*>(c_text(text)));
    result.push_back(nullptr);
    return result;
}

// A started program: whatever happens here, neither it nor its children outlive this object.
class Child {
  public:
    Child(const std::string& program, const std::vector<std::string>& command,
          const RunOptions& options, int in, int out, int err) {
        Setup setup;
        int number = 0;
        for (int file : {in, out, err})
            ::posix_spawn_file_actions_adddup2(&setup.files, file, number++);
        ::posix_spawn_file_actions_addclosefrom_np(&setup.files, number);
        if (!options.folder.empty())
            ::posix_spawn_file_actions_addchdir_np(&setup.files, c_path(options.folder));
        sigset_t all, none;
        ::sigfillset(&all);
        ::sigemptyset(&none);
        ::posix_spawnattr_setsigdefault(&setup.attributes, &all);
        ::posix_spawnattr_setsigmask(&setup.attributes, &none);
        ::posix_spawnattr_setflags(&setup.attributes, POSIX_SPAWN_SETPGROUP |
                                                          POSIX_SPAWN_SETSIGDEF |
                                                          POSIX_SPAWN_SETSIGMASK);
        auto env = environment(options.env);
        int error = ::posix_spawn(&pid_, program.c_str(), &setup.files, &setup.attributes,
                                  pointers(command).data(), pointers(env).data());
        if (error) throw OsError(error, command[0]);
    }
    Child(const Child&) = delete;
    ~Child() {
        if (pid_ <= 0) return;
        ::kill(-pid_, SIGKILL);
        // A program that hangs in a dead disk doesn't even die; nobody waits for it here.
        for (int i = 0; i < 100; i++) {
            if (::waitpid(pid_, nullptr, WNOHANG) != 0) return;
            ::usleep(10'000);
        }
        start_thread("reaper", [pid = pid_] { ::waitpid(pid, nullptr, 0); });
    }
    Fd watch() const {  // readable once the program has ended
        Fd fd(int(::syscall(SYS_pidfd_open, pid_, 0)));
        if (!fd) throw_errno();
        return fd;
    }
    int status() {
        int status = 0;
        while (::waitpid(pid_, &status, 0) < 0 && errno == EINTR) continue;
        pid_ = 0;
        return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
    }

  private:
    pid_t pid_ = 0;
};

std::string as_text(const std::string& output) {
    return replace_all(replace_all(valid_utf8(output), "\r\n", "\n"), "\r", "\n");
}

}  // namespace

std::string find_program(const std::string& name) {
    std::string program = look_up(name);
    return ::access(program.c_str(), X_OK) == 0 ? program : "";
}

RunResult run(const std::vector<std::string>& command, const RunOptions& options) {
    std::string program = look_up(command.at(0));
    if (program.empty()) throw OsError(ENOENT, command[0]);
    RunResult result;
    Fd input = input_file(options.input);
    const auto keep = [](std::string& text) {
        return [&](std::string_view more) { text += more; };
    };
    Output out(options.on_out ? options.on_out : keep(result.out), options.output_owner);
    Output err(options.on_err ? options.on_err : keep(result.err), options.output_owner);
    Child child(program, command, options, input.get(), out.write.get(), err.write.get());
    Fd ended = child.watch();
    out.write = Fd();
    err.write = Fd();

    double start = steady_now(),
           limit = options.timeout ? double(options.timeout->count()) / 1000 : 0;
    while (out.read || err.read || ended) {
        pollfd files[] = {
            {out.read.get(), POLLIN, 0}, {err.read.get(), POLLIN, 0}, {ended.get(), POLLIN, 0}};
        double left = start + limit - steady_now();
        if (options.timeout && left <= 0)
            throw TimeoutError(format("'%s' timed out after %g seconds", command[0], limit));
        ::poll(files, 3, options.timeout ? int(std::min(left, 1e6) * 1000) + 1 : -1);
        if (files[0].revents) out.take_some();
        if (files[1].revents) err.take_some();
        if (files[2].revents) ended = Fd();
    }
    result.status = child.status();
    result.out = as_text(result.out);
    result.err = as_text(result.err);
    return result;
}

}  // namespace zarn
