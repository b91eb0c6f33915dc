#include "web/answers.h"

#include <future>
#include <memory>

#include "platform/threads.h"
#include "web/guards.h"

namespace zarn::web {

Response told(bool ok, const std::string& msg, int status, const json_object& more) {
    json_object answer = {{"ok", ok}, {"msg", msg}};
    for (const auto& item : more) answer.insert(item);
    return json_response(answer, status ? status : ok ? 200 : 400);
}

Response refused(const std::string& error, int status) {
    return json_response({{"ok", false}, {"error", error}}, status);
}

Response in_time(Response (*handler)(), std::chrono::seconds patience) {
    const auto own = std::make_shared<Request>(request().detached());
    std::packaged_task<Response()> work([own, handler] {
        const RequestScope scope(*own);
        return handler();
    });
    std::future<Response> answer = work.get_future();
    start_thread("long-work",
                 [work = std::make_shared<decltype(work)>(std::move(work))] { (*work)(); });
    if (answer.wait_for(patience) == std::future_status::timeout) {
        // What breaks it off later reaches the log as what escapes a thread.
        start_thread(
            "long-work-end",
            [left = std::make_shared<decltype(answer)>(std::move(answer))] { left->get(); });
        flash("That takes a while, and goes on without you. Look here again later.");
        return redirect(page_before());
    }
    session() = own->session;
    return answer.get();
}

}  // namespace zarn::web
