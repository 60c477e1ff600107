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

// What a plug-in gets to create an object: the settings in the <plugin_configuration> of a <search_engine>, and the
// services with which it reads them.
//
// The constructor parses the settings. A client can make that slow, so do it before taking a lock.
struct SmObjectSettings {
    SmObjectSettings(const NmXerces::CmXmlNodeWrapper& element);

    std::string configuration;
    std::unique_ptr<CmMetadataSearchLibrary> library = std::make_unique<CmMetadataSearchLibrary>();
};

class CmSearchEngine {
public:
    // The attribute "plugin" of the <search_engine> names a file, without ".so", beside the module that contains this
    // code. Its <plugin_configuration> is passed to the plug-in.
    explicit CmSearchEngine(const NmXerces::CmXmlNodeWrapper& element);
    ~CmSearchEngine() { Destroy(); }

    std::shared_ptr<CmSearchEngineIndex> CreateIndex(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName, SmObjectSettings settings);
    std::shared_ptr<CmSearchEngineQuery> CreateQuery(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName, SmObjectSettings settings,
                                                     const std::set<std::string>& requestedProperties);
    std::shared_ptr<CmSearchEngineAssistant> CreateAssistant(const std::string& deviceId, bool objectsTracked,
                                                             const std::string& propertyName,
                                                             SmObjectSettings settings);

private:
    template <class Kind, class Function, class... Extra>
    std::shared_ptr<typename Kind::Object> Create(Function create, const std::string& deviceId, bool objectsTracked,
                                                  const std::string& propertyName, SmObjectSettings settings,
                                                  Extra... extra);
    void Destroy();

    taviSearchEngine_t mTable{};
    NmLibrary::CmLibrary mLibrary{/*unloadAtDestruction=*/false};
    CmMetadataSearchLibrary mServices;
};

}  // namespace NmToolkit
