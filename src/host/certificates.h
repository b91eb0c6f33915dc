// The box's certificate: one pair of files for the panel, the public download host and FTPS. First
// one that it signed itself, later one from Let's Encrypt, which certbot gets and renews.
#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::host {

std::string tls_cert();
std::string tls_key();

// {issuer, not_after, days_left} of the certificate in use, null without one.
json cert_info();

// False while Apache shows a former one, which expires; also true when nobody can tell.
bool visitors_get_stored_cert();

// Gets a certificate for a name that leads to this box, puts it in use and has it renewed from then
// on. Takes a minute or more. Returns what to tell people; a ValueError when there is none.
std::string request_le_cert(const std::string& domain, const std::string& email);

// Port 80 is open to everybody right now: rules that are saved meanwhile would keep it so.
bool le_renewal_active();

// At the start: a certificate of certbot has its schedule and its hook, whatever took them away, a
// purge or an old release.
void ensure_le_renewal();
// Has the certificate renewed twice a day.
void install_renew_cron();
// Renewals that would need port 80 for themselves use Apache's folder instead.
void migrate_le_renewals(const std::string& folder = "/etc/letsencrypt/renewal");

}  // namespace zarn::host
