// Datastores: further disks, mounted at the top of the storage as "datastore1", "datastore2" and so
// on. The host's file-system table is their only register.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "accounts/validate.h"

namespace zarn::storage {

struct Datastore {
    std::string name;
    std::string mount;
    std::string spec;     // "UUID=..."
    bool online = false;  // its disk is mounted right now
    std::string device;   // "/dev/sdb1" then
    uint64_t total = 0, used = 0;
};
std::vector<Datastore> configured_datastores();  // by number

// A line of that table.
struct Mount {
    std::string device;  // "UUID=...", "LABEL=...", "/dev/sdb1", or what the network calls it
    std::string point;   // a real path; "" for swap
    bool mounted = false;
    bool automatic = true;  // the host mounts it by itself
    bool of_a_drive() const {
        return device.starts_with("/dev/") || device.find('=') != std::string::npos;
    }
};
std::vector<Mount> mount_table();
bool is_mounted(const std::string& real_path);  // a drive that was pulled out still is

// Disks of that table without which part of the storage is away, by their mount points.
std::vector<std::string> missing_disks();
// Those, and the tenants' homes that aren't there although no missing disk of the table holds them: for
// administrators to read.
std::vector<std::string> missing_places();
// Homes that somebody has replaced by a link, perhaps to a larger disk. Nothing keeps their tenants inside
// what it leads to, so they count as away.
std::vector<std::string> linked_homes();
// The disks of the storage, and the system's own, with the free part of the places that each has for
// files, however small: from 0 to 1.
std::vector<std::pair<std::string, double>> places_for_files();
// Those that can hold hardly any more.
std::vector<std::string> disks_without_places();
// Those that refuse all changes, as after errors of their own.
std::vector<std::string> read_only_disks();
bool is_on_missing_disk(const std::string& real_path);
// Whether what lies there is away. What is stored meanwhile would land on the system's disk, and
// the next mount would hide it.
bool is_away(const std::string& real_path);
// Refuses that with an OsError. What somebody names has passed this (storage/paths.h): only whoever
// comes by another way, or much later, asks himself.
void require_disk(const std::string& real_path);

// In the background: each in its turn, or as soon as its disk is there. It says by require_disk() that it
// has to wait.
void do_with_disks(const std::string& thread, std::vector<std::function<void()>> works);
// The same for what a power cut has left to do, but only until ten minutes after the panel's start. By then
// people go on with what they have: false when the disk is still away.
bool comes_soon(const std::string& real_path);

// Keeps everybody else from waiting for a disk of the storage that doesn't answer: it counts as
// missing (platform/silent_disks.h). Comes before anybody goes there.
void start_disk_watch();
void watch_disks();  // one look

using accounts::is_datastore_name;
bool is_datastore_path(std::string_view path);  // where one is mounted, or could be

}  // namespace zarn::storage
