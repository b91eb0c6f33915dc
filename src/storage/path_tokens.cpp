#include "storage/path_tokens.h"

#include <cctype>

#include "platform/files.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/paths.h"

namespace zarn::storage {
namespace {

std::string href(const char* endpoint, std::string_view path) {
    if (path.empty()) return url_for(endpoint);
    if (valid_utf8(path) == path) return url_for(endpoint, {{"subpath", std::string(path)}});
    return url_for(endpoint, {{"t", path_token(path)}});
}

// Also those that turn the direction of writing: they make "exe.jpg" of a "gpj.exe".
bool is_control(uint32_t c) {
    return c < 0x20 || (c >= 0x7F && c < 0xA0) || (c >= 0x202A && c <= 0x202E) ||
           (c >= 0x2066 && c <= 0x2069);
}

// Whether more than accents would be lost.
bool loses_letters(std::string_view name) {
    const std::string apart = nfkd(name);
    for (size_t at = 0; at < apart.size();)
        if (const uint32_t c = decode_utf8(apart, at); c > 0x7F && is_letter(c)) return true;
    return false;
}

}  // namespace

std::string path_token(std::string_view relative_path) {
    return base64url(relative_path);
}

// Takes the standard alphabet, padding and stray characters too: mail programs break long links.
std::string detok(std::string_view token) {
    std::string digits;
    for (char c : token) {
        if (c & 0x80) throw ValueError("bad path token");
        if (c == '+') c = '-';
        if (c == '/') c = '_';
        if (isalnum(c) || c == '-' || c == '_') digits += c;
    }
    auto path = unbase64url(digits);
    if (!path) throw ValueError("bad path token");
    return *path;
}

std::string browse_href(std::string_view relative_path) {
    return href("browse", relative_path);
}
std::string download_href(std::string_view relative_path) {
    return href("download", relative_path);
}

std::string rel_path(const std::string& path) {
    const std::string root = jail_root();
    if (path == root) return "";
    return is_within(path, root) ? path.substr(root.size() + 1) : path;
}

std::string secure_filename(std::string_view name) {
    std::string ascii;
    for (char c : nfkd(name))
        if (!(c & 0x80)) ascii += c == '/' || (c >= 0x1C && c <= 0x1F) ? ' ' : c;
    std::string clean;
    for (char c : join(split_words(ascii), "_"))
        if (isalnum(c) || c == '_' || c == '.' || c == '-') clean += c;
    const size_t first = clean.find_first_not_of("._");
    if (first == clean.npos) return "";
    return clean.substr(first, clean.find_last_not_of("._") - first + 1);
}

std::string upload_name(std::string_view name) {
    if (!loses_letters(name) && !secure_filename(split_extension(base_name(name)).first).empty())
        return secure_filename(name);
    const std::string given = valid_utf8(name);
    std::string kept;
    for (size_t at = 0; at < given.size();)
        if (const uint32_t c = decode_utf8(given, at); c != '/' && !is_control(c))
            append_utf8(kept, c);
    kept.erase(0, kept.find_first_not_of(". "));
    kept = trim(kept);
    return kept.substr(0, kept.find_last_not_of(". ") + 1);  // Windows drops them: "Ж.exe."
}

}  // namespace zarn::storage
