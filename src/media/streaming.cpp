#include "media/streaming.h"

#include <algorithm>

#include "accounts/links.h"
#include "core/settings.h"
#include "core/texts.h"
#include "media/cast_tokens.h"
#include "media/stream_urls.h"
#include "media/tokens.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/forms.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::media {
namespace {

constexpr int STREAM_LINKS_MAX = 200;

constexpr size_t NAME_MAX_LENGTH = 60, URL_MAX_LENGTH = 500;

json_array links_in(const json_object& settings) {
    const auto* links = member(settings, "stream_links").if_array();
    return links ? *links : json_array{};
}

bool is_address(const std::string& url) {
    const size_t host = url.starts_with("http://") ? 7 : url.starts_with("https://") ? 8 : 0;
    if (!host || url.size() == host || length(url) > URL_MAX_LENGTH) return false;
    for (size_t at = 0; at < url.size();)
        if (is_space(decode_utf8(url, at))) return false;
    return true;
}

// The link as the form has it; nothing when it is refused.
std::optional<json_object> sent_link() {
    const std::string name = cut(web::sent("name"), NAME_MAX_LENGTH), url = web::sent("url");
    if (name.empty() || !is_address(url)) return {};
    return json_object{{"name", valid_utf8(name)}, {"url", valid_utf8(url)}};
}

size_t sent_place() {
    const auto idx = parse_int(request().form().get("idx"));
    if (!idx) fail(400);
    if (*idx < 0) fail(404);
    return size_t(*idx);
}

// Links move up when one above them goes.
void require_shown(const json_array& links, size_t place) {
    if (place >= links.size() || !web::still_shows(text_of(member(links[place], "url")))) fail(404);
}

bool is_taken(const json_array& links, const json& url, size_t own_place) {
    for (size_t i = 0; i < links.size(); i++)
        if (i != own_place && member(links[i], "url") == url) return true;
    return false;
}

// Changes the list in one go, so that nobody's link gets lost. `change` returns the key of the
// message that refuses it, or "".
std::string change_links(const std::function<std::string(json_array&)>& change) {
    return save_config([&](json_object& all) {
        json_array links = links_in(all);
        const std::string reason = change(links);
        if (reason.empty()) all["stream_links"] = std::move(links);
        return reason;
    });
}

Response back_to_list(const std::string& refused, const char* done) {
    flash(t(refused.empty() ? done : refused), refused.empty() ? "ok" : "err");
    return redirect(url_for("streaming"));
}

}  // namespace

bool streaming_enabled() {
    return CONFIG.on("streaming_enabled");
}

std::optional<Response> streaming_gate() {
    if (!streaming_enabled()) fail(404);
    return {};
}

StreamLink stream_link(int idx) {
    const json_array links = links_in(*CONFIG.snapshot());
    const std::string meant = request().query.get("link");
    for (size_t i = 0; i < links.size(); i++) {
        const std::string url = text_of(member(links[i], "url"));
        if (meant.empty() ? i == size_t(idx) : media_id(url) == meant)
            return {text_of(member(links[i], "name")), url};
    }
    fail(404);
}

std::string stream_address(const std::string& endpoint, int idx, const StreamLink& link) {
    return url_for(endpoint, {{"idx", std::to_string(idx)}, {"link", media_id(link.url)}});
}

Response streaming() {
    json_array rows;
    for (const json& stored : links_in(*CONFIG.snapshot())) {
        const StreamLink link{text_of(member(stored, "name")), text_of(member(stored, "url"))};
        const int idx = int(rows.size());
        rows.push_back({{"name", link.name},
                        {"url", link.url},
                        {"play", stream_address("streaming_play", idx, link)},
                        {"check", stream_address("streaming_check", idx, link)}});
    }
    return web::page("STREAMING", {{"links", rows}});
}

Response streaming_add() {
    const auto link = sent_link();
    const std::string refused = !link ? "stream_bad" : change_links([&](json_array& links) {
        if (is_taken(links, link->at("url"), links.size())) return "stream_exists";
        if (links.size() >= STREAM_LINKS_MAX) return "Too many links.";
        links.push_back(*link);
        return "";
    });
    return back_to_list(refused, "stream_added");
}

Response streaming_edit() {
    const size_t place = sent_place();
    const auto link = sent_link();
    const std::string refused = change_links([&](json_array& links) {
        require_shown(links, place);
        if (!link) return "stream_bad";
        if (is_taken(links, link->at("url"), place)) return "stream_exists";
        links[place] = *link;
        return "";
    });
    return back_to_list(refused, "stream_saved");
}

Response streaming_del() {
    const size_t place = sent_place();
    change_links([&](json_array& links) {
        require_shown(links, place);
        links.erase(links.begin() + std::ptrdiff_t(place));
        return "";
    });
    return back_to_list("", "stream_deleted");
}

Response streaming_play(int idx) {
    const StreamLink link = stream_link(idx);
    const StreamKind kind = stream_kind(link.url);
    const auto here = [&](const char* endpoint) { return stream_address(endpoint, idx, link); };
    return web::page("STREAM_PLAYER", {{"name", link.name},
                                       {"url", link.url},
                                       {"kind", kind.kind},
                                       {"mime", kind.mime},
                                       {"relay", here("streaming_relay")},
                                       {"hls_relay", here("streaming_hlsr")},
                                       {"cast_mint", here("streaming_cast_mint")}});
}

Response streaming_cast_mint(int idx) {
    const std::string url = stream_link(idx).url, user = session().text("user");
    const StreamKind kind = stream_kind(url);
    const std::string token = issue_cast_tokens({{url, user, "stream"}})[0];
    log_info("stream cast mint user=%s ip=%s idx=%d kind=%s", user, web::client_ip(), idx,
             kind.kind);
    return json_response({{"media", accounts::ext_url("streaming_castr", {{"token", token}})},
                          {"mime", kind.mime},
                          {"kind", kind.kind}});
}

}  // namespace zarn::media
