// Fixed values that several rooms share; what one room uses alone stands there. What the
// environment decides is read once by read_environment(), first thing in main, and never changes
// afterwards. Sizes are bytes and spans seconds unless the name says otherwise.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "platform/fixed_texts.h"

namespace zarn {

// --- The environment ---

void read_environment();    // ValueError for a port that is no number
void make_upload_folder();  // for what is on its way in

extern std::string STORAGE_ROOT;         // ZARN_STORAGE_ROOT: tenant homes and FTP folders
extern std::string DATA_DIR;             // QUENLO_DIR: the database, the log and a few state files
extern std::string UPLOAD_TMP;           // ZARN_UPLOAD_TMP: files on their way in
extern std::string JOBS_TMP;             // ZARN_JOBS_TMP: work folders of running jobs
extern std::string BIND_HOST;            // ZARN_BIND_HOST
extern int BIND_PORT;                    // ZARN_BIND_PORT
extern std::string BIND_SOCKET;          // where Apache finds the panel
extern std::string UPDATE_MANIFEST_URL;  // ZARN_UPDATE_URL
extern bool UPDATE_DISABLED;             // ZARN_NO_UPDATE=1
extern std::string INSTALL_DIR;  // the folder of the program, with `static` and `deploy` in it

// Files in DATA_DIR.
extern std::string DB_FILE;
extern std::string APP_LOG_DIR, APP_LOG_FILE;
extern std::string CONFIG_FILE, LOGIN_LOG_FILE, CAST_TOKENS_FILE;  // from before the database
extern std::string CAST_STATE_FILE;
extern std::string UPDATE_MARKER;             // the watchdog reads it too
extern std::string NET_MARKER;                // an unconfirmed network change
extern std::string LE_HOOK, LE_INFLIGHT;      // certificates: deploy hook, request in progress
extern std::string FW_RULES_V4, FW_RULES_V6;  // saved firewall rules

// --- The product ---

extern const char* const APP_VERSION;  // ZARN_VERSION of the build
constexpr int WEB_HTTP_PORT = 8080;
constexpr int WEB_HTTPS_PORT = 8443;
constexpr int FTP_PORT = 21;
constexpr int FTP_PASV_MIN = 40000;
constexpr int FTP_PASV_MAX = 40100;
extern std::set<int> PUBLIC_DL_RESERVED;  // ports the public host may not use, BIND_PORT among them
constexpr int64_t GB = 1073741824;

constexpr const char* UPDATE_MANIFEST_DEFAULT =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates/version.json";
// Only manifests signed with the other half of this key are believed. ZARN_UPDATE_PUBKEY of the
// build.
extern const char* const UPDATE_PUBKEY_B64;

// --- The storage ---

constexpr const char* UPLOAD_TMP_NAME = ".zarn-tmp";
constexpr const char* JOBS_TMP_NAME = ".zarn-jobs";
// Entries of the storage root that nobody sees or opens.
inline constexpr TextSet SYSTEM_ENTRIES{"lost+found", ".Trash-0", UPLOAD_TMP_NAME, JOBS_TMP_NAME};

// --- Limits ---

constexpr int DEFAULT_QUOTA_GB = 10;
constexpr int LOGIN_LOG_MAX = 4000;
constexpr int LOGIN_LOG_MAX_DAYS = 90;

// --- The host ---

constexpr const char* USERLIST_FILE = "/etc/vsftpd.userlist";
constexpr const char* VSFTPD_CONF = "/etc/vsftpd.conf";
constexpr const char* NOLOGIN = "/usr/sbin/nologin";
constexpr const char* JOB_USER = "vovirud";  // with a number from the second on: they run scripts
// A group that owns nothing. Jobs with network access are in it: the packet filter counts what they do.
constexpr const char* JOB_NET_GROUP = "nogroup";
constexpr const char* FSTAB = "/etc/fstab";

}  // namespace zarn
