// A host for the metadata search. Each argument is a file with a toolkit's description.
//
//     search-folder SERVER.xml INDEX.xml SEARCH.xml FRAMES   indexes that many frames, searches and prints the results
//     search-folder SERVER.xml                               only serves, until its standard input ends
#include <Ostrakit/Ostrakit.h>

#include <cstdint>
#include <exception>
#include <fstream>
#include <iostream>
#include <iterator>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string>

using namespace NmToolkit;

namespace {

constexpr std::int64_t Timeout = 5000;

template <class Interface>
std::shared_ptr<Interface> Create(const std::string& path) {
    std::ifstream file(path);
    const std::string description(std::istreambuf_iterator<char>(file), {});
    const auto toolkit = std::dynamic_pointer_cast<Interface>(
        std::shared_ptr<ImToolkit>(CreateInstance(description.c_str()), DeleteInstance));
    if (!toolkit) throw std::runtime_error(path + " does not describe the right kind of toolkit");
    return toolkit;
}

// Reading the live stream is all it takes to index it. Returns the time of the first frame.
std::int64_t Index(ImLiveSourceToolkit& source, int frames) {
    source.ConnectSimple(Timeout);
    source.StartLiveStream({});
    std::int64_t first = 0;
    for (int i = 0; i < frames; ++i) {
        ImData* received = nullptr;
        if (source.GetLiveData(received, Timeout) != StatusSuccess) throw std::runtime_error("no frame");
        const std::unique_ptr<ImData> frame(received);
        if (i == 0) first = frame->GetBeginTimeStamp();
    }
    source.Disconnect();
    return first;
}

void Search(ImSearchSourceToolkit& search, std::int64_t from) {
    search.ConnectSimple(Timeout);
    search.StartSearch(from, std::numeric_limits<std::int64_t>::max(), /*maximum=*/100);
    for (ImData* received = nullptr; search.GetSearchResult(received, /*timeout=*/-1);) {
        const std::unique_ptr<ImData> result(received);
        std::cout << "object " << dynamic_cast<const ImSearchData&>(*result).GetText() << " from "
                  << result->GetBeginTimeStamp() - from << " ms to " << result->GetEndTimeStamp() - from << " ms\n";
    }
}

}  // namespace

int main(int argumentCount, char** arguments) {
    if (argumentCount != 2 && argumentCount != 5) {
        std::cerr << "search-folder SERVER.xml [INDEX.xml SEARCH.xml FRAMES]\n";
        return 1;
    }
    try {
        const auto server = Create<ImServiceToolkit>(arguments[1]);
        std::string response;
        server->ProcessRequest("<start_server/>", response);
        if (argumentCount == 2) {
            std::cout << "serving" << std::endl;
            std::cin.ignore(std::numeric_limits<std::streamsize>::max());
        } else {
            const std::int64_t first = Index(*Create<ImLiveSourceToolkit>(arguments[2]), std::stoi(arguments[4]));
            Search(*Create<ImSearchSourceToolkit>(arguments[3]), first);
        }
        server->ProcessRequest("<stop_server/>", response);
    } catch (const ImToolkitError& error) {
        std::cerr << error.GetDescription() << '\n';
        return 1;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
