// FTP accounts on the host: Unix users without a shell, each at home in a folder of the storage and
// named in the FTP service's list. Every change is checked first, and taken back when it fails
// half-way.
#pragma once

#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "storage/owners.h"

namespace zarn::storage {

// Why the host didn't do it, in its own words.
struct AccountError : std::runtime_error {
    enum class At { folder, user, password, end };
    AccountError(At at, const std::string& reason) : std::runtime_error(reason), at(at) {}
    At at;
    std::string left = {};  // why the half-made account is still there; "" when it isn't
};

// While somebody holds this, no account is half made.
std::unique_lock<std::mutex> no_account_changes();

// Accounts are changed one after the other, by whoever holds one of these. Who was signed out while he
// waited for it gets no further. What was read before, such as whose account a name is, may be wrong by
// now: read it again.
class AccountChanges {
  public:
    AccountChanges();
    ~AccountChanges();

    // A home must be a real path that an account may have; it is made when it is missing. The account gets
    // it with all that lies there, or shares it with the account that has it already.
    void create(const std::string& name, const std::string& password, const std::string& home);
    // The last change: the others don't wait while all that it leaves behind gets another owner.
    void move(const FtpAccount& account, const std::string& home);
    // Ends the sessions that began with the old one. The accounts of a suspended tenant stay locked.
    void set_password(const FtpAccount& account, const std::string& password);

    // Deletes all of them, or none, and ends their sessions. Their files stay: delete them or call
    // take_from(), before the users' numbers get other owners.
    void remove(const std::vector<std::string>& names);

  private:
    // Gives the folder, with all that lies in it, to the account that lives there from now on. With millions
    // of files that takes minutes, in which others have accounts to change; this one stays as it is.
    void move_in(const std::string& home, bool shared);

    std::unique_lock<std::mutex> lock_;
};

// Notes that what a user has in a folder is getting another owner: should the power go, finish_homes() does
// the rest. Comes before the change.
class UnsettledHome {
  public:
    UnsettledHome(uid_t user, std::string home);
    ~UnsettledHome();
    UnsettledHome(const UnsettledHome&) = delete;

  private:
    const uid_t user_;
    const std::string home_;
};
// These aren't one user: all of them, since an account is moving in, and the groups of what root has there.
constexpr uid_t ALL_USERS = uid_t(-1), ROOTS_GROUPS = 0;

// Boot step. To the FTP service the host can only be read, apart from "/storage". Its unit learns here
// where else backups go: to a storage in another place, and to homes that were there before the panel.
void open_homes_to_ftp();

// Boot step. Finishes what the power has cut short or what came from another host, and gives the accounts
// what root has put into their homes.
void finish_homes();

enum class Closed {
    goes,   // it is being deleted or moved away, with all that comes there now
    stays,  // it was just moved there, or is getting another owner: people go on storing in it
};
// While one exists, no account gets its home in that folder, and no folder in it is moved or deleted.
// "folder/." closes the folder itself, but nothing that lies in it.
class ClosedFolder {
  public:
    explicit ClosedFolder(std::string path, Closed why);
    ~ClosedFolder();
    ClosedFolder(const ClosedFolder&) = delete;

  private:
    const std::string path_;
    const Closed why_;
};
bool is_going(const std::string& folder);  // one is around it, or in there
// Whether it lies in one that goes: what came there now would go, too, or be left behind.
bool is_leaving(const std::string& path);

}  // namespace zarn::storage
