// Helpers for the tests of the metadata search: descriptions, errors and results as strings, and the scripted engine.
#pragma once

#include <Ostrakit/Ostrakit.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Toolkits/MetadataSearch/Testing/ScriptedEngine.h"

namespace NmTesting {

using CmStrings = std::vector<std::string>;

inline constexpr char Prolog[] = "<?xml version='1.0' encoding='utf-8'?>";
inline constexpr auto NameOfRow = [](const auto& info) { return std::string(info.param.name); };

inline std::string Tag(const std::string& name, const std::string& content) {
    return '<' + name + '>' + content + "</" + name + '>';
}

// The engine "e" with these settings, for a server and for a client alike.
inline std::string Engine(const std::string& settings = "") {
    return "<search_engine id='e' plugin='scripted-engine'>" + Tag("plugin_configuration", settings) +
           "</search_engine>";
}

inline std::string Describe(const std::string& config) {
    return "<toolkit type='search'><provider>metadata</provider>" + Tag("config", config) + "</toolkit>";
}

// The kind is "index" or "search". The map has the engine's settings for each property.
inline std::string Client(const std::string& kind, const std::string& uri,
                          const std::map<std::string, std::string>& properties, bool tracked = true) {
    std::string content =
        Tag("server_uri", uri) + Tag("device_id", "d") + Tag("objects_tracked", tracked ? "true" : "false");
    for (const auto& [name, settings] : properties)
        content += Tag(kind + "_declaration", Tag("property_name", name) + Engine(settings));
    return Tag(kind, content);
}

inline std::string Assistant(const std::string& uri, const std::string& settings = "") {
    return Tag("assistant",
               Tag("server_uri", uri) + Tag("device_id", "d") + Tag("property_name", "p") + Engine(settings));
}

// Returns "none", or the kind, code and description of the error, such as "ImStreamError 0 Error reading from...".
template <class Work>
std::string ErrorOf(Work&& work) {
    try {
        work();
        return "none";
    } catch (const NmToolkit::ImToolkitError& error) {
        return error.GetTypeName().substr(std::string("NmToolkit::").size()) + ' ' +
               std::to_string(error.GetErrorCode()) + ' ' + error.GetDescription();
    } catch (const std::exception& error) {
        return std::string("other ") + error.what();
    }
}

inline auto IsError(const std::string& kindAndCode, const std::string& text = "") {
    return testing::AllOf(testing::StartsWith(kindAndCode + ' '), testing::HasSubstr(text));
}

// Returns for example "10-20 a".
inline std::string ShowResult(const NmToolkit::ImData& result) {
    return std::to_string(result.GetBeginTimeStamp()) + '-' + std::to_string(result.GetEndTimeStamp()) + ' ' +
           dynamic_cast<const NmToolkit::ImSearchData&>(result).GetText();
}

// Reads up to the end of the search.
inline CmStrings ReadResults(NmToolkit::ImSearchSourceToolkit& search) {
    CmStrings results;
    for (NmToolkit::ImData* result = nullptr; search.GetSearchResult(result, -1); delete result)
        results.push_back(ShowResult(*result));
    return results;
}

// Watches the scripted engine for the length of a test, and checks that the host kept its side of the contract.
class CmEngineWatch {
public:
    CmEngineWatch() {
        const std::lock_guard lock(journal.mutex);
        journal.isRecording = true;
        journal.calls.clear();
        journal.objects = journal.startsDuringGetData = 0;
    }
    ~CmEngineWatch() {
        AwaitObjects(0);
        const std::lock_guard lock(journal.mutex);
        EXPECT_EQ(journal.startsDuringGetData, 0);
        journal.onIndex = nullptr;
        journal.onGetData = nullptr;
    }

    CmStrings GetCalls(const std::string& prefix) {
        const std::lock_guard lock(journal.mutex);
        return Select(prefix);
    }
    CmStrings AwaitCalls(const std::string& prefix, std::size_t count = 1) {
        std::unique_lock lock(journal.mutex);
        EXPECT_TRUE(journal.changed.wait_for(lock, Patience, [&] { return Select(prefix).size() >= count; })) << prefix;
        return Select(prefix);
    }
    void AwaitObjects(int count) {
        std::unique_lock lock(journal.mutex);
        journal.changed.wait_for(lock, Patience, [&] { return journal.objects == count; });
        EXPECT_EQ(journal.objects, count);
    }
    void HoldIndex(bool hold) {
        const std::lock_guard lock(journal.mutex);
        journal.holdIndex = hold;
        journal.changed.notify_all();
    }

    SmEngineJournal& journal = Load();

private:
    static constexpr std::chrono::seconds Patience{120};

    static SmEngineJournal& Load() {
        const auto path = std::filesystem::read_symlink("/proc/self/exe").replace_filename("scripted-engine.so");
        return *reinterpret_cast<SmEngineJournal* (*)()>(dlsym(dlopen(path.c_str(), RTLD_NOW), "GetEngineJournal"))();
    }
    CmStrings Select(const std::string& prefix) const {
        CmStrings calls;
        std::copy_if(journal.calls.begin(), journal.calls.end(), std::back_inserter(calls),
                     [&](const std::string& call) { return call.starts_with(prefix); });
        return calls;
    }
};

}  // namespace NmTesting
