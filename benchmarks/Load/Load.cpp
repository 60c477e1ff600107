// The command line of the load program. README.md describes the trials.
#include <Ostrakit/Ostrakit.h>
#include <sys/resource.h>

#include <cstdio>
#include <iostream>
#include <map>
#include <span>
#include <stdexcept>

#include "Attackers.h"
#include "Cameras.h"
#include "Hostile.h"
#include "Testing/TemporaryFolder.h"
#include "Trials.h"

namespace {

using namespace NmLoad;

constexpr char Usage[] =
    "Usage: load run|kill|scale|hostile [--cameras N] [--seconds N] [--kilobits N] [--kills N] [--untimed] "
    "[--folder NEW]";

struct SmCommand {
    std::string name;
    SmSetup setup;
    int kills = 10;
    SmTiming timing = SmTiming::Judged;
};

// The name sets the defaults first, and the options then overwrite them: `scale --cameras 8` means
// 8 cameras for 60 seconds. An unknown name passes here and is rejected in RunTrial.
SmCommand Parse(std::span<char*> arguments) {
    if (arguments.empty()) throw std::invalid_argument(Usage);
    SmCommand command{.name = arguments.front(), .setup = {}};
    SmSetup& setup = command.setup;
    if (command.name == "scale") {
        setup.cameras = 256;
        setup.seconds = 60;
    }
    if (command.name == "kill") setup.cameras = 8;
    if (command.name == "hostile") {
        setup.cameras = 10;
        setup.seconds = 60;
    }
    // The pointers lead into `command`, so the loop below stores each number directly in its
    // field.
    const std::map<std::string, int*> numbers = {{"--cameras", &setup.cameras},
                                                 {"--seconds", &setup.seconds},
                                                 {"--kilobits", &setup.kilobits},
                                                 {"--kills", &command.kills},
                                                 {"--port", &setup.cameraPort}};
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string option = arguments[i];
        const bool hasValue = i + 1 < arguments.size();
        // An unknown option, one without its value, and a number that is zero or negative all end
        // in the usage error. So does text without leading digits, for which atoi returns 0.
        if (option == "--untimed")
            command.timing = SmTiming::Ignored;
        else if (option == "--folder" && hasValue)
            setup.folder = std::filesystem::absolute(arguments[++i]);
        else if (numbers.contains(option) && hasValue && std::atoi(arguments[i + 1]) > 0)
            *numbers.at(option) = std::atoi(arguments[++i]);
        else
            throw std::invalid_argument(Usage);
    }
    return command;
}

// A camera takes some twenty descriptors, and the usual soft limit is 1024.
void AllowAllDescriptors() {
    rlimit limit{};
    NmTesting::Checked(getrlimit(RLIMIT_NOFILE, &limit));
    // A process may raise its soft limit up to the hard one without privileges.
    limit.rlim_cur = limit.rlim_max;
    NmTesting::Checked(setrlimit(RLIMIT_NOFILE, &limit));
}

bool RunTrial(SmCommand command) {
    // Declared outside the branch so that it lasts until the trial has returned.
    std::optional<NmTesting::CmTemporaryFolder> temporary;
    // Takes a temporary folder if none was given. Otherwise create_directories must really create
    // one: it returns false for a folder that exists, so a trial does not mix with older
    // recordings.
    if (command.setup.folder.empty())
        command.setup.folder = temporary.emplace().GetPath();
    else if (!create_directories(command.setup.folder))
        throw std::invalid_argument("The folder must not exist yet");

    if (command.name == "run") return RunEverything(command.setup, command.timing);
    if (command.name == "scale") return RunScaling(command.setup);
    if (command.name == "hostile") return RunBesideAttackers(command.setup, command.timing);
    if (command.name != "kill") throw std::invalid_argument(Usage);
    // This trial reports failure only by an exception, so returning from it means success.
    RunKills(command.setup, command.kills);
    return true;
}

}  // namespace

int main(int argc, char** argv) try {
    // Line buffering lets each finished line through even if the output goes to a pipe or a file,
    // where full buffering is usual.
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
    // Comes before the command is parsed, so the child processes, which also enter here, raise
    // their limit too.
    AllowAllDescriptors();
    const SmCommand command = Parse({argv + 1, argv + argc});
    // The first three are the child processes of the trials.
    if (command.name == "serve")
        ServeCameras(command.setup);
    else if (command.name == "attack")
        ServeAttackers(command.setup);
    else if (command.name == "record")
        RecordUntilKilled(command.setup);
    else if (!RunTrial(command))
        return 1;
    return 0;
} catch (const NmToolkit::ImToolkitError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
