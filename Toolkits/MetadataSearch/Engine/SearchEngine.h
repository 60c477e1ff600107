// Loads a search-engine plug-in and creates its objects. The plug-in is never unloaded.
//
// Threads: one at a time. Failures: ImFileError if the plug-in cannot be loaded, ImConfigurationError if it refuses a
// creation, and ImToolkitIntegrityError if it leaves a table incomplete.
#pragma once

#include <Ostrakit/SearchEngine.h>

#include <memory>
#include <set>
#include <string>

#include "Primitives/Library/Library.h"
#include "Toolkits/MetadataSearch/Engine/MetadataSearchLibrary.h"
#include "Toolkits/MetadataSearch/Engine/SearchEngineObjects.h"

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

inline constexpr char XmlDeclaration[] = "<?xml version='1.0' encoding='utf-8'?>";

// Serializes the element as a document of its own.
std::string ToXmlDocument(const NmXerces::CmXmlNodeWrapper& element);

// Each `element` is a <search_engine>. Its <plugin_configuration> is passed to the plug-in.
class CmSearchEngine {
public:
    // The element's attribute "plugin" names a file, without ".so", beside the module that contains this code.
    explicit CmSearchEngine(const NmXerces::CmXmlNodeWrapper& element);
    ~CmSearchEngine() { Destroy(); }

    std::shared_ptr<CmSearchEngineIndex> CreateIndex(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName,
                                                     const NmXerces::CmXmlNodeWrapper& element);
    std::shared_ptr<CmSearchEngineQuery> CreateQuery(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName,
                                                     const NmXerces::CmXmlNodeWrapper& element,
                                                     const std::set<std::string>& requestedProperties);
    std::shared_ptr<CmSearchEngineAssistant> CreateAssistant(const std::string& deviceId, bool objectsTracked,
                                                             const std::string& propertyName,
                                                             const NmXerces::CmXmlNodeWrapper& element);

private:
    template <class Kind, class Function, class... Extra>
    std::shared_ptr<typename Kind::Object> Create(Function create, const std::string& deviceId, bool objectsTracked,
                                                  const std::string& propertyName,
                                                  const NmXerces::CmXmlNodeWrapper& element, Extra... extra);
    void Destroy();

    taviSearchEngine_t mTable{};
    NmLibrary::CmLibrary mLibrary{/*unloadAtDestruction=*/false};
    CmMetadataSearchLibrary mServices;
};

}  // namespace NmToolkit
