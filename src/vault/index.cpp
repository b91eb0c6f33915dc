#include "vault/index.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <map>

#include "platform/http.h"
#include "platform/text.h"
#include "storage/vault_names.h"
#include "vault/keys.h"

namespace zarn::vault {

namespace {

std::unique_lock<std::mutex> lock_of(const std::string& user) {
    static std::mutex table_lock;
    static auto& locks = *new std::map<std::string, std::mutex>;
    std::unique_lock table(table_lock);
    std::mutex& own = locks[user];
    table.unlock();
    return std::unique_lock(own);
}

}  // namespace

Vault::Vault() : user(session().text("user")), folder(storage::vault_dir_for(user)) {}

std::string Vault::blob(const std::string& id) const {
    return join_path(folder, id + ".tv");
}
std::string Vault::index() const {
    return join_path(folder, ".zarnvault.idx");
}

bool Vault::has_index() const {
    return stat_of(index()).has_value();
}

std::string Vault::readable(const std::string& path, const Key& key) const {
    const std::string copy = storage::copy_of(path);
    return is_file(copy) && !opens_with(path, key) && opens_with(copy, key) ? copy : path;
}

json_object read_index(const std::string& path, const Key& key) {
    const json index = parse_json(vault_decrypt(key, open_file(path, O_RDONLY)));
    if (!index.is_object()) throw ValueError("the index is no object");
    return index.get_object();
}

json_object vault_read_index(const Vault& vault, const Key& key) {
    try {
        return read_index(vault.readable(vault.index(), key), key);
    } catch (const ValueError&) {
        return {};
    } catch (const OsError&) {
        return {};
    }
}

HeldVault::HeldVault() : lock_(lock_of(user)) {}

std::optional<OpenVault> OpenVault::unlocked() {
    HeldVault held;
    const auto key = vault_get_key();
    if (!key) return {};
    return OpenVault(std::move(held), *key);
}

void OpenVault::write_index(const json_object& index) const {
    ::chmod(c_path(folder), 0700);  // for nobody else to enter
    const std::string text = dump_json(index);
    std::string_view left = text;
    const auto next = [&] { return std::exchange(left, {}); };
    replace_file(
        this->index(), [&](int file) { vault_encrypt(key, next, file); }, 0600);
}

void OpenVault::update_index(const std::function<void(json_object&)>& mutate) const {
    json_object index;
    if (has_index()) {
        try {
            index = read_index(this->index(), key);
        } catch (const ValueError& error) {
            throw std::runtime_error(format("the index of %s can't be read: %s", folder, error));
        }
    }
    mutate(index);
    write_index(index);
}

}  // namespace zarn::vault
