// The settings page: one card for each thing that can be set. Everybody sees the account card,
// administrators all of them. Each form posts to the page itself and names itself in the field
// `form`.
//
// A new card is a file that defines it, with its template, and a line of the list below.
#pragma once

#include <string_view>
#include <vector>

#include "core/register.h"
#include "platform/http.h"
#include "platform/json.h"
#include "web/forms.h"

namespace zarn::settings {

using web::sent;
using web::ticked;

Response settings();  // GET, POST /settings

// For a form whose page is older than what it would change. This is no refusal: after one the browser
// brings back what was typed, and a second click would save that.
void show_as_it_is();

struct Form {
    std::string_view name;
    // Ends in a message. A ValueError is one, too; Answered is a page of its own.
    void (*save)();
};
struct Card {
    std::string_view icon, title;             // the title and what follows are keys of texts
    std::vector<std::string_view> also = {};  // what else somebody may look for in here
    json_object (*values)() = nullptr;        // for its template
    // More of them, which the host has to be asked for. That can take seconds, so all cards ask at
    // once, each in a thread of its own, where there is no request.
    json_object (*host_values)() = nullptr;
    std::vector<Form> forms;
    bool for_everybody = false;
};

// In the order of the page. CARD(mail) is cards::mail, its template is settings_mail.html, and
// "/settings#mail" leads to it.
#define SETTINGS_CARDS(CARD) \
    CARD(account)            \
    CARD(sign_out)           \
    CARD(certificate)        \
    CARD(ftp)                \
    CARD(mail)               \
    CARD(cast)               \
    CARD(downloads)          \
    CARD(streaming)          \
    CARD(public_port)        \
    CARD(scheduler)          \
    CARD(logging)            \
    CARD(public_address)     \
    CARD(quotagrace)         \
    CARD(update)             \
    CARD(time)               \
    CARD(network)            \
    CARD(firewall)

namespace cards {
#define CARD(name) extern const Card name;
SETTINGS_CARDS(CARD)
#undef CARD
}  // namespace cards

// A field that has the name of its setting, within its bounds; the usual value for what is no number.
double sent_number(Setting setting);

}  // namespace zarn::settings
