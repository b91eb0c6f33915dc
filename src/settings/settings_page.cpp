#include "settings/settings_page.h"

#include <chrono>
#include <future>
#include <memory>

#include "accounts/users.h"
#include "core/texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "web/globals.h"
#include "web/pages.h"

namespace zarn::settings {
namespace {

using Clock = std::chrono::steady_clock;

// Longer than any command of a card may take.
constexpr std::chrono::seconds PATIENCE(7);

struct Entry {
    std::string name;
    const Card* card;
};
#define CARD(name) {#name, &cards::name},
const Entry ENTRIES[] = {SETTINGS_CARDS(CARD)};
#undef CARD

std::vector<Entry> cards_of_user() {
    const bool admin = accounts::is_admin();
    std::vector<Entry> mine;
    for (const Entry& entry : ENTRIES)
        if (admin || entry.card->for_everybody) mine.push_back(entry);
    return mine;
}

using Answer = std::future<json_object>;

Answer ask_host(const Entry& entry) {
    if (!entry.card->host_values) return {};
    const auto task = std::make_shared<std::packaged_task<json_object()>>(entry.card->host_values);
    start_thread("card " + entry.name, [task] { (*task)(); });
    return task->get_future();
}

std::string content(const Entry& entry, Answer answer, Clock::time_point end) {
    json_object values = entry.card->values ? entry.card->values() : json_object();
    if (answer.valid()) {
        if (answer.wait_until(end) != std::future_status::ready)
            throw TimeoutError("the host doesn't answer");
        for (const auto& [name, value] : answer.get()) values[name] = value;
    }
    return web::render("settings_" + entry.name, std::move(values));
}

// A card that fails says so in its own place: the others may be what mends it.
json shown(const Entry& entry, Answer answer, Clock::time_point end) {
    json_array also;
    for (const std::string_view key : entry.card->also) also.push_back(json(t(key)));
    json content_or_null;
    try {
        content_or_null = json(content(entry, std::move(answer), end));
    } catch (const std::exception&) {
        log_exception("settings: the card %r can't be shown", entry.name);
    }
    return {{"name", entry.name},
            {"icon", entry.card->icon},
            {"title", t(entry.card->title)},
            {"also", also},
            {"content", content_or_null}};
}

void save(const std::string& name) {
    for (const Entry& entry : cards_of_user())
        for (const Form& form : entry.card->forms)
            if (form.name == name) return form.save();
}

void answer_form() {
    try {
        save(request().form().get("form", "password"));
    } catch (const ValueError& refusal) {
        flash(refusal.what(), "err");
    }
}

}  // namespace

double sent_number(Setting setting) {
    const std::string typed = sent(setting->key);
    return setting->within(parse_real(typed).value_or(setting->usual));
}

void show_as_it_is() {
    flash(t("fw_changed"), "old");
}

Response settings() {
    if (request().method == "POST") {
        answer_form();
        return redirect(url_for("settings"));
    }
    const auto end = Clock::now() + PATIENCE;
    const std::vector<Entry> entries = cards_of_user();
    std::vector<Answer> answers;
    for (const Entry& entry : entries) answers.push_back(ask_host(entry));
    json_array cards;
    for (size_t i = 0; i < entries.size(); i++)
        cards.push_back(shown(entries[i], std::move(answers[i]), end));
    return web::page("SETTINGS", {{"cards", cards}});
}

}  // namespace zarn::settings
