#include "web/large_answers.h"

#include <malloc.h>
#include <unistd.h>

#include <memory>

#include "platform/crypto.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "web/login_log.h"

namespace zarn::web {
namespace {

constexpr size_t LARGE_TEXT = 1 << 20;  // more than any usual page
constexpr size_t PIECE = 64 << 10;

std::string whoever_asks() {
    const std::string user = session().text("user");
    return user.empty() ? client_network() : user;
}

std::string nonce(size_t at) {
    return format("%012d", at);
}

// Sealed: it can hold the names of a vault.
std::function<void(const Writer&)> in_a_file(const std::string& text) {
    const std::string key = random_bytes(32);
    const auto spool = std::make_shared<Spool>(new_spool(spool_folder()));
    for (size_t at = 0; at < text.size(); at += PIECE)
        spool->write(gcm_seal(key, nonce(at), std::string_view(text).substr(at, PIECE)));
    return [key, spool, size = text.size()](const Writer& write) {
        ::lseek(spool->fd.get(), 0, SEEK_SET);
        for (size_t at = 0; at < size; at += PIECE) {
            const std::string sealed = read_some(spool->fd.get(), PIECE + GCM_TAG);
            if (!write(gcm_open(key, nonce(at), sealed).value())) return;
        }
    };
}

}  // namespace

Turn turn_for_much_memory() {
    static auto& answers = *new Turns{.most = 2, .held_up = 20};
    return Turn(answers, whoever_asks());
}

void put_aside(Response& response) {
    auto* text = std::get_if<std::string>(&response.body);
    if (!text || text->size() <= LARGE_TEXT) return;
    // What the page was made of is free by now, but the allocator keeps it for this thread alone.
    ::malloc_trim(0);
    // Held until it is read, which may be never. Browsers read six at once.
    static auto& answers = *new Turns{.most = 12, .patience = 0};
    const auto turn = std::make_shared<Turn>(answers, whoever_asks());
    if (!*turn) fail(429);
    const size_t size = text->size();
    std::function<void(const Writer&)> kept;
    try {
        kept = in_a_file(*text);
    } catch (const OsError&) {  // no room there
        kept = [text = std::move(*text)](const Writer& write) { write(text); };
    }
    response.body =
        Stream{[turn, kept = std::move(kept)](const Writer& write) { kept(write); }, size};
}

}  // namespace zarn::web
