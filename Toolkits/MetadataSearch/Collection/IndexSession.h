// The indexes of one client. Configuration updates travel among the items, so that each applies from its place on.
//
// Not thread-safe. Failures: those of the collection and of the indexes.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>
#include <string>
#include <vector>

#include "Toolkits/MetadataSearch/Collection/Declarations.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineCollection.h"

namespace NmToolkit {

// Returns an event with the time 0 and the properties "Key" and "Value".
std::unique_ptr<ImData> CreateUpdateItem(const std::string& key, const std::string& value);

class CmIndexSession {
public:
    // If this throws, the indexes that were created before the failure are kept.
    void CreateIndexes(CmSearchEngineCollection& collection, const SmClientDeclarations& client);
    // Passes the item, or the update that it carries, to every index in the order of their property names.
    void Process(const ImData& item);

private:
    std::vector<std::shared_ptr<CmSearchEngineIndex>> mIndexes;
};

}  // namespace NmToolkit
