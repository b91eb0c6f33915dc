// Fixed values that several rooms share; what one room uses alone stands there. What the
// environment decides is read once by read_environment(), first thing in main, and never changes
// afterwards. Sizes are bytes and spans seconds unless the name says otherwise.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace zarn {

// A fixed list of texts: VIDEO_EXTS.contains(extension).
template <size_t N>
struct TextSet {
    std::string_view items[N];
    constexpr const std::string_view* begin() const { return items; }
    constexpr const std::string_view* end() const { return items + N; }
    constexpr size_t size() const { return N; }
    constexpr bool contains(std::string_view text) const {
        for (auto item : items)
            if (item == text) return true;
        return false;
    }
};
template <class... Texts>
TextSet(const Texts&...) -> TextSet<sizeof...(Texts)>;

template <size_t A, size_t B>
constexpr TextSet<A + B> operator+(const TextSet<A>& first, const TextSet<B>& second) {
    TextSet<A + B> both{};
    for (size_t i = 0; i < A + B; i++) both.items[i] = i < A ? first.items[i] : second.items[i - A];
    return both;
}

// Fixed pairs, in order: URL_EXT.get("image/png") is ".png", and "" for an unknown name.
template <size_t N>
struct TextMap {
    std::pair<std::string_view, std::string_view> items[N];
    constexpr auto begin() const { return items; }
    constexpr auto end() const { return items + N; }
    constexpr std::string_view get(std::string_view name) const {
        for (auto& [key, value] : items)
            if (key == name) return value;
        return "";
    }
};

// The form of a whole text, to its last byte: USERNAME_RE.matches(name).
struct Pattern {
    bool (*matches)(std::string_view text);
};

// --- The environment ---

// Also creates the folder for uploads on their way in. Throws ValueError for a port that is no
// number.
void read_environment();

extern std::string STORAGE_ROOT;         // ZARN_STORAGE_ROOT: tenant homes and FTP folders
extern std::string DATA_DIR;             // QUENLO_DIR: the database, the log and a few state files
extern std::string UPLOAD_TMP;           // ZARN_UPLOAD_TMP: files on their way in
extern std::string JOBS_TMP;             // ZARN_JOBS_TMP: work folders of running jobs
extern std::string BIND_HOST;            // ZARN_BIND_HOST
extern int BIND_PORT;                    // ZARN_BIND_PORT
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

// --- Names ---

extern const Pattern USERNAME_RE;  // ^[a-z_][a-z0-9_-]{0,31}$
extern const Pattern FOLDER_RE;    // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,63}$
extern const Pattern JOB_NAME_RE;  // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,47}$
extern const Pattern EMAIL_RE;     // one "@", a dot inside the domain; no blanks, quotes, <, >, =
extern const Pattern HOSTNAME_RE;  // labels and dots, 253 characters, a last label of letters
extern const Pattern DS_RE;        // ^datastore(\d+)$

// The host's own users, which no account may be called.
inline constexpr TextSet RESERVED_ACCOUNTS{
    "backup", "ftp",  "irc",   "sync",     "daemon",  "mail",     "lp",   "messagebus",
    "sys",    "root", "news",  "www-data", "games",   "nobody",   "uucp", "systemd-network",
    "man",    "sshd", "proxy", "list",     "vovirud", "vovirud2", "bin"};

constexpr const char* UPLOAD_TMP_NAME = ".zarn-tmp";
constexpr const char* JOBS_TMP_NAME = ".zarn-jobs";
// Entries of the storage root that nobody sees or opens.
inline constexpr TextSet SYSTEM_ENTRIES{"lost+found", ".Trash-0", UPLOAD_TMP_NAME, JOBS_TMP_NAME};

// --- Limits ---

constexpr int MIN_PASSWORD_LEN = 8;
constexpr int DEFAULT_QUOTA_GB = 10;
constexpr int DELETE_SELECTED_MAX = 1000;  // entries of one bulk delete or move
constexpr int LOGIN_LOG_MAX = 4000;
constexpr int LOGIN_LOG_MAX_DAYS = 90;

// --- The host ---

constexpr const char* USERLIST_FILE = "/etc/vsftpd.userlist";
constexpr const char* VSFTPD_CONF = "/etc/vsftpd.conf";
constexpr const char* NOLOGIN = "/usr/sbin/nologin";
constexpr const char* JOB_USER = "vovirud";  // runs the scripts of who has no account of his own
constexpr const char* FSTAB = "/etc/fstab";
constexpr const char* NTP_CONF = "/etc/openntpd/ntpd.conf";

}  // namespace zarn
