// What fetch.cpp and smtp.cpp share: one libcurl transfer that gives up on a silent server and
// carries exceptions out of its callbacks.
#pragma once

#include <curl/curl.h>
#include <locale.h>

#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace zarn {

// The socket for CURLOPT_OPENSOCKETFUNCTION: libcurl's own would be inherited by every program that
// is started meanwhile.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address);

// libcurl takes the names of servers for text in the locale's character set. The program keeps the
// C locale; this thread knows UTF-8 for the length of a block.
class Utf8Names {
  public:
    Utf8Names();
    ~Utf8Names() { ::uselocale(before_); }
    Utf8Names(const Utf8Names&) = delete;

  private:
    locale_t before_;
};

class Transfer {
  public:
    // `timeout` is in seconds without any progress, from the look-up of the name to the last byte.
    explicit Transfer(double timeout);
    Transfer(const Transfer&) = delete;

    template <class Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(curl_.get(), option, value);
    }
    void set(CURLoption option, const std::string& value) { set(option, value.c_str()); }

    curl_mime* new_parts() { return curl_mime_init(curl_.get()); }  // of a message

    // Once. Throws what a callback threw, or a TimeoutError; any other failure is the caller's to
    // judge. The connection is closed when it returns, and no callback runs any more.
    CURLcode run();
    // The same in steps: goes on until `enough`, which is asked whenever something has come and
    // four times a second, and returns nothing, or to the end. Between two steps the server has to
    // wait; that time isn't held against it.
    std::optional<CURLcode> run_until(const std::function<bool()>& enough);
    // For a callback that has taken a piece: leaves the next ones at the server when that is
    // enough.
    void rest_if_enough();
    std::string reason(CURLcode code) const;
    std::string url() const;  // after redirects; for callbacks

    // Runs the C++ part of a callback. False when it returned false or threw, which has to end the
    // transfer. The time it takes isn't held against the server.
    template <class Work>
    bool guard(Work&& work) {
        bool go_on = false;
        try {
            go_on = work();
        } catch (...) {
            thrown_ = std::current_exception();
        }
        heard();
        return go_on;
    }

  private:
    void heard();
    static int watch(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent);

    const double timeout_;
    double last_heard_ = 0;
    curl_off_t moved_ = 0;
    bool timed_out_ = false;
    const std::function<bool()>* enough_ = nullptr;
    bool rests_ = false;
    std::exception_ptr thrown_;
    char error_[CURL_ERROR_SIZE] = "";
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> loop_;  // outlives the transfer in it
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl_;
};

// A list of texts in libcurl's form.
class CurlList {
  public:
    void add(const std::string& text);
    curl_slist* get() const { return items_.get(); }
    curl_slist* release() { return items_.release(); }

  private:
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> items_{nullptr,
                                                                       curl_slist_free_all};
};

}  // namespace zarn
