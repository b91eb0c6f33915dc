// The guest's side of an upload link: a page without sign-in, and one request for each file.
#pragma once

#include <string>

#include "platform/fixed_texts.h"
#include "platform/http.h"

namespace zarn::files {

// Programs of all kinds: they come in neither from guests nor from the web.
inline constexpr TextSet DANGEROUS_EXTS{
    ".vb",  ".com", ".application", ".psm1", ".jar", ".apk", ".scr", ".scf",   ".chm", ".cmd",
    ".sct", ".isp", ".appx",        ".cpl",  ".msi", ".jse", ".bat", ".shb",   ".ps1", ".wsf",
    ".pif", ".adp", ".lnk",         ".reg",  ".wsh", ".dll", ".ins", ".vbs",   ".mst", ".mjs",
    ".js",  ".ade", ".ws",          ".msc",  ".exe", ".vbe", ".hta", ".gadget"};

Response up_page(const std::string& secret);     // GET /up/<secret>
Response up_check(const std::string& secret);    // POST /up/<secret>/check
Response up_receive(const std::string& secret);  // POST /up/<secret>

}  // namespace zarn::files
