#include "platform/curl.h"

#include <sys/socket.h>

#include <new>

#include "platform/clock.h"
#include "platform/errors.h"

namespace zarn {
namespace {

CURL* new_handle() {
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    CURL* handle = ready == CURLE_OK ? curl_easy_init() : nullptr;
    if (!handle) throw std::runtime_error("libcurl can't start");
    return handle;
}

}  // namespace

curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
    return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

Utf8Names::Utf8Names() {
    static const locale_t utf8 = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    before_ = ::uselocale(utf8);  // without that locale nothing changes
}

Transfer::Transfer(double timeout) : timeout_(timeout), curl_(new_handle(), curl_easy_cleanup) {
    set(CURLOPT_ERRORBUFFER, error_);
    set(CURLOPT_NOSIGNAL, 1L);      // threads; leaves it to the program to ignore SIGPIPE
    set(CURLOPT_FORBID_REUSE, 1L);  // the goodbye to the server is under the time-out too
    set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, &Transfer::watch);
    set(CURLOPT_XFERINFODATA, this);
}

void Transfer::heard() {
    last_heard_ = steady_now();
}

// libcurl calls this at least once a second, whatever it is waiting for.
int Transfer::watch(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    auto& transfer = *static_cast<Transfer*>(self);
    if (received + sent != transfer.moved_) {
        transfer.moved_ = received + sent;
        transfer.heard();
    }
    transfer.timed_out_ = steady_now() - transfer.last_heard_ >= transfer.timeout_;
    return transfer.timed_out_;
}

CURLcode Transfer::run() {
    heard();
    const Utf8Names names;
    CURLcode code = curl_easy_perform(curl_.get());
    curl_.reset();
    if (thrown_) std::rethrow_exception(thrown_);
    if ((code == CURLE_ABORTED_BY_CALLBACK && timed_out_) || code == CURLE_OPERATION_TIMEDOUT)
        throw TimeoutError("timed out");
    return code;
}

std::string Transfer::reason(CURLcode code) const {
    return *error_ ? error_ : curl_easy_strerror(code);
}

curl_slist* CurlList::grown(curl_slist* list, const std::string& text) {
    curl_slist* longer = curl_slist_append(list, text.c_str());
    if (!longer) {
        curl_slist_free_all(list);
        throw std::bad_alloc();
    }
    return longer;
}

}  // namespace zarn
