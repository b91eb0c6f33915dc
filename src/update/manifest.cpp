/*
 * Fetches the update manifest and hands out its contents only after the Ed25519 signature has been
 * found to fit. Canonical rewrites the raw text in the signed form, and verify_update_manifest()
 * checks the signature against that form, not against the bytes as they came. fetch_manifest()
 * keeps the order: UTF-8, JSON, signature, and then the version with its floor. The request
 * function here also serves the package download.
 */
#include "update/manifest.h"

#include <algorithm>
#include <map>

#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::update {
namespace {

constexpr uint64_t MOST_BYTES = 262144;
// Seconds. Whoever slows the line down must not keep a check from failing: people are told when
// checks fail for days.
constexpr double PATIENCE = 60;

// Writes valid JSON in the form that is signed. It works on the text, because a parsed number may
// have lost digits.
class Canonical {
  public:
    explicit Canonical(std::string_view text) : text_(text) {}

    // Reads the value that starts at or after at_ and leaves at_ just behind it. Only the
    // outermost object gets `left_out`; a "sig" deeper inside stays and is covered by the
    // signature.
    std::string value(std::string_view left_out = "") {
        const char first = next();
        if (first == '{') return object(left_out);
        if (first == '[') return array();
        const std::string_view word = token();
        // Whole numbers are copied as text, so 12345678901234567890 keeps all its digits. Strings,
        // fractions, true, false and null go through the parser and come out in its one spelling.
        if (word.find_first_not_of("-0123456789") == word.npos)
            return std::string(word == "-0" ? "0" : word);
        return dump_json(parse_json(word));
    }

  private:
    char next() {
        // Commas and colons are skipped like blanks, without a look at whether they stand in the
        // right place. That holds only because canon_manifest_bytes() has had the whole text
        // parsed before.
        at_ = text_.find_first_not_of(" \t\r\n,:", at_);
        return text_.at(at_);
    }

    std::string_view token() {
        const size_t begin = at_;
        if (text_[at_] == '"') {
            for (at_++; text_.at(at_) != '"'; at_++)
                if (text_[at_] == '\\') at_++;
            at_++;
        } else {
            at_ = std::min(text_.find_first_of(" \t\r\n,:]}", at_), text_.size());
        }
        return text_.substr(begin, at_ - begin);
    }

    // Starts with at_ on the opening brace. A name that comes twice keeps its last value:
    // {"b":1,"a":2,"b":3} becomes {"a":2,"b":3}.
    std::string object(std::string_view left_out) {
        std::map<std::string, std::string> members;  // UTF-8 sorts as its characters do
        for (at_++; next() != '}';) {
            const std::string name = text_of(parse_json(token()));
            members[name] = value();
        }
        at_++;
        // The member is dropped only now, since its value had to be read to get past it.
        if (!left_out.empty()) members.erase(std::string(left_out));
        std::vector<std::string> parts;
        for (const auto& [name, text] : members)
            parts.push_back(dump_json(json(name)) + ":" + text);
        return "{" + join(parts, ",") + "}";
    }

    std::string array() {
        std::vector<std::string> parts;
        for (at_++; next() != ']';) parts.push_back(value());
        at_++;
        return "[" + join(parts, ",") + "]";
    }

    std::string_view text_;
    size_t at_ = 0;
};

// Line breaks, which many tools put into Base64, don't count.
std::optional<std::string> signature_of(const json& manifest) {
    std::string text = text_of(member(manifest, "sig"));
    std::erase_if(text, [](unsigned char c) {
        return !(std::isalnum(c) || c == '+' || c == '/' || c == '=');
    });
    // Text cut short, with a length that is no multiple of four, gives no signature, and the
    // verification fails.
    return text.size() % 4 == 0 ? unbase64(text) : std::nullopt;
}

std::optional<Package> package_in(const json& entry) {
    const Package package{text_of(member(entry, "url")), text_of(member(entry, "sha256"))};
    // An address without a digest counts as no package at all, so nothing is offered that couldn't
    // be checked.
    if (package.url.empty() || package.sha256.empty()) return {};
    return package;
}

}  // namespace

std::string canon_manifest_bytes(std::string_view manifest) {
    if (!parse_json(manifest).is_object()) throw ValueError("a manifest is a JSON object");
    return Canonical(manifest).value("sig");
}

// The handler spans the whole function: text that is no JSON object gives false like a wrong
// signature, not an exception.
bool verify_update_manifest(std::string_view manifest) try {
    const auto key = unbase64(UPDATE_PUBKEY_B64);
    const auto signature = signature_of(parse_json(manifest));
    return key && signature && ed25519_verify(*key, canon_manifest_bytes(manifest), *signature);
} catch (const ValueError&) {
    return false;
}

FetchResult fetch_release(const std::string& url, FetchOptions options) {
    options.headers.set("User-Agent", format("ZarnStorage/%s", APP_VERSION));
    // Replaces a header callback that the caller may have set. Throwing here keeps the body of an
    // error page from being taken for a manifest or a package.
    options.on_headers = [](int status, const Headers&) {
        if (status >= 200 && status <= 299) return true;
        throw ValueError(format("the update server answers with status %d", status));
    };
    return fetch(url, options);
}

Manifest fetch_manifest() {
    const std::string text =
        fetch_release(UPDATE_MANIFEST_URL,
                      {.timeout = 8, .patience = PATIENCE, .max_bytes = MOST_BYTES})
            .body;
    if (valid_utf8(text) != text) throw ValueError("the update manifest is no UTF-8 text");
    const json manifest = parse_json(text);
    // No member is used before this line, as until here anybody could have written them.
    if (!verify_update_manifest(text)) throw ValueError("manifest signature invalid");
    const std::string version = text_of(member(manifest, "version"));
    if (version.empty()) throw ValueError("manifest missing version");
    // The floor itself is still accepted: with 2.55 stored, 2.54 is refused and 2.55 passes.
    // Without a stored floor any version does.
    const std::string floor = CONFIG.text("update_applied_max");
    if (!floor.empty() && ver_newer(floor, version))
        throw ValueError(
            format("manifest version %s is older than %s, which this box has already "
                   "installed (replay refused)",
                   version, floor));
    return {version, text_of(member(manifest, "notes")), truthy(member(manifest, "mandatory")),
            package_in(member(manifest, "bin"))};
}

}  // namespace zarn::update
