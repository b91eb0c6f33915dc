// The settings page: one card for each thing that can be set. Everybody sees the account card,
// administrators all of them. Each form posts to the page itself and names itself in the field
// `form`.
//
// A new card is one line of the table in settings_page.cpp, a function that gives its template's
// values, and one for each of its forms, which ends in a message
// or throws Answered with a page of its own.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::settings {

Response settings();  // GET, POST /settings

// --- account_card.cpp ---
json_object account_values();
void save_own_email();
void save_own_password();

// --- mail_card.cpp ---
json_object mail_values();
void save_mail_server();
void send_test_mail();

// --- link_cards.cpp ---
json_object download_link_values();
void save_download_links();
json_object public_port_values();
void save_public_port();
void save_upload_links();
json_object public_address_values();
void save_public_address();

// --- access_cards.cpp ---
json_object sign_out_values();
void save_sign_out();
json_object ftp_encryption_values();
void save_ftp_encryption();
json_object quota_grace_values();
void save_quota_grace();
json_object logging_values();
void save_logging();

// --- host_cards.cpp ---
json_object time_values();
void save_time_zone();
void save_time_servers();
void sync_clock();
json_object network_values();
void save_network();

// --- media_cards.cpp ---
json_object cast_values();
void save_cast();
json_object streaming_values();
void save_streaming();

// --- firewall_cards.cpp ---
json_object certificate_values();
void request_certificate();
json_object firewall_values();
void save_firewall();

// --- update_card.cpp ---
json_object update_values();
void check_for_update();

// --- scheduler_card.cpp ---
json_object scheduler_values();
void save_scheduler();
void save_jobs_net();
void save_job_limits();

// --- For all of them ---
std::string sent(std::string_view field);  // the form's value without white space around it
bool ticked(std::string_view field);

}  // namespace zarn::settings
