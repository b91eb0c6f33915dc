#include "platform/throw_sites.h"

// One table of the program's names takes 20 MB, and by itself each thread would have its own for ever.
#define BOOST_STACKTRACE_BACKTRACE_FORCE_STATIC
#define BOOST_STACKTRACE_USE_BACKTRACE
#include <dlfcn.h>

#include <array>
#include <boost/stacktrace.hpp>
#include <cstdlib>
#include <mutex>
#include <typeinfo>

#include "platform/text.h"

namespace zarn {
namespace {

struct ThrowSite {
    const void* exception = nullptr;
    std::array<const void*, 24> frames;
};
// Cleaning up after one exception may throw and catch others before the first is logged.
thread_local std::array<ThrowSite, 4> recent;
thread_local size_t next_site = 0;

// The program's own functions, such as "zarn::files::browse".
std::string place_of(const void* exception) {
    constexpr size_t MOST_SHOWN = 8;
    static std::mutex names;
    const std::lock_guard lock(names);
    std::vector<std::string> functions;
    for (const ThrowSite& site : recent)
        for (size_t i = 0; exception && site.exception == exception && site.frames[i]; i++) {
            // The call, not what follows it.
            const boost::stacktrace::frame call(static_cast<const char*>(site.frames[i]) - 1);
            const std::string name = replace_all(call.name(), "(anonymous namespace)::", "");
            if (name.starts_with("zarn::") && functions.size() < MOST_SHOWN)
                functions.push_back(name.substr(0, name.find('(')));
        }
    return join(functions, " < ");
}

}  // namespace

void trace_exceptions() {
    tell_place_of = place_of;
}

}  // namespace zarn

// Takes the place of the C++ library's own, which does the throwing all the same. The compiler knows
// that one by itself: ours needs another name in the source.
extern "C" [[noreturn]] void note_and_throw(void* exception, std::type_info* type,
                                            void (*destroy)(void*)) asm("__cxa_throw");

void note_and_throw(void* exception, std::type_info* type, void (*destroy)(void*)) {
    using Throw = void (*)(void*, std::type_info*, void (*)(void*));
    static const Throw library = reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
    zarn::ThrowSite& site = zarn::recent[zarn::next_site++ % zarn::recent.size()];
    site.exception = exception;
    boost::stacktrace::safe_dump_to(site.frames.data(), sizeof site.frames);  // ends with 0
    library(exception, type, destroy);
    std::abort();
}
