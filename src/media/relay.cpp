#include "media/relay.h"

#include "accounts/links.h"
#include "media/cast_tokens.h"
#include "media/stream_urls.h"
#include "media/streaming.h"
#include "platform/clock.h"
#include "platform/fetch.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/login_log.h"

namespace zarn::media {
namespace {

constexpr TextSet HLS_CTS{"application/vnd.apple.mpegurl", "audio/mpegurl", "application/x-mpegurl",
                          "audio/x-mpegurl"};

constexpr double RELAY_SILENCE = 6;  // seconds of the source; a viewer may pause for longer
constexpr double CHECK_SILENCE = 5;
// A source must not hold a thread for hours with a byte now and then, nor fill the memory with
// short addresses, each of which becomes a long one.
constexpr double PATIENCE = 10;  // seconds for the head of an answer, and for a playlist
constexpr size_t PLAYLIST_MAX = 2 << 20, REWRITTEN_MAX = 8 << 20;

using Rewrite = std::function<std::string(const std::string& url)>;

// Further types that pass as they are, beside video and audio.
constexpr TextSet RELAY_OK_APP{"application/x-mpegts", "application/mp4", "application/mpeg",
                               "application/dash+xml", "application/octet-stream"};

FetchOptions source_options(double silence) {
    FetchOptions options{.timeout = silence, .patience = PATIENCE, .public_only = true};
    options.headers = {
        {"User-Agent", "VLC/3.0.20 LibVLC/3.0.20"}, {"Accept", "*/*"}, {"Icy-MetaData", "1"}};
    return options;
}

// Without the name and password that may stand before the host, and without the query.
std::string loggable(const std::string& url) {
    const auto parts = parse_url(url);
    if (!parts) return "?";
    return parts->scheme + "://" + parts->place.substr(parts->place.rfind('@') + 1) + parts->path;
}

std::shared_ptr<FetchStream> open_source(const std::string& url) {
    FetchOptions options = source_options(RELAY_SILENCE);
    const std::string range = request().headers.get("Range");
    if (!range.empty()) options.headers.add("Range", range);
    try {
        auto source = std::make_shared<FetchStream>(url, options);
        const FetchResult& head = source->head();
        if (head.status / 100 == 2) return source;
        throw ValueError(format("HTTP Error %d: %s", head.status, head.reason));
    } catch (const std::exception& error) {
        log_warning("stream relay refused url=%r: %s", loggable(url), error);
        fail(502);
    }
}

// Radio stations put the song's title between the sound, every `icy-metaint` bytes: its length in
// units of 16 bytes, then the text. The players of our pages would take it for sound.
class SoundAlone {
  public:
    explicit SoundAlone(size_t every) : every_(every), sound_left_(every) {}

    std::string of(std::string_view piece) {
        std::string sound;
        while (!piece.empty()) {
            if (!sound_left_ && !title_left_) {
                title_left_ = 16 * size_t(uint8_t(piece[0]));
                piece.remove_prefix(1);
                if (!title_left_) sound_left_ = every_;
                continue;
            }
            size_t& left = sound_left_ ? sound_left_ : title_left_;
            const size_t size = std::min(left, piece.size());
            if (sound_left_)
                sound += piece.substr(0, size);
            else if (size == left)
                sound_left_ = every_;
            left -= size;
            piece.remove_prefix(size);
        }
        return sound;
    }

  private:
    const size_t every_;
    size_t sound_left_, title_left_ = 0;
};

std::string whole_text(FetchStream& source) {
    std::string text;
    const double end = steady_now() + PATIENCE;
    const auto in_time = [&] { return steady_now() < end; };
    while (text.size() < PLAYLIST_MAX) {
        const std::string_view piece = source.read(in_time);
        if (!in_time()) fail(502);
        if (piece.empty()) break;
        text += piece;
    }
    return valid_utf8(std::string_view(text).substr(0, PLAYLIST_MAX));
}

Response relay_stream(const std::string& url, const std::string& default_mime,
                      const Rewrite& rewrite) {
    const auto source = open_source(url);
    const FetchResult& head = source->head();
    const std::string type = head.headers.media_type();

    Response response;
    if (lower(url.substr(0, url.find('?'))).ends_with(".m3u8") || HLS_CTS.contains(type)) {
        response = text_response(rewritten_playlist(whole_text(*source), url, rewrite),
                                 "application/vnd.apple.mpegurl");
    } else {
        const bool known =
            type.starts_with("video/") || type.starts_with("audio/") || RELAY_OK_APP.contains(type);
        response.status = head.status;
        response.headers.set("Content-Type", known ? type : default_mime);
        for (const char* name : {"Content-Range", "Accept-Ranges"})
            if (const std::string value = head.headers.get(name); !value.empty())
                response.headers.set(name, value);
        const auto length = parse_int(head.headers.get("Content-Length")),
                   titles = parse_int(head.headers.get("icy-metaint"));
        const bool has_titles = titles && *titles > 0;
        response.body =
            Stream{.produce = [source, has_titles, sound = SoundAlone(size_t(titles.value_or(0)))](
                                  const Writer& write) mutable {
                const auto is_watched = [&] { return write(""); };
                for (std::string_view piece; !(piece = source->read(is_watched)).empty();)
                    if (!(has_titles ? write(sound.of(piece)) : write(piece))) return;
            }};
        if (length && *length >= 0 && !has_titles)
            std::get<Stream>(response.body).length = uint64_t(*length);
    }
    response.headers.set("Cache-Control", "no-store");
    response.headers.set("X-Content-Type-Options", "nosniff");
    response.headers.set("Content-Disposition", "inline");
    response.headers.set("Access-Control-Allow-Origin", "*");
    // A foreign page that comes instead of a stream gets no say in the panel's name.
    response.headers.set("Content-Security-Policy", "frame-ancestors 'none'; sandbox");
    return response;
}

Response relay_link(int idx, const std::string& default_mime) {
    const StreamLink link = stream_link(idx);
    const auto target = relay_target(link.url);
    if (!target) fail(403);
    const std::string here = stream_address(request().endpoint, idx, link);
    return relay_stream(
        *target, default_mime.empty() ? stream_kind(link.url).mime : default_mime,
        [&](const std::string& url) { return here + "&r=" + percent_encode(stream_ref(url)); });
}

// A tag with the addresses in its URI="..." attributes replaced.
std::string rewritten_tag(std::string_view line, const Rewrite& rewrite) {
    constexpr std::string_view ATTRIBUTE = "URI=\"";
    std::string result;
    while (true) {
        const size_t begin = line.find(ATTRIBUTE);
        const size_t value = begin + ATTRIBUTE.size();
        const size_t end = begin == line.npos ? line.npos : line.find('"', value);
        if (end == line.npos) return result + std::string(line);
        result += line.substr(0, value);
        if (end > value) result += rewrite(std::string(line.substr(value, end - value)));
        result += '"';
        line.remove_prefix(end + 1);
    }
}

}  // namespace

std::string rewritten_playlist(std::string_view text, const std::string& base,
                               const Rewrite& rewrite) {
    size_t size = 0;
    const Rewrite replace = [&](const std::string& link) {
        if (lower(link.substr(0, 5)) == "data:") return link;  // nobody has to fetch it
        // One that can't be read leads here too: a browser may read it, and fetch it by itself.
        const std::string own = rewrite(resolve_url(base, trim(link)).value_or(link));
        if ((size += own.size()) > REWRITTEN_MAX) fail(502);
        return own;
    };
    std::string result;
    for (const std::string& line : split_lines(text)) {
        const std::string bare = trim(line);
        if (bare.empty())
            result += line;
        else
            result += bare[0] == '#' ? rewritten_tag(line, replace) : replace(bare);
        result += '\n';
    }
    return result.empty() ? "\n" : result;
}

Response streaming_hlsr(int idx) {
    return relay_link(idx, "video/mp2t");
}

Response streaming_relay(int idx) {
    return relay_link(idx, "");
}

Response streaming_castr(const std::string& token) {
    const auto stream = consume_cast_token(token, web::client_ip(), "stream");
    const auto target = stream ? relay_target(stream->path) : std::nullopt;
    if (!target) fail(403);
    return relay_stream(*target, stream_kind(stream->path).mime, [&](const std::string& url) {
        return accounts::ext_url("streaming_castr", {{"token", token}}) +
               "?r=" + percent_encode(stream_ref(url));
    });
}

Response streaming_check(int idx) {
    const std::string url = stream_link(idx).url;
    const auto answer = [](int status) {
        return json_response({{"ok", status / 100 == 2}, {"status", status}});
    };
    try {
        FetchStream source(url, source_options(CHECK_SILENCE));
        const int status = source.head().status;
        if (status / 100 == 2) source.read([] { return true; });
        return answer(status);
    } catch (const RefusedRedirect& refused) {
        return answer(refused.status);
    } catch (const std::exception& error) {
        return json_response(
            {{"ok", false}, {"status", 0}, {"error", cut(valid_utf8(error.what()), 120)}});
    }
}

}  // namespace zarn::media
