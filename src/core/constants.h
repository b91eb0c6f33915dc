// Every fixed value of the product, by the area that uses it. What the environment decides is read
// once by read_environment(), first thing in main, and never changes afterwards.
#pragma once

#include <string>

namespace zarn {

// --- The environment ---
extern std::string STORAGE_ROOT;  // ZARN_STORAGE_ROOT: tenant homes and FTP folders
extern std::string DATA_DIR;      // QUENLO_DIR: the database, the log and a few state files
extern std::string UPLOAD_TMP;    // ZARN_UPLOAD_TMP: files on their way in
extern std::string JOBS_TMP;      // ZARN_JOBS_TMP: work folders of running jobs
extern std::string BIND_HOST;     // ZARN_BIND_HOST
extern int BIND_PORT;             // ZARN_BIND_PORT
extern std::string UPDATE_MANIFEST_URL;  // ZARN_UPDATE_URL
extern bool UPDATE_DISABLED;             // ZARN_NO_UPDATE=1
extern std::string DB_FILE;       // DATA_DIR/app.db
extern std::string INSTALL_DIR;   // the folder of the program, with `static` and `deploy` in it

void read_environment();  // ValueError for a port that is no number

constexpr const char* APP_VERSION = "2.55";

}  // namespace zarn
