// Wrappers for the indexes, queries and assistants that a search engine creates. They may outlive the engine.
//
// Threads: the wrappers take no lock around a call, so the rules in include/Ostrakit/SearchEngine.h apply to callers.
// Failures: if the plug-in returns false or throws, UpdateConfiguration throws ImInvalidArgumentError and the other
// methods throw ImStreamError. The object remains usable.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/SearchEngine.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Toolkits/MetadataSearch/Engine/MetadataSearchLibrary.h"
#include "Toolkits/MetadataSearch/Results/SearchEngineData.h"

namespace NmToolkit {

// Returns the details of the error for a plug-in function that failed.
std::string DescribePlugInFailure(const std::string& method, const std::string& table);

// Owns one plug-in object and the services that were lent to it.
template <class Table>
class CmPlugInObject {
public:
    CmPlugInObject(const Table& table, std::unique_ptr<CmMetadataSearchLibrary> library)
        : mTable(table), mLibrary(std::move(library)) {}
    virtual ~CmPlugInObject() {
        mLibrary->Call([this] {
            mTable.Destroy(&mTable);
            return true;
        });
    }

protected:
    template <class Function, class... Arguments>
    [[nodiscard]] bool Call(Function function, Arguments... arguments) {
        return mLibrary->Call([&] { return function(&mTable, arguments...); });
    }

    Table mTable;

private:
    const std::unique_ptr<CmMetadataSearchLibrary> mLibrary;
};

class CmSearchEngineIndex : public CmPlugInObject<taviIndex_t> {
public:
    using CmPlugInObject::CmPlugInObject;

    void Index(const ImData& item);
    void UpdateConfiguration(const std::string& key, const std::string& value);
};

class CmSearchEngineQuery : public CmPlugInObject<taviQuery_t> {
public:
    using CmPlugInObject::CmPlugInObject;

    void UpdateConfiguration(const std::string& key, const std::string& value);
    void Start(std::int64_t begin, std::int64_t end);
    void Stop();
    // Waits for the next hit. Returns null at the end of the search.
    std::unique_ptr<CmSearchEngineData> GetData();
};

class CmSearchEngineAssistant : public CmPlugInObject<taviAssistant_t> {
public:
    using CmPlugInObject::CmPlugInObject;

    // Leaves the response unchanged if the plug-in writes none.
    void ProcessRequest(const std::string& request, std::string& response);
    void Erase(std::int64_t from, std::int64_t to);
};

}  // namespace NmToolkit
