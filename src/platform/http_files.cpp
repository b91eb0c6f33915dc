// Answers that are files: media types, names, validators and ranges.
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>

#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/http.h"
#include "platform/text.h"

namespace zarn {
namespace {

struct MediaType {
    std::string_view type;
    std::string_view extensions;  // the usual one first
};

constexpr MediaType MEDIA_TYPES[] = {
    {"text/plain", "txt text log conf ini"},
    {"text/html", "html htm"},
    {"text/css", "css"},
    {"text/javascript", "js mjs"},
    {"text/csv", "csv"},
    {"text/markdown", "md markdown"},
    {"text/xml", "xml"},
    {"text/vtt", "vtt"},
    {"text/calendar", "ics"},
    {"text/vcard", "vcf"},
    {"text/x-python", "py"},
    {"image/jpeg", "jpg jpeg jpe"},
    {"image/png", "png"},
    {"image/gif", "gif"},
    {"image/webp", "webp"},
    {"image/svg+xml", "svg"},
    {"image/bmp", "bmp"},
    {"image/vnd.microsoft.icon", "ico"},
    {"image/tiff", "tiff tif"},
    {"image/avif", "avif"},
    {"image/heic", "heic"},
    {"audio/mpeg", "mp3"},
    {"audio/mp4", "m4a"},
    {"audio/aac", "aac"},
    {"audio/x-wav", "wav"},
    {"audio/flac", "flac"},
    {"audio/ogg", "oga opus"},
    {"audio/midi", "mid midi"},
    {"video/mp4", "mp4 m4v"},
    {"video/quicktime", "mov qt"},
    {"video/x-matroska", "mkv"},
    {"video/webm", "webm"},
    {"video/x-msvideo", "avi"},
    {"video/mpeg", "mpeg mpg"},
    {"video/ogg", "ogv ogg"},
    {"video/3gpp", "3gp"},
    {"video/x-flv", "flv"},
    {"video/x-ms-wmv", "wmv"},
    {"video/mp2t", "ts"},
    {"application/vnd.apple.mpegurl", "m3u8 m3u"},
    {"application/dash+xml", "mpd"},
    {"application/x-subrip", "srt"},
    {"application/json", "json"},
    {"application/manifest+json", "webmanifest"},
    {"application/wasm", "wasm"},
    {"application/pdf", "pdf"},
    {"application/rtf", "rtf"},
    {"application/epub+zip", "epub"},
    {"application/msword", "doc dot"},
    {"application/vnd.ms-excel", "xls"},
    {"application/vnd.ms-powerpoint", "ppt"},
    {"application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"},
    {"application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "xlsx"},
    {"application/vnd.openxmlformats-officedocument.presentationml.presentation", "pptx"},
    {"application/vnd.oasis.opendocument.text", "odt"},
    {"application/vnd.oasis.opendocument.spreadsheet", "ods"},
    {"application/vnd.oasis.opendocument.presentation", "odp"},
    {"application/zip", "zip"},
    {"application/gzip", "gz tgz"},
    {"application/x-tar", "tar"},
    {"application/x-bzip2", "bz2"},
    {"application/x-xz", "xz"},
    {"application/zstd", "zst"},
    {"application/x-7z-compressed", "7z"},
    {"application/vnd.rar", "rar"},
    {"application/x-iso9660-image", "iso"},
    {"application/sql", "sql"},
    {"application/x-sh", "sh"},
    {"font/ttf", "ttf"},
    {"font/otf", "otf"},
    {"font/woff", "woff"},
    {"font/woff2", "woff2"},
};

// What the request asks for of `size` bytes: the whole, a part, or nothing that exists.
struct Range {
    enum { WHOLE, PART, OUTSIDE } kind = WHOLE;
    uint64_t offset = 0;
    uint64_t length = 0;
};

// Several ranges at once, other units and nonsense are passed over: the whole file is always right.
Range parse_range(std::string_view text, uint64_t size) {
    constexpr std::string_view unit = "bytes=";
    if (lower(text.substr(0, unit.size())) != unit || !size) return {};
    text.remove_prefix(unit.size());
    size_t dash = text.find('-');
    if (dash == text.npos || text.find_first_not_of("0123456789- \t") != text.npos) return {};
    auto first = parse_int(text.substr(0, dash));
    auto last = parse_int(text.substr(dash + 1));
    bool open_end = trim(text.substr(dash + 1)).empty();
    if (!first) {
        if (!last || !trim(text.substr(0, dash)).empty() || *last < 0) return {};
        uint64_t length = std::min(uint64_t(*last), size);
        return {length ? Range::PART : Range::OUTSIDE, size - length, length};
    }
    if ((!last && !open_end) || (last && *last < *first)) return {};
    uint64_t begin = uint64_t(*first);
    if (begin >= size) return {Range::OUTSIDE};
    uint64_t end = last ? std::min(uint64_t(*last), size - 1) : size - 1;
    return {Range::PART, begin, end - begin + 1};
}

bool lists_tag(std::string_view list, std::string_view tag) {
    for (const std::string& item : split(list, ",")) {
        std::string known = trim(item);
        if (known == "*" || known == tag || known == "W/" + std::string(tag)) return true;
    }
    return false;
}

// A date's fraction of a second isn't sent, so it doesn't count.
bool unchanged_for(const Request& request, std::string_view tag, double modified) {
    if (request.headers.has("if-none-match"))
        return lists_tag(request.headers.get("if-none-match"), tag);
    auto since = parse_http_date(request.headers.get("if-modified-since"));
    return since && modified < *since + 1;
}

bool range_is_current(const Request& request, std::string_view tag, std::string_view modified) {
    std::string condition = request.headers.get("if-range");
    return condition.empty() || condition == tag || condition == modified;
}

// Old clients read the plain name, all others the encoded one.
std::string disposition(const std::string& name, bool attachment) {
    std::string known = valid_utf8(name);
    std::string plain;
    for (size_t at = 0; at < known.size();) {
        uint32_t c = decode_utf8(known, at);
        plain += c >= ' ' && c < 127 && c != '"' && c != '\\' && c != '%' ? char(c) : '_';
    }
    std::string text = attachment ? "attachment" : "inline";
    if (name.empty()) return text;
    text += "; filename=\"" + plain + "\"";
    if (plain != name) text += "; filename*=UTF-8''" + percent_encode(known);
    return text;
}

}  // namespace

std::string guess_type(std::string_view filename) {
    static const auto types = [] {
        std::unordered_map<std::string, std::string_view> table;
        for (auto& [type, extensions] : MEDIA_TYPES)
            for (const std::string& extension : split_words(extensions))
                table["." + extension] = type;
        return table;
    }();
    auto found = types.find(lower(split_extension(filename).second));
    return found == types.end() ? "" : std::string(found->second);
}

std::string usual_extension(std::string_view type) {
    for (auto& [known, extensions] : MEDIA_TYPES)
        if (known == type) return format(".%s", extensions.substr(0, extensions.find(' ')));
    return "";
}

Response send_file(const std::string& path, const SendOptions& options) {
    SendOptions known = options;
    if (known.content_type.empty()) known.content_type = guess_type(base_name(path));
    try {
        // Without O_NONBLOCK, opening a named pipe would wait for its writer.
        return send_file(open_real(path, O_RDONLY | O_NONBLOCK), known);
    } catch (const OsError& error) {
        if (error.code == ENOENT || error.code == ENOTDIR || error.code == ELOOP) fail(404);
        throw;
    }
}

Response send_file(Fd file, const SendOptions& options) {
    struct stat status {};
    if (fstat(file.get(), &status)) throw_errno();
    if (!S_ISREG(status.st_mode)) fail(404);
    uint64_t size = uint64_t(status.st_size);
    std::string tag = format("\"%x-%x-%x.%x\"", uint64_t(status.st_ino), size,
                             int64_t(status.st_mtim.tv_sec), int64_t(status.st_mtim.tv_nsec));
    std::string modified = http_date(double(status.st_mtim.tv_sec));

    Response response;
    response.headers.add("ETag", tag);
    response.headers.add("Last-Modified", modified);
    response.headers.add("Accept-Ranges", "bytes");
    response.headers.add("Cache-Control", options.max_age
                                              ? "max-age=" + std::to_string(*options.max_age)
                                              : "no-cache");

    Range range;
    if (has_request()) {
        const Request& asked = request();
        if (unchanged_for(asked, tag, double(status.st_mtim.tv_sec))) {
            response.status = 304;
            return response;
        }
        if (asked.method == "GET" && range_is_current(asked, tag, modified))
            range = parse_range(asked.headers.get("range"), size);
    }
    if (range.kind == Range::OUTSIDE)
        fail(416, {{"Content-Range", "bytes */" + std::to_string(size)}});

    std::string type = options.content_type;
    if (type.empty()) type = guess_type(options.name);
    if (type.empty()) type = "application/octet-stream";
    if (type.starts_with("text/") && type.find(';') == type.npos) type += "; charset=utf-8";
    response.headers.add("Content-Type", type);
    if (options.attachment || !options.name.empty())
        response.headers.add("Content-Disposition", disposition(options.name, options.attachment));
    if (range.kind == Range::PART) {
        response.status = 206;
        response.headers.add("Content-Range", "bytes " + std::to_string(range.offset) + "-" +
                                                  std::to_string(range.offset + range.length - 1) +
                                                  "/" + std::to_string(size));
    } else {
        range.length = size;
    }
    response.body = FileSlice{std::make_shared<Fd>(std::move(file)), range.offset, range.length};
    return response;
}

}  // namespace zarn
