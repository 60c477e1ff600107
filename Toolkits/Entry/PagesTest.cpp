// Creates a toolkit from every description in the documentation, including those nested in others.
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "Testing/Network.h"
#include "Testing/Text.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Fork/ForksForTests.h"

namespace {

using namespace NmTesting;

// Returns every "toolkit" element in the XML examples of a page, at any depth.
std::vector<std::string> FindDescriptions(const std::string& page) {
    const std::string opening = "<toolkit ", closing = "</toolkit>";
    std::vector<std::string> descriptions;
    for (const std::string& example : FindXmlExamples(page)) {
        std::vector<std::size_t> begins;
        for (std::size_t at = 0; at < example.size(); ++at) {
            if (example.compare(at, opening.size(), opening) == 0) begins.push_back(at);
            if (example.compare(at, closing.size(), closing) != 0) continue;
            const std::size_t begin = begins.at(begins.size() - 1);
            begins.pop_back();
            descriptions.push_back(example.substr(begin, at + closing.size() - begin));
        }
        EXPECT_TRUE(begins.empty()) << example;
    }
    return descriptions;
}

TEST(Pages, EveryDescriptionMakesItsToolkit) {
    const CmTemporaryFolder folder;
    // Servers get a folder and a port of their own, and clients do not leave this machine.
    const auto localize = [&](std::string description, const std::string& subfolder) {
        description = ReplaceAll(description, "/srv", folder / subfolder);
        description = ReplaceAll(description, ">15000<", ">" + std::to_string(CmListener().GetPort()) + "<");
        return ReplaceAll(description, "recorder.example.com", "127.0.0.1");
    };
    // The toolkits that the pages look up by name.
    const std::string pipe = DescribeFork("<pipe/>");
    const CmNamedFork camera("camera", pipe), recording("recording", pipe), log("log", pipe);
    const CmNamedFork database("db", localize(ReadDescriptionFromPage("storage.md"), "named"));

    int count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(FindDocumentation())) {
        if (entry.path().extension() != ".md") continue;
        for (const std::string& description : FindDescriptions(ReadText(entry.path()))) {
            NmToolkit::ImToolkit* const toolkit = CreateInstance(localize(description, "own").c_str());
            EXPECT_NE(toolkit, nullptr) << entry.path() << ":\n" << description;
            DeleteInstance(toolkit);
            ++count;
        }
    }
    EXPECT_GT(count, 0);
}

}  // namespace
