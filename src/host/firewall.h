// The firewall's list: which addresses may reach the host. A new list holds at once, but only stays
// when it is confirmed in time. Whoever locks himself out can't confirm it, waits, and is let in
// again.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::host {

constexpr int FW_REVERT_SECS = 60;

// The confirmed list. Settings can be restored on another host, in a network where it would lock out
// everybody: there it has all private networks, too, until it is applied anew.
std::vector<std::string> fw_list();

// These throw a ValueError with the reason, and then nothing has changed.

// `list` holds entries as fw_normalize gives them, of both families; the address of whoever applies
// it is added. Returns the token for fw_confirm.
std::string fw_apply_with_deadman(
    const std::vector<std::string>& list, const std::string& client,
    std::chrono::seconds time_to_confirm = std::chrono::seconds(FW_REVERT_SECS));
void fw_disable();  // lets everybody in and forgets the list
// Loads and keeps the list anew, for rules that have changed beside it.
void fw_reapply_persist();
// Before IPv6 is switched on: the list has to hold there from the first moment.
void fw_cover_ipv6();

// Keeps the list that waits for this token, also after a restart. False when none does.
bool fw_confirm(const std::string& token);
Response fw_confirm_route();  // GET /settings/fw/confirm?token=...

// {on, v4, v6, ipv6_on, v6_live}; v4 and v6 are the policies for strangers, "DROP", or null where
// they can't be read.
json_object fw_status();

// --- At the start ---
void fw_restore_on_boot();
// Whether the firewall is on or not, the host doesn't tell strangers how long it has been up, and one
// address can't take all places.
void apply_net_hardening();

}  // namespace zarn::host
