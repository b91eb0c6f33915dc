#include "platform/curl.h"

#include <sys/socket.h>

#include <new>
#include <utility>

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

Transfer::Transfer(double timeout)
    : timeout_(timeout),
      loop_(nullptr, curl_multi_cleanup),
      curl_(new_handle(), curl_easy_cleanup) {
    loop_.reset(curl_multi_init());
    if (!loop_ || curl_multi_add_handle(loop_.get(), curl_.get()) != CURLM_OK)
        throw std::runtime_error("libcurl can't start");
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

// libcurl calls this in every round of run_until(), whatever it is waiting for.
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
    return *run_until([] { return false; });
}

std::optional<CURLcode> Transfer::run_until(const std::function<bool()>& enough) {
    heard();
    const Utf8Names names;
    enough_ = &enough;
    if (std::exchange(rests_, false)) curl_easy_pause(curl_.get(), CURLPAUSE_CONT);
    for (int running = 1;; curl_multi_poll(loop_.get(), nullptr, 0, 250, nullptr)) {
        if (curl_multi_perform(loop_.get(), &running) != CURLM_OK)
            throw std::runtime_error("libcurl has failed");
        if (!running) break;
        if (enough()) return {};
    }
    int left = 0;
    const CURLMsg* message = curl_multi_info_read(loop_.get(), &left);
    const CURLcode code = message ? message->data.result : CURLE_FAILED_INIT;
    curl_.reset();
    if (thrown_) std::rethrow_exception(thrown_);
    if ((code == CURLE_ABORTED_BY_CALLBACK && timed_out_) || code == CURLE_OPERATION_TIMEDOUT)
        throw TimeoutError("timed out");
    return code;
}

void Transfer::rest_if_enough() {
    if (!(*enough_)()) return;
    rests_ = true;
    curl_easy_pause(curl_.get(), CURLPAUSE_RECV);
}

std::string Transfer::reason(CURLcode code) const {
    return *error_ ? error_ : curl_easy_strerror(code);
}

std::string Transfer::url() const {
    const char* url = "";
    curl_easy_getinfo(curl_.get(), CURLINFO_EFFECTIVE_URL, &url);
    return url;
}

void CurlList::add(const std::string& text) {
    curl_slist* longer = curl_slist_append(items_.get(), text.c_str());
    if (!longer) throw std::bad_alloc();
    items_.release();
    items_.reset(longer);
}

}  // namespace zarn
