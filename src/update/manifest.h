// What the update feed says about a release: a small JSON document, signed with Ed25519.
//
// The signature covers the document without its member `sig`, written in one fixed way: members
// sorted, no blanks, everything beyond ASCII as \u escapes. How the feed itself writes it doesn't
// matter.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/fetch.h"

namespace zarn::update {

struct Package {
    std::string url, sha256;
};
struct Manifest {
    std::string version, notes;
    bool mandatory = false;
    std::optional<Package> package;  // none for releases that come as a Debian package alone
};

// The newest release. Throws what a person may be shown: the server's failure, a wrong signature,
// or a release older than one that this host has already had.
Manifest fetch_manifest();

// A request to the update server. Any status but success throws.
FetchResult fetch_release(const std::string& url, FetchOptions options);

std::string canon_manifest_bytes(std::string_view manifest);  // ValueError for what is no JSON
bool verify_update_manifest(std::string_view manifest);

}  // namespace zarn::update
