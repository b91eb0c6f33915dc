#include "platform/throw_sites.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <dlfcn.h>
#include <unwind.h>

#include <array>
#include <cstdlib>
#include <string>
#include <typeinfo>

#include "platform/text.h"

namespace zarn {
namespace {

constexpr size_t MOST_FRAMES = 24, MOST_SHOWN = 8;

struct ThrowSite {
    const void* exception = nullptr;
    size_t depth = 0;
    std::array<uintptr_t, MOST_FRAMES> frames;
};
// Cleaning up after one exception may throw and catch others before the first is logged.
thread_local std::array<ThrowSite, 4> recent;
thread_local size_t next_site = 0;

_Unwind_Reason_Code add_frame(_Unwind_Context* context, void* to) {
    auto& site = *static_cast<ThrowSite*>(to);
    if (site.depth == MOST_FRAMES) return _URC_END_OF_STACK;
    site.frames[site.depth++] = _Unwind_GetIP(context) - 1;  // the call, not what follows it
    return _URC_NO_REASON;
}

void ignore_error(void*, const char*, int) {}

// "zarn::files::browse"; "" for what isn't the program's own.
std::string function_at(backtrace_state* symbols, uintptr_t address) {
    std::string name;
    const auto found = [](void* to, uintptr_t, const char* symbol, uintptr_t, uintptr_t) {
        if (!symbol) return;
        char* readable = abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr);
        if (readable) *static_cast<std::string*>(to) = readable;
        std::free(readable);
    };
    backtrace_syminfo(symbols, address, found, ignore_error, &name);
    if (!name.starts_with("zarn::")) return "";
    name = replace_all(name, "(anonymous namespace)::", "");
    return name.substr(0, name.find('('));
}

std::string place_of(const void* exception) {
    static backtrace_state* const symbols =
        backtrace_create_state(nullptr, true, ignore_error, nullptr);
    std::vector<std::string> functions;
    for (const ThrowSite& site : recent)
        for (size_t i = 0; exception && site.exception == exception && i < site.depth; i++)
            if (const std::string name = function_at(symbols, site.frames[i]);
                !name.empty() && functions.size() < MOST_SHOWN)
                functions.push_back(name);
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
    site.depth = 0;
    _Unwind_Backtrace(zarn::add_frame, &site);
    library(exception, type, destroy);
    std::abort();
}
