/*
 * Brings about troubles through the kernel's own means: a system call filter, mounts, tracing, and
 * a FUSE mount that no one serves. Clock shifts go through two shared counters, which the
 * clock_gettime at the end adds to the real time for this whole program.
 */
#include "support/trouble.h"

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstddef>
#include <iterator>

#include "platform/errors.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "support/panel.h"

namespace zarn::testing {
namespace {

std::atomic<int> passed = 0, ahead = 0;

}  // namespace

void pass_time(int seconds) {
    passed += seconds;
}

void set_clock_ahead(int seconds) {
    ahead = seconds;
}

void refuse_call(long number, int error, int spared) {
    // A call with another number jumps over three steps to ALLOW. For the right number, 32 bits of
    // the first argument are compared: if they equal `spared`, one step is jumped to reach ALLOW,
    // else the next step returns `error`.
    sock_filter steps[] = {
        {BPF_LD | BPF_W | BPF_ABS, 0, 0, offsetof(seccomp_data, nr)},
        {BPF_JMP | BPF_JEQ | BPF_K, 0, 3, uint32_t(number)},
        {BPF_LD | BPF_W | BPF_ABS, 0, 0, offsetof(seccomp_data, args[0])},
        {BPF_JMP | BPF_JEQ | BPF_K, 1, 0, uint32_t(spared)},
        {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ERRNO | uint32_t(error)},
        {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ALLOW},
    };
    const sock_fprog program = {std::size(steps), steps};
    if (::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
        ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0)
        throw_errno();
}

void make_read_only(const std::string& folder) {
    // Not in its place, where the panel may just be writing: the kernel would refuse.
    const TempFolder aside;
    // The bind mount is made read-only while still aside, then moved over the folder in one step.
    const char *from = folder.c_str(), *there = aside.path.c_str();
    if (::mount(from, there, "", MS_BIND, "") != 0 ||
        ::mount("", there, "", MS_REMOUNT | MS_BIND | MS_RDONLY, "") != 0 ||
        ::mount(there, from, "", MS_MOVE, "") != 0) {
        const int error = errno;
        ::umount2(there, MNT_DETACH);
        throw OsError(error, folder);
    }
}

bool cut_short(int call, const std::function<void()>& work) {
    // A thread that is just taking memory would leave the child waiting for its lock for ever.
    for (int wait = 0; wait < 100 && list_folder(format("/proc/%d/task", getpid())).size() > 1;
         wait++)
        ::usleep(1000);
    const pid_t child = ::fork();
    if (child == 0) {
        ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        ::raise(SIGSTOP);
        work();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Stop 0 is the child's own SIGSTOP, stop 1 comes before its next call and stop 2 after it. So
    // `call` counts from 0: for 1 the child is killed at stop 3, before the second call does
    // anything.
    for (int stops = 0; WIFSTOPPED(status); stops++) {  // one before each call, and one behind it
        if (stops == 2 * call + 1) {
            ::kill(child, SIGKILL);
            ::waitpid(child, &status, 0);
            return true;
        }
        if (::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr) != 0) throw_errno();
        ::waitpid(child, &status, 0);
    }
    if (status != 0) throw std::runtime_error("the work failed");
    return false;
}

// Nobody reads from this descriptor, so whatever asks the kernel about the folder waits until it
// closes.
DeadServer::DeadServer(std::string folder)
    : folder_(std::move(folder)), connection_(open_file("/dev/fuse", O_RDWR)) {
    const std::string options =
        format("fd=%d,rootmode=40000,user_id=0,group_id=0", connection_.get());
    if (::mount("dead", folder_.c_str(), "fuse", 0, options.c_str()) != 0) throw_errno(folder_);
}
DeadServer::~DeadServer() {
    ::umount2(folder_.c_str(), MNT_DETACH);
    storage::watch_disks();  // the next test finds its folder again
}

void watch_disks_for(int seconds) {
    for (int at = 0; at <= seconds; at += 5) {
        storage::watch_disks();
        ::usleep(50'000);  // the disks answer
        pass_time(5);
    }
}

}  // namespace zarn::testing

// Takes the place of the C library's own.
extern "C" int clock_gettime(clockid_t id, timespec* time) noexcept {
    // A direct system call, as the C library's function would lead back here.
    const long result = ::syscall(SYS_clock_gettime, id, time);
    if (result == 0) time->tv_sec += zarn::testing::passed;
    // After pass_time(5) and set_clock_ahead(-60), the wall clock is 55 seconds behind and the
    // other clocks are 5 ahead.
    if (result == 0 && id == CLOCK_REALTIME) time->tv_sec += zarn::testing::ahead;
    return int(result);
}
