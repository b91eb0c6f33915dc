// Takes in uploads as the panel does and throws them away: upload_receiver PORT FOLDER
#include <cstdlib>

#include "platform/server.h"

int main(int, char** arguments) {
    using namespace zarn;
    set_spool_folder(arguments[2]);
    serve({.port = std::atoi(arguments[1]), .handle = [](Request& request) {
               const auto part = request.file("file");
               return text_response(std::to_string(part ? part->spool.size : 0), "text/plain");
           }});
}
