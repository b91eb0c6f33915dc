#include "core/db.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/mman.h>

#include <cmath>
#include <utility>

#include "platform/errors.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

// What is wrong with the file itself names it: somebody has to find and mend it.
[[noreturn]] void fail_db(sqlite3* handle) {
    const int code = sqlite3_extended_errcode(handle);
    std::string text = sqlite3_errmsg(handle);
    for (const int fault : {SQLITE_CORRUPT, SQLITE_NOTADB, SQLITE_IOERR, SQLITE_CANTOPEN,
                            SQLITE_READONLY, SQLITE_FULL})
        if ((code & 0xFF) == fault)
            if (const char* file = sqlite3_db_filename(handle, "main"))
                text += std::string(": ") + file;
    throw DbError(code, text);
}

// A statement at rest holds no lock and no value.
struct Rest {
    sqlite3_stmt* statement;
    ~Rest() {
        sqlite3_reset(statement);
        sqlite3_clear_bindings(statement);
    }
};

void bind(sqlite3_stmt* statement, int position, const SqlValue& value) {
    int result = std::visit(
        [&](const auto& v) {
            using T = std::decay_t<decltype(v)>;
            if constexpr (std::is_same_v<T, int64_t>)
                return sqlite3_bind_int64(statement, position, v);
            else if constexpr (std::is_same_v<T, double>)
                return sqlite3_bind_double(statement, position, v);
            else if constexpr (std::is_same_v<T, std::string>)
                return sqlite3_bind_text64(statement, position, v.data(), v.size(), SQLITE_STATIC,
                                           SQLITE_UTF8);
            else if constexpr (std::is_same_v<T, Blob>)
                return sqlite3_bind_blob64(statement, position, v.bytes.data(), v.bytes.size(),
                                           SQLITE_STATIC);
            else
                return sqlite3_bind_null(statement, position);
        },
        value.value());
    if (result != SQLITE_OK) fail_db(sqlite3_db_handle(statement));
}

SqlValue column(sqlite3_stmt* statement, int i) {
    auto bytes = [&](const void* data) {
        return std::string(static_cast<const char*>(data ? data : ""),
                           size_t(sqlite3_column_bytes(statement, i)));
    };
    switch (sqlite3_column_type(statement, i)) {
        case SQLITE_INTEGER:
            return sqlite3_column_int64(statement, i);
        case SQLITE_FLOAT:
            return sqlite3_column_double(statement, i);
        case SQLITE_TEXT:
            return bytes(sqlite3_column_text(statement, i));
        case SQLITE_BLOB:
            return Blob{bytes(sqlite3_column_blob(statement, i))};
        default:
            return nullptr;
    }
}

bool changes_rows(sqlite3_stmt* statement, std::string_view sql) {
    if (sqlite3_stmt_readonly(statement)) return false;
    std::string word = lower(trim(sql)).substr(0, 7);
    for (auto verb : {"insert", "update", "delete", "replace", "with"})
        if (word.starts_with(verb)) return true;
    return false;
}

// Connections meet in a file that each has in its memory. Where a disk's blocks are smaller than a page,
// SQLite makes it with holes, and who writes into one on a full disk is killed. So this fills them.
void* map_without_holes(void* at, size_t size, int protection, int flags, int file, off_t offset) {
    if (protection & PROT_WRITE && ::fallocate(file, 0, offset, off_t(size)) != 0 &&
        errno == ENOSPC)
        return MAP_FAILED;
    return ::mmap(at, size, protection, flags, file, offset);
}

bool has_no_room_to_meet(int code) {
    return code == SQLITE_IOERR_SHMSIZE || code == SQLITE_IOERR_SHMMAP;
}

}  // namespace

bool DbError::is_full_disk() const {
    return (code & 0xFF) == SQLITE_FULL || has_no_room_to_meet(code);
}

SqlValue::SqlValue(const json& value) {
    if (value.is_string())
        value_ = text_of(value);
    else if (value.is_bool())
        value_ = int64_t(value.get_bool());
    else if (value.is_int64())
        value_ = value.get_int64();
    else if (value.is_number())
        value_ = real_of(value);
    else if (!value.is_null())
        throw ValueError("a list or object is no value for a column");
}

std::string SqlValue::text(std::string_view fallback) const {
    if (auto text = std::get_if<std::string>(&value_)) return *text;
    if (auto blob = std::get_if<Blob>(&value_)) return blob->bytes;
    return is_null() ? std::string(fallback) : dump_json(as_json());
}

int64_t SqlValue::integer(int64_t fallback) const {
    if (auto number = std::get_if<int64_t>(&value_)) return *number;
    if (auto real = std::get_if<double>(&value_)) return int_of(std::trunc(*real), fallback);
    auto text = std::get_if<std::string>(&value_);
    return text ? parse_int(*text).value_or(fallback) : fallback;
}

double SqlValue::real(double fallback) const {
    if (auto number = std::get_if<int64_t>(&value_)) return double(*number);
    if (auto real = std::get_if<double>(&value_)) return *real;
    auto text = std::get_if<std::string>(&value_);
    return text ? parse_real(*text).value_or(fallback) : fallback;
}

json SqlValue::as_json() const {
    if (auto number = std::get_if<int64_t>(&value_)) return *number;
    if (auto real = std::get_if<double>(&value_)) return *real;
    return is_null() ? json() : json(text());
}

const SqlValue& Row::operator[](std::string_view column) const {
    for (size_t i = 0; i < columns->size(); i++)
        if ((*columns)[i] == column) return values[i];
    throw ValueError("no such column: " + std::string(column));
}

const SqlValue& Row::operator[](size_t position) const {
    return values.at(position);
}

json_object Row::as_object() const {
    json_object object;
    for (size_t i = 0; i < values.size(); i++) object[(*columns)[i]] = values[i].as_json();
    return object;
}

Db::Db(const std::string& file) {
    open(file);
    int result = sqlite3_exec(handle_, "SELECT 1 FROM sqlite_master", nullptr, nullptr, nullptr);
    // On a disk that can only be read, as a failing one often ends, connections can't meet at all.
    // This says that nobody writes. It comes to that only where nothing waits in the write-ahead
    // log: the file is complete.
    if (result == SQLITE_CANTOPEN && is_on_read_only_disk(real_path(parent_path(file)))) {
        sqlite3_close(std::exchange(handle_, nullptr));
        open("file:" + percent_encode(file) + "?immutable=1");
        return;
    }
    if (result == SQLITE_OK || !has_no_room_to_meet(sqlite3_extended_errcode(handle_))) return;

    // So that people can still get in and make some room, each has the database to itself, one after
    // the other.
    static std::recursive_mutex turns;
    sqlite3_close(std::exchange(handle_, nullptr));
    turn_ = std::unique_lock(turns);
    open(file);
    execute_script("PRAGMA locking_mode=EXCLUSIVE");
}

void Db::open(const std::string& file) {
    [[maybe_unused]] static const int once = [] {
        sqlite3_vfs* system = sqlite3_vfs_find(nullptr);
        return system->xSetSystemCall(system, "mmap",
                                      reinterpret_cast<sqlite3_syscall_ptr>(map_without_holes));
    }();
    int result = sqlite3_open_v2(
        c_path(file), &handle_,
        SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI,
        nullptr);
    if (result != SQLITE_OK) {
        DbError error(result, std::string(sqlite3_errstr(result)) + ": " + file);
        sqlite3_close(handle_);
        throw error;
    }
    sqlite3_busy_timeout(handle_, 30000);
}

Db::~Db() {
    sqlite3_finalize(statement_);
    sqlite3_close(handle_);
}

sqlite3_stmt* Db::prepare(std::string_view sql) {
    if (statement_ && sql == statement_sql_) return statement_;
    sqlite3_finalize(std::exchange(statement_, nullptr));
    const char* rest = nullptr;
    if (sqlite3_prepare_v2(handle_, sql.data(), int(sql.size()), &statement_, &rest) != SQLITE_OK)
        fail_db(handle_);
    statement_sql_ = sql;
    if (!statement_ || !trim(sql.substr(size_t(rest - sql.data()))).empty()) {
        sqlite3_finalize(std::exchange(statement_, nullptr));
        throw ValueError("not one SQL statement: " + std::string(sql));
    }
    return statement_;
}

int64_t Db::execute(std::string_view sql, const std::vector<SqlValue>& values,
                    const std::function<bool(Row)>& on_row) {
    sqlite3_stmt* statement = prepare(sql);
    Rest at_the_end{statement};
    if (size_t(sqlite3_bind_parameter_count(statement)) != values.size())
        throw ValueError("wrong number of values for: " + std::string(sql));
    for (size_t i = 0; i < values.size(); i++) bind(statement, int(i) + 1, values[i]);
    if (changes_rows(statement, sql) && sqlite3_get_autocommit(handle_)) execute_script("BEGIN");

    auto names = std::make_shared<std::vector<std::string>>();
    int width = sqlite3_column_count(statement);
    for (int i = 0; i < width; i++) names->emplace_back(sqlite3_column_name(statement, i));

    int64_t before = sqlite3_total_changes64(handle_);
    int result;
    while ((result = sqlite3_step(statement)) == SQLITE_ROW) {
        if (!on_row) continue;
        Row row{names, {}};
        for (int i = 0; i < width; i++) row.values.push_back(column(statement, i));
        if (!on_row(std::move(row))) break;
    }
    if (result != SQLITE_ROW && result != SQLITE_DONE) fail_db(handle_);
    return sqlite3_total_changes64(handle_) - before;
}

int64_t Db::run_named(std::string_view sql, const json_object& values) {
    sqlite3_stmt* statement = prepare(sql);
    std::vector<SqlValue> ordered;
    for (int i = 1; i <= sqlite3_bind_parameter_count(statement); i++) {
        const char* name = sqlite3_bind_parameter_name(statement, i);
        auto value = name ? values.if_contains(name + 1) : nullptr;
        if (!value) throw ValueError("no value for " + std::string(name ? name : "?"));
        ordered.emplace_back(*value);
    }
    return execute(sql, ordered, {});
}

void Db::execute_script(const char* sql) {
    if (sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr) != SQLITE_OK) fail_db(handle_);
}

void Db::script(const std::string& sql) {
    commit();
    execute_script(sql.c_str());
}

void Db::commit() {
    if (!sqlite3_get_autocommit(handle_)) execute_script("COMMIT");
}

void Db::rollback() {
    if (!sqlite3_get_autocommit(handle_)) execute_script("ROLLBACK");
}

}  // namespace zarn
