// Whether a text or value that a page asks for in vain is an error. Tests are built so; on a box people
// rather see a page that lacks a word.
#pragma once

namespace zarn {

#ifdef NDEBUG
constexpr bool STRICT = false;
#else
constexpr bool STRICT = true;
#endif

}  // namespace zarn
