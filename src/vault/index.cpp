#include "vault/index.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <map>

#include "platform/http.h"
#include "platform/text.h"
#include "storage/vault_names.h"

namespace zarn::vault {

std::string vault_dir() {
    return storage::vault_dir_for(session().text("user"));
}

std::string blob_path(const std::string& id) {
    return join_path(vault_dir(), id + ".tv");
}
std::string index_path() {
    return join_path(vault_dir(), ".zarnvault.idx");
}

bool has_index() {
    return stat_of(index_path()).has_value();
}

std::unique_lock<std::mutex> lock_vault() {
    static std::mutex table_lock;
    static auto& locks = *new std::map<std::string, std::mutex>;
    std::unique_lock table(table_lock);
    std::mutex& own = locks[session().text("user")];
    table.unlock();
    return std::unique_lock(own);
}

json_object read_index(const std::string& path, const Key& key) {
    const json index = parse_json(vault_decrypt(key, open_file(path, O_RDONLY)));
    if (!index.is_object()) throw ValueError("the index is no object");
    return index.get_object();
}

json_object vault_read_index(const Key& key) {
    try {
        return read_index(index_path(), key);
    } catch (const ValueError&) {
        return {};
    } catch (const OsError&) {
        return {};
    }
}

void vault_write_index(const Key& key, const json_object& index) {
    ::chmod(c_path(vault_dir()), 0700);  // for nobody else to enter
    const std::string text = dump_json(index);
    std::string_view left = text;
    const auto next = [&] { return std::exchange(left, {}); };
    replace_file(
        index_path(), [&](int file) { vault_encrypt(key, next, file); }, 0600);
}

void vault_update_index(const Key& key, const std::function<void(json_object&)>& mutate) {
    json_object index;
    if (has_index()) {
        try {
            index = read_index(index_path(), key);
        } catch (const ValueError& error) {
            throw std::runtime_error(
                format("the index of %s can't be read: %s", vault_dir(), error));
        }
    }
    mutate(index);
    vault_write_index(key, index);
}

}  // namespace zarn::vault
