#include "core/constants.h"

#include <sys/stat.h>

#include <cstdlib>

#include "platform/errors.h"
#include "platform/files.h"
#include "platform/publish.h"
#include "platform/text.h"

namespace zarn {

std::string STORAGE_ROOT, DATA_DIR, UPLOAD_TMP, JOBS_TMP, BIND_HOST, BIND_SOCKET,
    UPDATE_MANIFEST_URL, INSTALL_DIR;
std::string DB_FILE, APP_LOG_DIR, APP_LOG_FILE, CONFIG_FILE, LOGIN_LOG_FILE, CAST_TOKENS_FILE;
std::string CAST_STATE_FILE, UPDATE_MARKER, NET_MARKER, LE_HOOK, LE_INFLIGHT, FW_RULES_V4,
    FW_RULES_V6;
int BIND_PORT = 8000;
const char* const APP_VERSION = ZARN_VERSION;
const char* const UPDATE_PUBKEY_B64 = ZARN_UPDATE_PUBKEY;
bool UPDATE_DISABLED = false;
std::set<int> PUBLIC_DL_RESERVED;

namespace {

std::string from_environment(const char* name, const std::string& fallback) {
    const char* value = std::getenv(name);
    return value ? value : fallback;
}

int port_from(const std::string& text) {
    const auto port = parse_int(text);
    if (!port || *port < 0 || *port > 65535)
        throw ValueError("ZARN_BIND_PORT is no port: '" + text + "'");
    return int(*port);
}

// It may be a link to a larger disk.
std::string named_storage() {
    return from_environment("ZARN_STORAGE_ROOT", "/storage");
}

}  // namespace

void read_environment() {
    INSTALL_DIR = parent_path(real_path("/proc/self/exe"));
    STORAGE_ROOT = real_path(named_storage());  // as all paths that are compared with it
    DATA_DIR = from_environment("QUENLO_DIR", "/etc/quenlo");
    DB_FILE = join_path(DATA_DIR, "app.db");
    APP_LOG_DIR = join_path(DATA_DIR, "logs");
    APP_LOG_FILE = APP_LOG_DIR + "/app.log";
    CONFIG_FILE = join_path(DATA_DIR, "config.json");
    LOGIN_LOG_FILE = join_path(DATA_DIR, "login_log.json");
    CAST_TOKENS_FILE = join_path(DATA_DIR, "cast_tokens.json");
    CAST_STATE_FILE = join_path(DATA_DIR, "cast_state.json");
    UPDATE_MARKER = join_path(DATA_DIR, "update_pending.json");
    NET_MARKER = join_path(DATA_DIR, "net-change.json");
    LE_HOOK = join_path(DATA_DIR, "le-deploy.sh");
    LE_INFLIGHT = join_path(DATA_DIR, "le-inflight");
    FW_RULES_V4 = join_path(DATA_DIR, "fw-v4.rules");
    FW_RULES_V6 = join_path(DATA_DIR, "fw-v6.rules");

    UPLOAD_TMP = from_environment("ZARN_UPLOAD_TMP", join_path(STORAGE_ROOT, UPLOAD_TMP_NAME));
    JOBS_TMP = from_environment("ZARN_JOBS_TMP", join_path(STORAGE_ROOT, JOBS_TMP_NAME));

    BIND_HOST = from_environment("ZARN_BIND_HOST", "127.0.0.1");
    BIND_PORT = port_from(from_environment("ZARN_BIND_PORT", "8000"));
    BIND_SOCKET = format("/run/zarnstorage-%d.sock", BIND_PORT);
    PUBLIC_DL_RESERVED = {21, 22, 80, 443, 990, BIND_PORT, 8080, 8443};
    UPDATE_MANIFEST_URL = from_environment("ZARN_UPDATE_URL", UPDATE_MANIFEST_DEFAULT);
    UPDATE_DISABLED = from_environment("ZARN_NO_UPDATE", "") == "1";
}

// Bodies wait on the storage volume, whose size fits them. Where that can't be written, the panel
// still starts and uses the system's temporary folder.
void make_upload_folder() {
    try {
        // A link to a disk that is away: made there, the folder would pass for the storage.
        if (lstat_of(named_storage()) && !is_folder(named_storage())) return;
        make_folders(real_path(UPLOAD_TMP));
        if (chmod(c_path(UPLOAD_TMP), 0700) != 0) throw_errno(UPLOAD_TMP);
        set_spool_folder(UPLOAD_TMP);
    } catch (const OsError&) {
    }
}

}  // namespace zarn
