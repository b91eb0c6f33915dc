// Every fixed value of the product, by the area that uses it. What the environment decides is read
// once by read_environment(), first thing in main, and never changes afterwards. Sizes are bytes
// and spans seconds unless the name says otherwise.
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
constexpr int64_t GB = 1073741824;

constexpr int LOGIN_LOG_MAX = 4000;
constexpr int LOGIN_LOG_MAX_DAYS = 90;

// --- Web: names, passwords, sign-in ---

extern const Pattern USERNAME_RE;  // ^[a-z_][a-z0-9_-]{0,31}$
extern const Pattern FOLDER_RE;    // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,63}$
extern const Pattern EMAIL_RE;     // one "@", a dot inside the domain; no blanks, quotes, <, >, =
constexpr int MIN_PASSWORD_LEN = 8;
inline constexpr TextSet LOCAL_IPS{"::1", "127.0.0.1", "localhost"};
constexpr int LOGIN_MAX_TRIES = 8;
constexpr int LOGIN_WINDOW = 300;
constexpr int LOGIN_LOCKOUT = 300;

// --- Accounts, tenants, quotas ---

constexpr const char* USERLIST_FILE = "/etc/vsftpd.userlist";
constexpr const char* VSFTPD_CONF = "/etc/vsftpd.conf";
constexpr const char* NOLOGIN = "/usr/sbin/nologin";
constexpr const char* FTP_GROUP = "ftpbackup";
constexpr int FTP_ACCOUNTS_PER_TENANT = 100;
constexpr int DEFAULT_QUOTA_GB = 10;
constexpr int QUOTA_SWEEP_SECS = 120;
constexpr int RESET_TTL = 3600;  // password-reset tokens
constexpr int FOLDER_TREE_MAXPER = 5;
inline constexpr TextSet RESERVED_ACCOUNTS{
    "backup", "ftp",  "irc",   "sync",     "daemon",  "mail",   "lp",   "messagebus",
    "sys",    "root", "news",  "www-data", "games",   "nobody", "uucp", "systemd-network",
    "man",    "sshd", "proxy", "list",     "vovirud", "bin"};

constexpr const char* UPLOAD_TMP_NAME = ".zarn-tmp";
constexpr const char* JOBS_TMP_NAME = ".zarn-jobs";
// Entries of the storage root that nobody sees or opens.
inline constexpr TextSet SYSTEM_ENTRIES{"lost+found", ".Trash-0", UPLOAD_TMP_NAME, JOBS_TMP_NAME};

// --- Files, links, uploads ---

constexpr int DELETE_SELECTED_MAX = 1000;  // entries of one bulk delete or move
constexpr int DL_HOURS_DEFAULT = 24;
constexpr int UPLOAD_LINK_MAX_HOURS = 48;
constexpr int UPLOAD_HOURS_DEFAULT = 24;
constexpr int UPLINK_PW_MAX_TRIES = 10;
constexpr int UPLINK_PW_WINDOW = 300;
constexpr int UPLINK_PW_LOCKOUT = 300;
constexpr int SEARCH_MAX_RESULTS = 500;
constexpr int SEARCH_MAX_DEPTH = 8;
constexpr int SEARCH_MAX_SCAN = 60000;
constexpr int64_t MEDIA_URL_MAX = 314572800;  // a file fetched from an address that a user typed
inline constexpr TextMap<9> URL_EXT{{{"image/jpeg", ".jpg"},
                                     {"image/png", ".png"},
                                     {"image/gif", ".gif"},
                                     {"image/webp", ".webp"},
                                     {"image/svg+xml", ".svg"},
                                     {"image/bmp", ".bmp"},
                                     {"image/x-icon", ".ico"},
                                     {"image/tiff", ".tif"},
                                     {"image/avif", ".avif"}}};
// What guests may not upload.
inline constexpr TextSet DANGEROUS_EXTS{
    ".vb",  ".com", ".application", ".psm1", ".jar", ".apk", ".scr", ".scf",   ".chm", ".cmd",
    ".sct", ".isp", ".appx",        ".cpl",  ".msi", ".jse", ".bat", ".shb",   ".ps1", ".wsf",
    ".pif", ".adp", ".lnk",         ".reg",  ".wsh", ".dll", ".ins", ".vbs",   ".mst", ".mjs",
    ".js",  ".ade", ".ws",          ".msc",  ".exe", ".vbe", ".hta", ".gadget"};

// --- Vaults ---

constexpr const char* VAULT_SUFFIX = ".vault";
constexpr std::string_view VAULT_MAGIC = "ZVLT2";
constexpr std::string_view VAULT_MAGIC_V1 = "ZVLT1";  // still read
constexpr int VAULT_CHUNK = 262144;                   // plain bytes of one sealed piece
constexpr int VN = 32768, VR = 8, VP = 1;             // scrypt cost of the passphrase
constexpr uint32_t VEND = 4294967295;                 // ends a file of the first format
constexpr int VAULT_TTL = 1800;                       // an unlocked key in memory

// --- Media, streaming, casting ---

constexpr int MEDIA_TTL = 21600;
constexpr int STREAM_REF_TTL = 21600;
constexpr int CAST_STATE_TTL = 21600;
constexpr int CAST_TTL = 14400;
constexpr int CAST_BEAT_EVERY = 15;
constexpr int CAST_BEAT_STALE = CAST_BEAT_EVERY * 3;
constexpr int STREAM_LINKS_MAX = 200;
inline constexpr TextSet VIDEO_EXTS{".ogv", ".3gp", ".mp4", ".m4v", ".mov", ".mpeg", ".avi",
                                    ".mpg", ".ogg", ".flv", ".wmv", ".mkv", ".ts",   ".webm"};
inline constexpr TextSet CAST_EXTS{".mp4", ".m4v", ".m3u8", ".mkv", ".mpd", ".webm"};
inline constexpr TextSet IMAGE_EXTS{".avif", ".jpeg", ".jpg", ".png", ".webp",
                                    ".gif",  ".svg",  ".bmp", ".ico"};
inline constexpr TextSet AUDIO_EXTS{".m4a", ".aac", ".wav", ".mp3", ".flac", ".opus", ".oga"};
inline constexpr TextSet SUB_EXTS{".srt", ".vtt"};
inline constexpr auto PREVIEW_EXTS = IMAGE_EXTS + AUDIO_EXTS + TextSet{".pdf"};
inline constexpr TextMap<3> STREAM_FETCH_HEADERS{
    {{"User-Agent", "VLC/3.0.20 LibVLC/3.0.20"}, {"Accept", "*/*"}, {"Icy-MetaData", "1"}}};
inline constexpr TextSet HLS_CTS{"application/vnd.apple.mpegurl", "audio/mpegurl",
                                 "application/x-mpegurl", "audio/x-mpegurl"};
// The casting service's own plain receiver; an appliance with a receiver page of its own names that
// one in the setting `cast_app_id`.
constexpr const char* DEFAULT_CAST_APP_ID = "CC1AD845";
constexpr const char* CAST_NS = "urn:x-cast:example.zarnstorage.control";

// --- Scheduled jobs ---

constexpr int SCHED_TICK = 30;
constexpr int SCHED_MAX_CONCURRENT = 2;
constexpr int SCHED_BOOT_GRACE = 300;
inline constexpr TextSet SCHED_TYPES{"daily", "weekly", "monthly", "once", "cron"};
constexpr const char* JOB_USER = "vovirud";
constexpr int JOBS_PER_OWNER = 25;
constexpr int JOB_TIMEOUT_DEFAULT = 300, JOB_TIMEOUT_MIN = 5, JOB_TIMEOUT_MAX = 3600;
constexpr int JOB_MEM_DEFAULT = 256, JOB_MEM_MIN = 32, JOB_MEM_MAX = 4096;  // MB
constexpr int JOB_CPU_DEFAULT = 50, JOB_CPU_MIN = 5, JOB_CPU_MAX = 100;     // percent
constexpr int JOB_RUNS_KEEP_DEFAULT = 5, JOB_RUNS_KEEP_MIN = 1, JOB_RUNS_KEEP_MAX = 200;
constexpr int JOB_TASKS_MAX = 64;
constexpr int64_t JOB_SCRIPT_MAX = 524288;
constexpr int JOB_LOG_MAX = 65536;  // characters kept of a run's output
constexpr int64_t JOB_OUT_MAX = 33554432;
constexpr int64_t JOB_STATE_MAX = 33554432;
constexpr int64_t JOB_FREE_FLOOR = 536870912;  // less free space than this stops a run
constexpr uint64_t JOB_FREE_FILES = 10000;     // or room for fewer files
extern const Pattern JOB_NAME_RE;              // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,47}$
inline constexpr TextMap<2> JOB_INTERPS{{{"python3", "/usr/bin/python3"}, {"sh", "/bin/sh"}}};
inline constexpr TextSet JOB_FAIL_STATUSES{"exit-code", "timeout", "oom-kill", "error"};
// Where things appear inside the sandbox.
constexpr const char* JOB_LIBS_MNT = "/joblibs";
constexpr const char* JOB_MNT_SCRIPT = "/script";
constexpr const char* JOB_MNT_OUT = "/output";
constexpr const char* JOB_MNT_WORK = "/work";
constexpr const char* JOB_MNT_STATE = "/state";
constexpr const char* DBUS_SYSTEM_SOCK = "/run/dbus/system_bus_socket";

// --- Storage devices ---

extern const Pattern DS_RE;  // ^datastore(\d+)$
constexpr const char* DS_MOUNT_OPTS = "defaults,nofail,x-systemd.device-timeout=5s";
constexpr const char* FSTAB = "/etc/fstab";
inline constexpr TextSet SYSTEM_MOUNTS{"/",    "/boot", "/boot/efi", "/var",
                                       "/usr", "/home", "[SWAP]"};

// --- Time and network ---

constexpr const char* ZONEINFO_DIR = "/usr/share/zoneinfo";
constexpr const char* NTP_CONF = "/etc/openntpd/ntpd.conf";
inline constexpr TextSet TZ_AREAS{"Africa", "America",  "Antarctica", "Arctic",
                                  "Asia",   "Atlantic", "Australia",  "Europe",
                                  "Indian", "Pacific",  "Etc"};
constexpr const char* IPV6_SYSCTL = "/etc/sysctl.d/99-zarnstorage-ipv6.conf";
constexpr const char* IPV6_MODPROBE = "/etc/modprobe.d/99-zarnstorage-ipv6.conf";
constexpr const char* NET_CONF = "/etc/network/interfaces";
constexpr const char* NET_BAK = "/etc/network/interfaces.zarnbak";
constexpr const char* RESOLV_CONF = "/etc/resolv.conf";
constexpr const char* RESOLV_BAK = "/etc/resolv.conf.zarnbak";
constexpr int NET_REVERT_SECS = 90;

// --- Firewall, certificates, public download host ---

extern const Pattern HOSTNAME_RE;  // labels and dots, 253 characters, a last label of letters
constexpr const char* LE_CRON = "/etc/cron.d/zarnstorage-certbot";
constexpr const char* ACME_WEBROOT = "/var/www/zarnstorage-acme";
constexpr int LE_INFLIGHT_MAX = 1800;
constexpr int FW_REVERT_SECS = 60;
constexpr const char* VHOST_STAMP = "zarnstorage-vhost v3";  // the site file is up to date
constexpr const char* PUBLIC_DL_CONF = "/etc/apache2/sites-enabled/zarn-public-dl.conf";
extern std::set<int> PUBLIC_DL_RESERVED;  // ports it may not use, BIND_PORT among them
constexpr const char* NET_HARDEN_SYSCTL = "/etc/sysctl.d/99-zarnstorage-hardening.conf";

// --- Updates ---

constexpr const char* UPDATE_MANIFEST_DEFAULT =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates/version.json";
// Only manifests signed with the other half of this key are believed. ZARN_UPDATE_PUBKEY of the
// build.
extern const char* const UPDATE_PUBKEY_B64;
constexpr int UPDATE_CHECK_EVERY = 86400;
constexpr int64_t UPDATE_MAX_BYTES = 419430400;
constexpr int UPDATE_FINALIZE_MAX = 1800;

// --- Password manager ---

constexpr int64_t PW_VAULT_MAX = 5242880;
constexpr int64_t PW_PUT_MAX = PW_VAULT_MAX * 2;
constexpr int64_t PW_ENROLL_MAX = 8192;
constexpr int PW_LABEL_MAX = 64;
constexpr const char* EXT_DL_BASE =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates";
constexpr const char* EXT_DL_CHROME_ZIP =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates/"
    "zarnstorage-passwords-extension.zip";
constexpr const char* EXT_DL_FIREFOX =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates/"
    "zarnstorage-passwords-signed.xpi";
constexpr const char* EXT_DL_CHROME =
    "https://extensions.zarnstorage.example/zarnstorage-passwords";

}  // namespace zarn
