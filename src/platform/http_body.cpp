// Bodies of requests: url-encoded and multipart forms, raw text. A file part never passes through
// memory whole: it goes piece by piece to an unnamed file on the storage volume, or to the caller.
#include <string.h>

#include <algorithm>
#include <semaphore>

#include "platform/errors.h"
#include "platform/http.h"
#include "platform/router.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr size_t MOST_FIELDS = 100000;    // each costs far more memory than it takes up in the body
constexpr size_t MOST_FILES = 100;        // each may hold a descriptor
constexpr size_t MOST_HEADER = 16 << 10;  // of a part
constexpr size_t BUFFER = 64 << 10;
// Files arrive faster in larger pieces. Only so many at once get them: anybody can begin uploads by the
// hundred that never go on.
constexpr size_t LARGE_BUFFER = 256 << 10;
std::counting_semaphore large_buffers(64);

// The parameter of a field such as: form-data; name="file"; filename="a \"b\".txt"
std::optional<std::string> parameter(std::string_view field, std::string_view name) {
    size_t at = field.find(';');
    while (at < field.size()) {
        size_t equals = std::min(field.find_first_of("=;", at + 1), field.size());
        std::string key = lower(trim(field.substr(at + 1, equals - at - 1)));
        at = equals;
        if (at == field.size() || field[at] == ';') continue;
        std::string value;
        at = std::min(field.find_first_not_of(" \t", at + 1), field.size());
        if (at < field.size() && field[at] == '"') {
            while (++at < field.size() && field[at] != '"') {
                bool escaped = field[at] == '\\' && at + 1 < field.size() &&
                               (field[at + 1] == '"' || field[at + 1] == '\\');
                value += field[escaped ? ++at : at];
            }
            at = std::min(field.find(';', at), field.size());
        } else {
            size_t end = std::min(field.find(';', at), field.size());
            value = trim(field.substr(at, end - at));
            at = end;
        }
        if (key == name) return value;
    }
    return {};
}

// Takes a multipart body apart. Pieces are views into one buffer, which the next call overwrites.
class MultipartReader {
  public:
    MultipartReader(const Request::BodyReader& body, const std::string& boundary)
        : body_(body), delimiter_("\r\n--" + boundary), buffer_(BUFFER) {}
    MultipartReader(const MultipartReader&) = delete;
    ~MultipartReader() {
        if (buffer_.size() > BUFFER) large_buffers.release();
    }

    // Goes to the next part and reads its header; false behind the last one.
    bool next(Headers& headers) {
        if (!started_ && !start()) return false;
        while (end_ - begin_ < 2) fill();
        if (unread().starts_with("--")) {
            while (body_(buffer_.data(), buffer_.size())) continue;
            return false;
        }
        if (!trim(line()).empty()) fail(400);
        headers = {};
        size_t size = 0;
        for (std::string text = line(); !text.empty(); text = line()) {
            if ((size += text.size()) > MOST_HEADER) fail(400);
            size_t colon = text.find(':');
            bool broken = text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
            if (colon == text.npos || broken || headers.fields().size() == 100) fail(400);
            headers.add(text.substr(0, colon), trim(text.substr(colon + 1)));
        }
        return true;
    }

    // The next piece of the part; empty at its end.
    std::string_view read() {
        while (true) {
            std::string_view rest = unread();
            auto found = static_cast<const char*>(
                memmem(rest.data(), rest.size(), delimiter_.data(), delimiter_.size()));
            if (found == rest.data()) {
                begin_ += delimiter_.size();
                return {};
            }
            if (found) return take(size_t(found - rest.data()));
            if (rest.size() >= delimiter_.size()) return take(rest.size() - delimiter_.size() + 1);
            fill();
        }
    }

    // More of a file is to come. Ends the last piece.
    void hurry() {
        if (buffer_.size() == BUFFER && large_buffers.try_acquire()) buffer_.resize(LARGE_BUFFER);
    }

  private:
    // Passes over what stands before the first delimiter. An empty body has no parts.
    bool start() {
        started_ = true;
        memcpy(buffer_.data(), "\r\n",
               2);  // so that a delimiter at the very beginning is found too
        end_ = 2;
        if (!more()) return false;
        while (!read().empty()) continue;
        return true;
    }

    std::string_view unread() const { return {buffer_.data() + begin_, end_ - begin_}; }

    std::string_view take(size_t size) {
        begin_ += size;
        return {buffer_.data() + begin_ - size, size};
    }

    bool more() {
        memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
        end_ -= std::exchange(begin_, 0);
        size_t got = body_(buffer_.data() + end_, buffer_.size() - end_);
        end_ += got;
        return got;
    }

    void fill() {
        if (!more()) fail(400);  // the closing delimiter is missing
    }

    std::string line() {
        size_t end;
        while ((end = unread().find("\r\n")) == std::string_view::npos) {
            if (unread().size() > MOST_HEADER) fail(400);
            fill();
        }
        std::string text(take(end));
        begin_ += 2;
        return text;
    }

    const Request::BodyReader& body_;
    const std::string delimiter_;
    std::vector<char> buffer_;
    size_t begin_ = 0;
    size_t end_ = 0;
    bool started_ = false;
};

// The name of an uploaded file; nothing for a text field.
std::optional<std::string> filename_of(std::string_view disposition) {
    if (auto encoded = parameter(disposition, "filename*")) {
        size_t quote = encoded->rfind('\'');  // UTF-8'language'name
        if (quote != encoded->npos) return percent_decode(encoded->substr(quote + 1));
    }
    auto name = parameter(disposition, "filename");
    if (!name) return {};
    // Browsers write these three so, and nothing else.
    return replace_all(replace_all(replace_all(*name, "%22", "\""), "%0D", "\r"), "%0A", "\n");
}

}  // namespace

const Values& Request::form() {
    read_form();
    return form_;
}

std::optional<FilePart> Request::file(std::string_view field, const Admit& admit,
                                      const std::string& folder) {
    std::optional<FilePart> file;
    receive([&](const FilePart& part) -> PartWriter {
        if (file || part.field != field) {
            if (!part.filename.empty()) fail(400);  // nobody would look at it
            return {};
        }
        file = {part.field, part.filename, part.content_type,
                new_spool(folder.empty() ? spool_folder() : Folder(folder))};
        return [&](std::string_view piece) {
            if (admit) admit(file->spool.size + piece.size());
            file->spool.write(piece);
        };
    });
    check_session_again();  // a large one takes hours
    return file;
}

const std::string& Request::text(size_t most) {
    if (!body_taken_) {
        if (content_length() > most) fail(413);
        body_taken_ = true;
        std::string text;
        size_t size = 0;
        while (body_) {
            if (size == text.size()) text.resize(std::min(std::max(size * 2, BUFFER), most + 1));
            size_t got = body_(text.data() + size, text.size() - size);
            if (!got) break;
            size += got;
            if (size > most) fail(413);
        }
        text.resize(size);
        text_ = std::move(text);
    }
    if (text_.size() > most) fail(413);
    return text_;
}

std::string Request::take_text(size_t most) {
    text(most);
    return std::exchange(text_, {});
}

json Request::body_json(size_t most) {
    try {
        return parse_json(text(most));
    } catch (const ValueError&) {
        return nullptr;
    }
}

void Request::read_body() {
    read_form();
    if (!body_taken_) text();
}

Request Request::detached() {
    read_body();
    Request copy = *this;
    copy.body_ = {};
    copy.hung_up_ = {};
    return copy;
}

void Request::receive(const PartOpener& open) {
    if (!body_taken_ && content_type() == "multipart/form-data")
        return read_multipart(open, MOST_SHORT_FORM);
    text(MOST_SHORT_FORM);
    read_form();
}

void Request::read_form() {
    if (form_read_) return;
    std::string type = content_type();
    if (type == "multipart/form-data" && !body_taken_)
        read_multipart(
            [](const FilePart& part) -> PartWriter {
                // An empty field for a file comes with the form.
                if (!part.filename.empty()) fail(400);
                return {};
            },
            MOST_FORM);
    if (type == "application/x-www-form-urlencoded") {
        const std::string body = take_text(MOST_FORM);
        if (size_t(std::ranges::count(body, '&')) > MOST_FIELDS) fail(413);
        form_ = Values::parse(body);
    }
    form_read_ = true;
}

void Request::read_multipart(const PartOpener& open, size_t most_text) {
    auto boundary = parameter(headers.get("content-type"), "boundary");
    if (!boundary || boundary->empty() || boundary->size() > 200) fail(400);
    body_taken_ = true;
    if (!body_) return;

    MultipartReader reader(body_, *boundary);
    size_t text_bytes = 0, files = 0;
    for (Headers header; reader.next(header);) {
        if (files >= MOST_FILES) fail(413);
        std::string disposition = header.get("content-disposition");
        std::string field = parameter(disposition, "name").value_or("");
        auto filename = filename_of(disposition);
        if (!filename) {
            std::string text;
            if ((text_bytes += sizeof(Headers::Field) + field.size()) > most_text) fail(413);
            for (auto piece = reader.read(); !piece.empty(); piece = reader.read()) {
                if ((text_bytes += piece.size()) > most_text) fail(413);
                text += piece;
            }
            form_.add(field, std::move(text));
            continue;
        }
        files++;
        const PartWriter write = open({field, *filename, header.get("content-type"), {}});
        for (auto piece = reader.read(); !piece.empty(); piece = reader.read()) {
            if (write) write(piece);
            reader.hurry();
        }
        if (write) write({});  // only now: half a file must never look like a whole one
    }
}

}  // namespace zarn
