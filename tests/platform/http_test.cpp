/*
 * Tests the HTTP layer from the request's head and body through forms, uploads and sessions to
 * responses and file sending, without a network. Bodies come from a reader function that hands out
 * pieces of a chosen size, so the parsers meet cuts at awkward places. Refusals arrive as
 * HttpError, which status_of turns into a number to compare. Some state belongs to the whole
 * process, such as the spool folder and the shifted clock, and the tests that change it put it
 * back.
 */
#include "platform/http.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn {
namespace {

// A request whose body arrives in pieces of so many bytes.
Request with_body(const std::string& type, std::string body, size_t piece = 1 << 20) {
    RequestHead head{.method = "POST", .headers = {{"Content-Type", type}}};
    // The reader owns its copy of the body and remembers its place in at. Five bytes in pieces of
    // two come as 2, 2, 1 and then 0, which marks the end.
    return Request(std::move(head),
                   [body, piece, at = size_t(0)](char* buffer, size_t size) mutable {
                       size_t got = body.copy(buffer, std::min(size, piece), at);
                       at += got;
                       return got;
                   });
}

// 200 only means that no HttpError was thrown. Other exceptions pass through and fail the test.
int status_of(const std::function<void()>& work) {
    try {
        work();
    } catch (const HttpError& error) {
        return error.status;
    }
    return 200;
}

std::string content(const Spool& spool) {
    std::string text(spool.size, '\0');
    // pread starts at 0 wherever the writing left the file's position, and doesn't move it.
    EXPECT_EQ(pread(spool.fd.get(), text.data(), text.size(), 0), ssize_t(text.size()));
    return text;
}

TEST(Headers, CompareWithoutCaseAndRefuseLineBreaks) {
    Headers headers{{"Content-Type", "a"}, {"Set-Cookie", "1"}};
    headers.add("set-cookie", "2");
    headers.set("content-type", "b");
    // set replaces the field whatever its case, add puts another beside it, and set_default leaves
    // an existing one alone. That makes three fields: one Content-Type and two Set-Cookie.
    headers.set_default("CONTENT-TYPE", "c");
    EXPECT_EQ(headers.get("Content-type"), "b");
    EXPECT_EQ(headers.fields().size(), 3u);
    for (std::string bad : {"a\r\nX: 1", "a\nX: 1", "a\rX: 1"}) {
        EXPECT_THROW(headers.add("X", bad), ValueError);
        EXPECT_THROW(headers.set("X", bad), ValueError);
        EXPECT_THROW(Headers({{"X", bad}}), ValueError);
    }
}

TEST(Request, TakesItsTargetApart) {
    struct Case {
        const char *target, *path, *query;
    };
    // The query starts at the first question mark and stays encoded, while the path is decoded
    // once and a plus in it stays a plus. Decoding doesn't tidy up: "%2e%2E%2Fx" becomes "../x" in
    // the path, so whoever uses request.path must expect dots and slashes there.
    for (auto& [target, path, query] :
         std::vector<Case>{{"/a%20b/%C8%99%ff?x=1?", "/a b/ș\xff", "x=1?"},
                           {"/a+b", "/a+b", ""},
                           {"http://host:80/p?q", "/p", "q"},
                           {"http://host?q", "/", "q"},
                           {"/dl/%2e%2E%2Fx", "/dl/../x", ""},
                           {"*", "*", ""}}) {
        Request request({.target = target});
        EXPECT_EQ(request.path, path) << target;
        EXPECT_EQ(request.query_string, query) << target;
    }
    // The empty piece between the two ampersands is skipped, "c" is there without a value, and
    // only the first "=" separates, so d is "x=y". In a query, unlike in a path, a plus is a
    // space.
    Request request({.target = "/?a=1&b=%C3%A9+%2B&a=2&&c&d=x=y"});
    EXPECT_EQ(request.query.all("a"), (std::vector<std::string>{"1", "2"}));
    EXPECT_EQ(request.query.get("a"), "1");
    EXPECT_EQ(request.query.get("b"), "é +");
    EXPECT_TRUE(request.query.has("c"));
    EXPECT_EQ(request.query.get("d"), "x=y");
}

TEST(Request, KnowsItsHostWithoutThePort) {
    // Only a colon after the brackets, or a single one, begins a port. The bare "::1" must not
    // lose its end.
    for (auto& [host, name] :
         std::vector<std::pair<std::string, std::string>>{{"box:8443", "box"},
                                                          {"box", "box"},
                                                          {"[::1]:8000", "::1"},
                                                          {"[fe80::1]", "fe80::1"},
                                                          {"::1", "::1"}})
        EXPECT_EQ(Request({.host = host}).host_name(), name);
    EXPECT_EQ(Request({.scheme = "https", .host = "box:8443"}).root_url(), "https://box:8443/");
}

TEST(Request, FindsCookies) {
    // Cookies may be spread over several headers, and a value may contain "=" itself. The lookup
    // of "sess" makes sure that the beginning of a name doesn't match.
    Request request({.headers = {{"Cookie", "lang=ro; session=a.b=="}, {"Cookie", "x=1"}}});
    EXPECT_EQ(request.cookie("session"), "a.b==");
    EXPECT_EQ(request.cookie("x"), "1");
    EXPECT_EQ(request.cookie("sess"), "");
}

TEST(Body, IsReadAsFormOrJsonWhicheverIsAsked) {
    // Pieces of three cut the escapes apart: "a=1", "&b=", "+%C", "8%9", "9&a", "=2". Decoding
    // piece by piece would spoil the letter.
    Request form =
        with_body("application/x-www-form-urlencoded; charset=utf-8", "a=1&b=+%C8%99&a=2", 3);
    EXPECT_EQ(form.form().all("a"), (std::vector<std::string>{"1", "2"}));
    EXPECT_EQ(form.form().get("b"), " ș");

    // Looking for a form field must not take a JSON body away from its handler.
    Request other = with_body("text/plain", R"({"a": 1})");
    EXPECT_TRUE(other.form().items().empty());
    EXPECT_EQ(other.body_json(), json(json_object{{"a", 1}}));
    // Broken JSON gives null instead of an error, so a handler has to check for it.
    EXPECT_TRUE(with_body("application/json", "{").body_json().is_null());
}

TEST(Body, HasALimitInMemory) {
    std::string type = "application/x-www-form-urlencoded";
    // A form of 1 MiB and two bytes passes and one of 3 MiB doesn't. The limit given to text() is
    // inclusive: 1000 bytes pass, 1001 don't.
    EXPECT_EQ(with_body(type, "a=" + std::string(1 << 20, 'x')).form().get("a").size(), 1u << 20);
    EXPECT_EQ(status_of([&] { with_body(type, std::string(3 << 20, 'x')).form(); }), 413);
    EXPECT_EQ(with_body("", std::string(1000, 'x')).text(1000).size(), 1000u);
    EXPECT_EQ(status_of([&] { with_body("", std::string(1001, 'x')).text(1000); }), 413);
    std::string many;
    // These are only 400,000 bytes, far less than the form accepted above, so it is the number of
    // fields that gets refused.
    for (int i = 0; i < 200000; i++) many += "a&";
    EXPECT_EQ(status_of([&] { with_body(type, many).form(); }), 413);
    std::string field = "--b\r\nContent-Disposition: form-data; name=a\r\n\r\n" +
                        std::string(3 << 20, 'x') + "\r\n--b--";
    EXPECT_EQ(status_of([&] { with_body("multipart/form-data; boundary=b", field).form(); }), 413);
}

// The boundary has dashes, a colon and a space of its own, so it must be quoted. With the two
// dashes that introduce it, a line between parts reads "----b: d".
const std::string MULTIPART = "multipart/form-data; boundary=\"--b: d\"";
// File content full of beginnings of "\r\n----b: d" that break off, then 3000 carriage returns,
// each of which might begin one. The length of 23 is needed because the literal contains a NUL,
// and it must be changed along with the text.
const std::string TRICKY =
    std::string("\r\n----b: \r\n--\0\r\r\n----b:", 23) + std::string(3000, '\r');

const std::string SECOND_FILE =
    "----b: d\r\nContent-Disposition: form-data; name=g; "
    "filename*=UTF-8''%C8%99.txt\r\n\r\nx\r\n";

// The parts are, in order: a field "a" with "1", the file "f" with TRICKY, another "f" with an
// empty filename, whatever is passed as second, and an empty field "a". Text before the first
// boundary and after the last is to be ignored, and so are blanks behind a boundary. What is
// passed as second must end in a line break, as SECOND_FILE does, for the next boundary to start a
// line.
std::string multipart_body(const std::string& second = "") {
    return "ignored\r\n----b: d\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n1\r\n"
           "----b: d  \r\ncontent-disposition: form-data; name=\"f\"; filename=\"a "
           "\\\"ș\\\";%22b.txt%0D%0A%\"\r\n"
           "Content-Type: text/x\r\n\r\n" +
           TRICKY +
           "\r\n"
           "----b: d\r\nContent-Disposition: form-data; name=\"f\"; filename=\"\"\r\n\r\n\r\n" +
           second +
           "----b: d\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n\r\n----b: "
           "d--\r\nignored";
}

TEST(Multipart, ComesOutTheSameHoweverItArrives) {
    for (size_t piece : {1, 2, 7, 1000, 1 << 20}) {
        Request request = with_body(MULTIPART, multipart_body(), piece);
        const auto file = request.file("f");
        ASSERT_TRUE(file) << piece;
        // Both ways of writing a quote are undone, the backslash and %22, and %0D%0A becomes a
        // line break. The last percent sign has no digits behind it and stays.
        EXPECT_EQ(file->filename, "a \"ș\";\"b.txt\r\n%");
        EXPECT_EQ(file->content_type, "text/x");
        EXPECT_EQ(content(file->spool), TRICKY) << piece;
        // The second "a" comes after the file in the body and is known all the same, because
        // file() reads on to the end.
        EXPECT_EQ(request.form().all("a"), (std::vector<std::string>{"1", ""})) << piece;
        EXPECT_EQ(with_body(MULTIPART, SECOND_FILE + "----b: d--", piece).file("g")->filename,
                  "ș.txt");
    }
}

TEST(Multipart, TakesFilesInOnlyWhereTheyAreAskedForAndFit) {
    // form() has no way to hand over a file, so a body that brings one is refused instead of being
    // stripped of it.
    EXPECT_EQ(status_of([] { with_body(MULTIPART, multipart_body()).form(); }), 400);
    // A form whose field for a file was left empty.
    const std::string form =
        "----b: d\r\nContent-Disposition: form-data; name=f; filename=\"\"\r\n"
        "\r\n\r\n----b: d\r\nContent-Disposition: form-data; name=a\r\n\r\n"
        "1\r\n----b: d--";
    EXPECT_EQ(with_body(MULTIPART, form).form().get("a"), "1");

    // Another file than the one that is asked for would be lost without a word.
    for (const char* field : {"f", "g", "h"})
        EXPECT_EQ(status_of([&] { with_body(MULTIPART, multipart_body(SECOND_FILE)).file(field); }),
                  400)
            << field;

    // The caller decides how much it takes in, and the error it throws comes out of file(). TRICKY
    // has 3023 bytes and is refused; the single "x" of the other file passes.
    const auto admit = [](uint64_t size) {
        if (size > 1000) fail(413);
    };
    EXPECT_EQ(status_of([&] { with_body(MULTIPART, multipart_body(), 100).file("f", admit); }),
              413);
    EXPECT_TRUE(with_body(MULTIPART, SECOND_FILE + "----b: d--").file("g", admit));
}

// Any number of them may wait in memory, begun by anybody, and never end.
TEST(Multipart, HoldsLittleTextBesideFiles) {
    // The header text goes straight behind "name=a", so a value that starts with a line break adds
    // further header lines to the part.
    const auto part = [](const std::string& header, const std::string& text) {
        return "----b: d\r\nContent-Disposition: form-data; name=a" + header + "\r\n\r\n" + text +
               "\r\n";
    };
    const std::string file = SECOND_FILE + "----b: d--";
    std::string many, lines;
    for (int i = 0; i < 2000; i++) many += part("", "");
    for (int i = 0; i < 50; i++) lines += "\r\nX: " + std::string(1000, 'x');
    // The text stands before the file and has to be held while the file comes in, so the limits
    // are much tighter than for form(): 16 KiB pass, but 100,000 bytes don't, even without a file.
    // The 2000 fields are empty, which shows that fields cost something by themselves. Headers of
    // about 50,000 bytes are a malformed request, 400, rather than one that is too large.
    const struct {
        const char* what;
        std::string type, body;
        int status;
    } cases[] = {
        {"a long name of a folder", MULTIPART, part("", std::string(16 << 10, 'x')) + file, 200},
        {"a long text", MULTIPART, part("", std::string(100'000, 'x')) + file, 413},
        {"many fields", MULTIPART, many + file, 413},
        {"a long header", MULTIPART, part(lines, "") + file, 400},
        {"no file at all", "application/x-www-form-urlencoded", std::string(100'000, 'x'), 413},
    };
    for (const auto& c : cases)
        EXPECT_EQ(status_of([&] { with_body(c.type, c.body, 5000).file("g"); }), c.status)
            << c.what;
}

// Somebody may empty the storage, or mount another disk in its place, while the panel runs.
TEST(Multipart, MakesItsFolderAgain) {
    // The spool folder is shared by the whole process. It is put back at the end, since the
    // temporary one goes away with this test.
    const std::string before = real_path(spool_folder().path());
    testing::TempFolder storage;
    set_spool_folder(storage / "uploads");
    EXPECT_TRUE(with_body(MULTIPART, multipart_body()).file("f"));
    // Nobody but the owner may look into the folder for uploads.
    EXPECT_EQ(stat_of(storage / "uploads").value().st_mode & 07777, 0700u);
    set_spool_folder(before);
}

TEST(Multipart, NeverPassesOffHalfAFileAsAWholeOne) {
    std::string whole = multipart_body();
    // The cut falls inside the file: TRICKY is 3023 bytes long and 2000 of them arrive.
    std::string cut = whole.substr(0, whole.find(TRICKY) + 2000);
    Request request = with_body(MULTIPART, cut, 100);
    EXPECT_EQ(status_of([&] { request.file("f"); }), 400);
    // Asking again after the failure must not bring up the part that had already arrived.
    EXPECT_FALSE(request.file("f"));
    // Without a boundary in the type the body can't be taken apart, which is an error. An empty
    // body just has no file.
    EXPECT_EQ(status_of([&] { with_body("multipart/form-data", whole).file("f"); }), 400);
    EXPECT_FALSE(with_body(MULTIPART, "").file("f"));
    std::string bent = whole;
    // This puts a NUL in place of the "b" in the filename, where C functions would take the name
    // to end.
    bent[whole.find("b.txt")] = '\0';
    EXPECT_EQ(status_of([&] { with_body(MULTIPART, bent).file("f"); }), 400);
}

TEST(Multipart, HandsFilePartsOverAsTheyArrive) {
    std::string log;
    // An empty piece tells the writer that its part is complete, so real content never comes as an
    // empty piece.
    const PartWriter write = [&](std::string_view piece) {
        log += piece.empty() ? "<end>" : piece;
    };
    Request request = with_body(MULTIPART, multipart_body(SECOND_FILE), 50);
    // The callback is asked once for each file part and returns the writer for it; an empty
    // PartWriter lets the content pass unread, as for the second "f". Fields that stood before the
    // file can already be read at that moment.
    request.receive([&](const FilePart& part) {
        EXPECT_EQ(request.form().get("a"), "1");
        return part.filename.empty() ? PartWriter() : write;
    });
    EXPECT_EQ(log, TRICKY + "<end>x<end>");

    log.clear();
    // 300 bytes end within the content of "f". The writer has got some of it but never the end
    // mark, which is how it can tell a cut file from a whole one.
    Request broken = with_body(MULTIPART, multipart_body().substr(0, 300));
    EXPECT_EQ(status_of([&] { broken.receive([&](auto&) { return write; }); }), 400);
    EXPECT_EQ(log.find("<end>"), log.npos);
}

TEST(Session, OpensOnlyWhatWasSealedWithTheSameKey) {
    Session session;
    session.set("user", "ană");
    session.permanent = true;
    std::string cookie = session.seal("secret");

    Session same = Session::open(cookie, "secret");
    EXPECT_EQ(same.text("user"), "ană");
    EXPECT_TRUE(same.permanent);
    // Opening a cookie isn't a change, so an untouched session needn't be sent again. The
    // permanent flag isn't counted among the values either.
    EXPECT_FALSE(same.changed());
    EXPECT_EQ(same.values().size(), 1u);

    std::string bent = cookie;
    // Swapping between two letters makes sure that the character really differs from the one
    // before.
    bent[3] = bent[3] == 'A' ? 'B' : 'A';
    for (auto& [text, key] :
         std::vector<std::pair<std::string, std::string>>{{cookie, "other"},
                                                          {bent, "secret"},
                                                          {"", "secret"},
                                                          {"..", "secret"},
                                                          {cookie + "x", "secret"}})
        EXPECT_TRUE(Session::open(text, key).values().empty()) << text;
    // A permanent session lasts 30 days: after 29 it opens with its values, after 31 it is empty.
    // The clock is turned back each time, or later tests would run in the future.
    for (const int days : {29, 31}) {
        testing::pass_time(days * 86400);
        EXPECT_EQ(Session::open(cookie, "secret").values().empty(), days > 30) << days;
        testing::pass_time(-days * 86400);
    }
}

TEST(Session, KnowsWhenItHasToBeSent) {
    // Sealing and opening again gives a session that holds a value and a flash but counts as
    // unchanged, so that only the step under test can change it.
    auto opened = [] {
        Session session;
        session.set("a", 1);
        session.flash("saved");
        return Session::open(session.seal("s"), "s");
    };
    // Reading, or removing what isn't there, changes nothing. Setting a value counts as a change
    // even when it is the same as before.
    for (auto& [changes, change] : std::vector<std::pair<bool, std::function<void(Session&)>>>{
             {false, [](Session& s) { s.get("a"), s.remove("missing"); }},
             {true, [](Session& s) { s.set("a", 1); }},
             {true, [](Session& s) { s.remove("a"); }},
             {true, [](Session& s) { s.take_flashes(); }},
             {true, [](Session& s) { s.permanent = true; }},
             {true, [](Session& s) { s.clear(); }}}) {
        Session session = opened();
        change(session);
        EXPECT_EQ(session.changed(), changes);
    }
}

TEST(Session, ShowsFlashesOnceAndCutsThemToFitTheCookie) {
    Session session;
    session.set("user", "admin");
    session.flash("first");
    session.flash("second", "err");
    Session next = Session::open(session.seal("s"), "s");
    // Messages from the cookie and new ones come out together, oldest first, with "ok" as the kind
    // where none was given.
    next.flash("third");
    EXPECT_EQ(next.take_flashes(), (std::vector<std::pair<std::string, std::string>>{
                                       {"ok", "first"}, {"err", "second"}, {"ok", "third"}}));
    EXPECT_TRUE(next.take_flashes().empty());

    for (int i = 0; i < 5000; i++)
        session.flash(format("Ștergerea fișierului %d a eșuat", i), "err");
    std::string cookie = session.seal("s");
    // The cookie has at most 4000 bytes, as browsers drop cookies above roughly 4096. The oldest
    // messages give way, so number 4999 is still there.
    EXPECT_LT(cookie.size(), 4001u);
    auto kept = Session::open(cookie, "s").take_flashes();
    ASSERT_GT(kept.size(), 10u);
    EXPECT_EQ(kept.back().second, "Ștergerea fișierului 4999 a eșuat");

    // A single message that is too long is shortened and ends in an ellipsis, and the invalid byte
    // at its end goes with the rest. The user stored beside it must survive.
    session.flash(std::string(100000, 'x') + "\xff");
    cookie = session.seal("s");
    EXPECT_LT(cookie.size(), 4001u);
    kept = Session::open(cookie, "s").take_flashes();
    EXPECT_TRUE(kept.back().second.ends_with("x…"));
    EXPECT_EQ(Session::open(cookie, "s").text("user"), "admin");

    for (size_t size = 2850; size < 3000; size++) {  // there comes a point where none fits
        Session full;
        full.set("most of it", json(std::string(size, 'x')));
        full.flash("one more");
        EXPECT_EQ(Session::open(full.seal("s"), "s").text("most of it").size(), size);
    }
}

TEST(Response, KeepsOutsideTextOutOfItsHeaders) {
    // Spaces, backslashes, line breaks and letters beyond ASCII get encoded, while "?", "=" and
    // the existing %20 stay as they are. Encoding the percent sign again would change the address.
    EXPECT_EQ(redirect("/a b\\c\r\nș?x=%20").headers.get("location"),
              "/a%20b%5Cc%0D%0A%C8%99?x=%20");
    Response response;
    set_cookie(response, "lang", "ro", {.max_age = 31536000});
    set_cookie(response, "session", "x", {.http_only = true, .secure = true});
    EXPECT_EQ(response.headers.fields()[0].second,
              "lang=ro; Path=/; Max-Age=31536000; SameSite=Lax");
    EXPECT_EQ(response.headers.fields()[1].second,
              "session=x; Path=/; HttpOnly; Secure; SameSite=Lax");
    // A semicolon in the value would add attributes to the cookie, here another domain.
    EXPECT_THROW(set_cookie(response, "a", "b; Domain=x"), ValueError);
}

// Provides a file of ten bytes, "0123456789", in a folder of its own. Each byte equals its offset,
// and the extension is in capitals so that the type lookup has to ignore case.
class SendFile : public ::testing::Test {
  protected:
    SendFile() {
        // mkdtemp writes the final name over the X's, so this has to be an array and not a pointer
        // to a literal.
        char name[] = "/tmp/send-file-XXXXXX";
        folder = mkdtemp(name);
        path = folder + "/film.MKV";
        Fd file(open(path.c_str(), O_CREAT | O_WRONLY, 0600));
        EXPECT_EQ(write(file.get(), "0123456789", 10), 10);
    }
    ~SendFile() override {
        unlink(path.c_str());
        rmdir(folder.c_str());
    }

    // "206 2+3" for three bytes from the third on.
    std::string ask(const Headers& headers, const std::string& method = "GET") {
        Request request({.method = method, .headers = headers});
        // send_file isn't given the request. The scope makes it the current one, so its method and
        // headers count only while the scope lives; calls outside of one get the whole file.
        RequestScope scope(request);
        try {
            Response response = send_file(path);
            auto slice = std::get_if<FileSlice>(&response.body);
            if (!slice) return std::to_string(response.status);
            return format("%d %d+%d", response.status, slice->offset, slice->length);
        } catch (const HttpError& error) {
            return format("%d %s", error.status, error.headers.get("content-range"));
        }
    }
    std::string folder, path;
};

TEST_F(SendFile, HonoursRanges) {
    // Both ends are inclusive, so 2-4 is three bytes from offset 2, and "-3" means the last three,
    // from offset 7. Ends beyond the file are cut to its ten bytes. A range with nothing in it to
    // send gets 416 with the real size, also when its number is too large for 64 bits. What is
    // malformed, reversed, in other units or in several pieces is ignored, and the whole file is
    // sent.
    for (auto& [range, answer] : std::vector<std::pair<std::string, std::string>>{
             {"bytes=2-4", "206 2+3"},
             {"bytes=7-", "206 7+3"},
             {"bytes=-3", "206 7+3"},
             {"bytes=-30", "206 0+10"},
             {"bytes=5-100", "206 5+5"},
             {"bytes=0-0", "206 0+1"},
             {"bytes=10-", "416 bytes */10"},
             {"bytes=-0", "416 bytes */10"},
             {"bytes=99999999999999999999-", "416 bytes */10"},
             {"bytes=4-2", "200 0+10"},
             {"bytes=0-1,3-4", "200 0+10"},
             {"items=0-1", "200 0+10"},
             {"bytes=x-1", "200 0+10"},
             {"bytes=-", "200 0+10"},
             {"bytes=--3", "200 0+10"}})
        EXPECT_EQ(ask({{"Range", range}}), answer) << range;
    EXPECT_EQ(ask({{"Range", "bytes=2-4"}}, "HEAD"), "200 0+10");
    EXPECT_EQ(truncate(path.c_str(), 0), 0);
    // In an empty file no range can begin, yet the answer is a plain 200 with nothing in it and
    // not 416.
    EXPECT_EQ(ask({{"Range", "bytes=0-"}}), "200 0+0");
}

TEST_F(SendFile, SendsNothingThatTheClientHas) {
    Response response = send_file(path);
    std::string tag = response.headers.get("etag");
    std::string date = response.headers.get("last-modified");
    std::string earlier = http_date(*parse_http_date(date) - 10);
    EXPECT_EQ(response.headers.get("content-type"), "video/x-matroska");
    EXPECT_FALSE(response.headers.has("content-disposition"));
    // If-None-Match decides alone when it is there: a foreign tag sends the file although the date
    // would match. A weak mark before the tag doesn't matter there. If-Range has to fit the
    // present file, by tag or by exact date; otherwise the range is dropped and the client gets
    // everything, so that it never joins pieces of two versions.
    for (auto& [headers, answer] : std::vector<std::pair<Headers, std::string>>{
             {{{"If-None-Match", "\"x\", W/" + tag}}, "304"},
             {{{"If-None-Match", "*"}}, "304"},
             {{{"If-None-Match", "\"x\""}, {"If-Modified-Since", date}}, "200 0+10"},
             {{{"If-Modified-Since", date}}, "304"},
             {{{"If-Modified-Since", earlier}}, "200 0+10"},
             {{{"If-Modified-Since", "yesterday"}}, "200 0+10"},
             {{{"If-Range", tag}, {"Range", "bytes=1-1"}}, "206 1+1"},
             {{{"If-Range", date}, {"Range", "bytes=1-1"}}, "206 1+1"},
             {{{"If-Range", "\"x\""}, {"Range", "bytes=1-1"}}, "200 0+10"},
             {{{"If-Range", earlier}, {"Range", "bytes=1-1"}}, "200 0+10"}})
        EXPECT_EQ(ask(headers), answer) << headers.fields()[0].second;

    // Rewritten within the same second and with the same length: still another file.
    Fd file(open(path.c_str(), O_WRONLY));
    EXPECT_EQ(write(file.get(), "x", 1), 1);
    EXPECT_NE(send_file(path).headers.get("etag"), tag);
}

TEST_F(SendFile, OffersANameThatEveryBrowserReads) {
    // The plain filename puts one underscore for each character that is not ASCII or has a meaning
    // of its own, such as quotes, percent signs and line breaks; "ș" has two bytes but gets one
    // underscore. Only then does the encoded form follow with the true name. A byte that isn't
    // valid UTF-8 becomes the replacement character, %EF%BF%BD.
    for (auto& [name, value] : std::vector<std::pair<std::string, std::string>>{
             {"a b.txt", "attachment; filename=\"a b.txt\""},
             {"ș\".txt", "attachment; filename=\"__.txt\"; filename*=UTF-8''%C8%99%22.txt"},
             {"a\r\nb", "attachment; filename=\"a__b\"; filename*=UTF-8''a%0D%0Ab"},
             {"50%.txt", "attachment; filename=\"50_.txt\"; filename*=UTF-8''50%25.txt"},
             {"\xff", "attachment; filename=\"_\"; filename*=UTF-8''%EF%BF%BD"}})
        EXPECT_EQ(
            send_file(path, {.name = name, .attachment = true}).headers.get("content-disposition"),
            value);
    EXPECT_EQ(send_file(path, {.name = "n.txt"}).headers.get("content-disposition"),
              "inline; filename=\"n.txt\"");
}

TEST_F(SendFile, OpensOnlyFiles) {
    std::string pipe = folder + "/pipe";
    // Opening a pipe for reading normally waits for a writer, so a careless open would hang here
    // instead of failing.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    for (const std::string& bad : {folder, pipe, path + "x", path + "/x"})
        EXPECT_EQ(status_of([&] { send_file(bad); }), 404) << bad;
    // The fixture's rmdir needs an empty folder, so the pipe has to go before the test ends.
    unlink(pipe.c_str());
}

TEST(MediaTypes, KnowNamesAndUsualExtensions) {
    // Only the last extension counts, in whatever case. A name that merely starts with a dot has
    // none, as with split_extension.
    EXPECT_EQ(guess_type("a/B.tar.GZ"), "application/gzip");
    EXPECT_EQ(guess_type(".txt"), "");
    EXPECT_EQ(guess_type("README"), "");
    EXPECT_EQ(usual_extension("image/jpeg"), ".jpg");
    EXPECT_EQ(usual_extension("text/javascript"), ".js");
    EXPECT_EQ(usual_extension("x/y"), "");
}

}  // namespace
}  // namespace zarn
