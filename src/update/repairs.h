// Boot repairs: what an older installation needs once to fit this version. Each runs at every start
// until it has succeeded once; its id then stands in the setting `repairs_done`.
//
// A new one is a line of the table in repairs.cpp. It may be cut short at any point, by a power cut
// for instance, and must then be able to begin anew.
#pragma once

#include <string>
#include <vector>

namespace zarn::update {

struct Repair {
    std::string id;  // the version that brought it, and what it does
    void (*run)();   // throws when it has to run again
};

void run_pending_repairs(const std::vector<Repair>& repairs);
// All of them, in the background, as soon as the storage is there; then a waiting update is finished.
void start_boot_repairs();

// --- data_repairs.cpp ---
void repair_vault_quota_notice();
void repair_tenant_groups();
void repair_small_files();

}  // namespace zarn::update
