// The database file, its schema, and the one way to use it: a unit of work.
//
//     auto names = db([&](Db& d) {
//         d.run("DELETE FROM jobs WHERE owner = ?", user);
//         return d.all("SELECT name FROM jobs ORDER BY name");
//     });
//
// Every unit has a connection of its own. A transaction begins before its first change, commits
// when the block returns and rolls back when it throws. A block that must not be overtaken between
// reading and writing starts with d.run("BEGIN IMMEDIATE").
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "core/constants.h"
#include "platform/json.h"

struct sqlite3;
struct sqlite3_stmt;

namespace zarn {

struct Blob {
    std::string bytes;
};

class SqlValue {
  public:
    SqlValue() = default;
    SqlValue(std::nullptr_t) {}
    SqlValue(const char* text) : value_(std::string(text)) {}
    SqlValue(std::string text) : value_(std::move(text)) {}
    SqlValue(std::string_view text) : value_(std::string(text)) {}
    SqlValue(const boost::json::string& text) : value_(std::string(std::string_view(text))) {}
    SqlValue(Blob blob) : value_(std::move(blob)) {}
    SqlValue(double number) : value_(number) {}
    template <class T>
    requires std::is_integral_v<T> SqlValue(T number) : value_(int64_t(number)) {}
    template <class T>
    SqlValue(const std::optional<T>& value) {
        if (value) *this = SqlValue(*value);
    }
    SqlValue(const json& value);  // null, booleans as 0 and 1, numbers, text; else a ValueError

    bool is_null() const { return value_.index() == 0; }
    std::string text(std::string_view fallback = "") const;  // numbers as text too; blobs as bytes
    int64_t integer(int64_t fallback = 0) const;
    double real(double fallback = 0) const;
    json as_json() const;
    const auto& value() const { return value_; }

  private:
    std::variant<std::monostate, int64_t, double, std::string, Blob> value_;
};

class Row {
  public:
    const SqlValue& operator[](std::string_view column) const;  // ValueError for an unknown name
    const SqlValue& operator[](size_t position) const;
    json_object as_object() const;  // column name to value, in order

    std::shared_ptr<const std::vector<std::string>> columns;
    std::vector<SqlValue> values;
};

struct DbError : std::runtime_error {
    DbError(int code, const std::string& text) : std::runtime_error(text), code(code) {}
    int code;  // SQLite's extended result code
    bool is_full_disk() const;
};

class Db {
  public:
    explicit Db(const std::string& file);
    ~Db();
    Db(const Db&) = delete;

    // Runs one statement and returns how many rows it changed.
    template <class... Values>
    int64_t run(std::string_view sql, Values&&... values) {
        return execute(sql, list(std::forward<Values>(values)...), {});
    }
    template <class... Values>
    std::vector<Row> all(std::string_view sql, Values&&... values) {
        std::vector<Row> rows;
        execute(sql, list(std::forward<Values>(values)...),
                [&](Row row) { return rows.push_back(std::move(row)), true; });
        return rows;
    }
    template <class... Values>
    std::optional<Row> one(std::string_view sql, Values&&... values) {
        std::optional<Row> first;
        execute(sql, list(std::forward<Values>(values)...),
                [&](Row row) { return first = std::move(row), false; });
        return first;
    }
    // The same with ":name" parameters, each taking the member of that name.
    int64_t run_named(std::string_view sql, const json_object& values);
    void script(const std::string& sql);  // many statements, each taking effect on its own
    void commit();
    void rollback();

  private:
    template <class... Values>
    static std::vector<SqlValue> list(Values&&... values) {
        std::vector<SqlValue> all;  // a large value that is given away isn't copied
        all.reserve(sizeof...(values));
        (all.emplace_back(std::forward<Values>(values)), ...);
        return all;
    }
    void open(const std::string& file);
    int64_t execute(std::string_view sql, const std::vector<SqlValue>& values,
                    const std::function<bool(Row)>& on_row);
    sqlite3_stmt* prepare(std::string_view sql);
    void execute_script(const char* sql);

    std::unique_lock<std::recursive_mutex> turn_;  // held only on a full disk
    sqlite3* handle_ = nullptr;
    sqlite3_stmt* statement_ = nullptr;  // the last one: loops repeat it
    std::string statement_sql_;
};

template <class Work>
auto db(Work&& work) {
    Db unit(DB_FILE);
    try {
        if constexpr (std::is_void_v<decltype(work(unit))>) {
            work(unit);
            unit.commit();
        } else {
            auto result = work(unit);
            unit.commit();
            return result;
        }
    } catch (...) {
        unit.rollback();
        throw;
    }
}

void init_db();          // creates the data directory and brings the schema up to date
void harden_db_perms();  // root's alone, 0700 and 0600, whatever the umask was

// Old sign-ins and expired cast tokens go, the write-ahead log is folded back; `vacuum` also
// rewrites the file without its free pages.
void prune_login_log();
void db_maintenance(bool vacuum = false);
void start_db_maintenance();  // at once, then every hour; rewritten once a day

}  // namespace zarn
