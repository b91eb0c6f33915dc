// How a file gets into the signed-in user's vault, and out of it.
#pragma once

#include <string>

#include "platform/http.h"
#include "storage/quota.h"
#include "vault/blob.h"
#include "vault/index.h"

namespace zarn::vault {

// A file on its way in. It is sealed as it arrives, and nothing of it remains unless it is stored.
// Where the quota is used up, the index is full or damaged, or the vault was locked meanwhile, a
// ValueError tells the user so.
class IncomingFile {
  public:
    IncomingFile();
    void write(std::string_view piece);
    void finish() { blob_.finish(); }
    void vault_store(const std::string& name);  // once, after finish()

  private:
    void need(uint64_t content);

    Spool spool_ = new_spool(Vault().folder);
    BlobWriter blob_{spool_.fd.get()};
    uint64_t next_check_ = 0;
    storage::Reservation room_ = storage::room_for(session().text("user"));
};

Response vault_download(const std::string& bid);  // GET /vault/dl/<bid>
Response vault_delete(const std::string& bid);    // POST /vault/delete/<bid>

}  // namespace zarn::vault
