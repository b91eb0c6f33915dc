// Runs the programs beside the panel. All that they find on PATH are stand-ins, which write down
// how they are called: no clock is set and no service restarted, wherever these tests run.
#pragma once

#include <filesystem>
#include <map>

#include "platform/files.h"
#include "platform/process.h"
#include "support/panel.h"

namespace zarn::testing {

class Companion {
  public:
    explicit Companion(const std::string& path)  // below the folder of the panel
        : program(std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() /
                  path) {}

    const std::string program;

    // What a tool does from now on, in shell.
    void tool(const std::string& name, const std::string& script = "") const {
        const std::string start = "#!/bin/sh\necho \"" + name + " $*\" >>" + folder_ / "calls";
        std::filesystem::create_directory(folder_ / "bin");
        replace_file(folder_ / ("bin/" + name), start + "\n" + script + "\n", 0755);
    }
    void no_tool(const std::string& name) const { remove_file(folder_ / ("bin/" + name)); }

    RunResult run(std::vector<std::string> arguments = {},
                  std::map<std::string, std::string> env = {}) const {
        env.insert({{"PATH", folder_ / "bin"}, {"LC_ALL", "C"}});
        arguments.insert(arguments.begin(), program);
        return zarn::run(arguments, {.timeout = std::chrono::seconds(60), .env = env});
    }

    // The tools' calls since the last time that somebody asked, one a line.
    std::string calls() const {
        const std::string file = folder_ / "calls", text = exists(file) ? read_file(file) : "";
        remove_file(file);
        return text;
    }

  private:
    TempFolder folder_;
};

}  // namespace zarn::testing
