// What a TV shows in place of a signed-in user: a random text that opens one file, or one stream,
// for four hours after its user last asked for it. It belongs to the first address that uses it.
//
// The table is in memory. The database holds a copy, so that running films survive a restart. Each
// change writes the whole of it, so nobody has more than a few hundred: his oldest go.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace zarn::media {

struct CastGrant {
    std::string path;   // a real path; for a stream its address
    std::string owner;  // the user who casts
    std::string kind;   // "media", "sub" or "stream"
};

void load_cast_tokens();  // once, before the first request

// One token for each, in the same order.
std::vector<std::string> issue_cast_tokens(const std::vector<CastGrant>& grants);

// What the token opens for a TV at this address, if it may; the log tells why not.
std::optional<CastGrant> consume_cast_token(const std::string& token, const std::string& client_ip,
                                            const std::string& kind);

bool is_cast_token(const std::string& token, const std::string& kind);  // still valid
void renew_cast_tokens(const std::vector<std::string>& tokens);         // for four more hours
void free_cast_tokens(const std::vector<std::string>& tokens);  // the next TV that asks takes them
void withdraw_cast_token(const std::string& token);
void withdraw_cast_tokens_of(const std::string& owner);

}  // namespace zarn::media
