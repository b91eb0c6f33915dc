// The panel's own mail: reset links, new accounts, quota warnings, failed jobs. There is no queue:
// a mail is taken by the server of the setting `smtp` at once, or it has failed.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/json.h"

namespace zarn::accounts {

json smtp_cfg();         // the setting `smtp`, or an empty record
bool mail_configured();  // it names a server

struct MailBody {
    std::string text;
    std::string html = {};  // "" for plain text alone
};
struct MailButton {
    std::string label;
    std::string url;
};
// Both forms of a message in the product's layout. All values are plain text.
MailBody branded_email(const std::string& heading, const std::vector<std::string>& paragraphs,
                       const std::optional<MailButton>& button = {});

struct MailResult {
    bool ok;
    std::string detail;  // "sent", or why not, in short English
};
// Waits until the server has taken the message or 20 seconds were silent. Throws nothing.
MailResult send_mail(const std::string& to_addr, const std::string& subject, const MailBody& body);

}  // namespace zarn::accounts
