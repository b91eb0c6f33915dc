// Takes in uploads as the panel does and throws them away: upload_receiver PORT FOLDER
#include <cstdlib>

#include "platform/server.h"

int main(int, char** arguments) {
    using namespace zarn;
    set_spool_folder(arguments[2]);
    serve({.port = std::atoi(arguments[1]), .handle = [](Request& request) {
               uint64_t bytes = 0;
               for (const FilePart& part : request.files()) bytes += part.spool.size;
               return text_response(std::to_string(bytes), "text/plain");
           }});
}
