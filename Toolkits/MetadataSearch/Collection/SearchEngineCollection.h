// What one search server serves: its engines, its device configurations, and the threads that run its searches.
//
// A client describes the object that it wants with a <search_engine> element. If the device has a base declaration for
// the property, that chooses the engine and supplies the plug-in settings which the client left out.
//
// Thread-safe. The lock is held while a plug-in creates an object, so creations never overlap. It is not held while
// a client's XML is parsed, which that client can make slow.
// Failures: ImConfigurationError from the Add methods, ImInvalidArgumentError if a request names no known engine,
// CmXmlError, and the errors of CmSearchEngine.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Collection/QueryScheduler.h"
#include "Toolkits/MetadataSearch/Engine/SearchEngine.h"

namespace NmToolkit {

class CmRunningSearch;

struct SmDeviceConfiguration {
    bool objectsTracked = false;
    std::map<std::string, std::string> baseDeclarations;  // A <search_engine> document for each property name.
};

class CmSearchEngineCollection {
public:
    explicit CmSearchEngineCollection(std::size_t maxConcurrentQueries) : mMaxConcurrentQueries(maxConcurrentQueries) {}
    ~CmSearchEngineCollection();

    // These take a <search_engine> and a <device_configuration>. Add an engine before the devices that name it.
    void AddSearchEngine(const NmXerces::CmXmlNodeWrapper& element);
    void AddDeviceConfiguration(const NmXerces::CmXmlNodeWrapper& element);

    std::shared_ptr<CmSearchEngineIndex> CreateIndex(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName, const std::string& configuration);
    std::shared_ptr<CmSearchEngineQuery> CreateQuery(const std::string& deviceId, bool objectsTracked,
                                                     const std::string& propertyName, const std::string& configuration,
                                                     const std::set<std::string>& requestedProperties);
    std::shared_ptr<CmSearchEngineAssistant> CreateAssistant(const std::string& deviceId, bool objectsTracked,
                                                             const std::string& propertyName,
                                                             const std::string& configuration);
    // Overwrites the flag only if the device is configured.
    void GetObjectsTracked(const std::string& deviceId, bool& objectsTracked);

    // Queues one task for each query of the search. The first call starts the threads.
    void AssignQueryTasks(const std::shared_ptr<CmRunningSearch>& search);

    // Fails the running searches, joins the threads, and drops the engines and devices. Existing objects keep working.
    void Clear();

private:
    // Calls create with the engine, the effective objectsTracked and the settings in the completed <search_engine>.
    template <class Create>
    auto CreateObject(const std::string& deviceId, bool objectsTracked, const std::string& propertyName,
                      const std::string& configuration, Create create);
    void ApplyBaseDeclaration(const std::string& deviceId, bool& objectsTracked, const std::string& propertyName,
                              NmXerces::CmXmlNodeWrapper& request);

    const std::size_t mMaxConcurrentQueries;
    NmThread::CmCriticalSection mSection{"CmSearchEngineCollection"};
    std::unique_ptr<CmQueryScheduler> mScheduler NM_GUARDED_BY(mSection);
    std::vector<std::weak_ptr<CmRunningSearch>> mSearches NM_GUARDED_BY(mSection);
    std::map<std::string, std::unique_ptr<CmSearchEngine>> mEngines NM_GUARDED_BY(mSection);
    std::map<std::string, SmDeviceConfiguration> mDevices NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
