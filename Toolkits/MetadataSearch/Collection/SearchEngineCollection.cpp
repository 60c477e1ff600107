#include "Toolkits/MetadataSearch/Collection/SearchEngineCollection.h"

#include <utility>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Collection/RunningSearch.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;
using NmXerces::CmXmlNodeWrapper;
using NmXerces::CmXmlWrapper;
using CmBadConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;

template <class Value>
Value ReadOnlyChild(const CmXmlNodeWrapper& parent, const std::string& name, const std::string& parentInMessage) {
    const auto children = parent.SelectNodes(name);
    Value value{};
    if (children.size() != 1 || !children.front()->GetValue(value))
        throw CmBadConfiguration(parentInMessage + " must have exactly one '" + name + "' node specified!");
    return value;
}

}  // namespace

CmSearchEngineCollection::~CmSearchEngineCollection() {
    try {
        Clear();
    } catch (const std::exception&) {
    }
}

void CmSearchEngineCollection::AddSearchEngine(const CmXmlNodeWrapper& element) {
    std::string id;
    if (!element.GetAttributeValue("id", id))
        throw CmBadConfiguration(
            "Search engine node must have an 'id' attribute uniquely identifying the search engine!");
    const CmScopedCriticalSectionLock lock(mSection);
    if (mEngines.contains(id)) throw CmBadConfiguration("Search engine with id '" + id + "' is already added!");
    mEngines.emplace(id, std::make_unique<CmSearchEngine>(element));
}

void CmSearchEngineCollection::AddDeviceConfiguration(const CmXmlNodeWrapper& element) {
    const std::string inDevice = "A device configuration";
    const std::string inDeclaration = "In a device configuration, a base declaration";
    const std::string inEngine = "In a base declaration of a device configuration, the 'search_engine' node";
    const auto deviceId = ReadOnlyChild<std::string>(element, "device_id", inDevice);
    const std::string thisDevice = "Device configuration with device id '" + deviceId + "'";
    SmDeviceConfiguration device;
    device.objectsTracked = ReadOnlyChild<bool>(element, "objects_tracked", inDevice);

    const CmScopedCriticalSectionLock lock(mSection);
    if (mDevices.contains(deviceId)) throw CmBadConfiguration(thisDevice + " is already added!");
    for (const auto& declaration : element.SelectNodes("base_declaration")) {
        const auto propertyName = ReadOnlyChild<std::string>(*declaration, "property_name", inDeclaration);
        const auto engines = declaration->SelectNodes("search_engine");
        if (engines.size() != 1)
            throw CmBadConfiguration(inDeclaration + " must have exactly one 'search_engine' node specified!");
        std::string id;
        if (!engines.front()->GetAttributeValue("id", id))
            throw CmBadConfiguration(inEngine + " must have an 'id' attribute specified!");
        if (!mEngines.contains(id))
            throw CmBadConfiguration(inEngine + " has an 'id' attribute set to '" + id +
                                     "' but that search engine does not exist!");
        if (!device.baseDeclarations.emplace(propertyName, ToXmlDocument(*engines.front())).second)
            throw CmBadConfiguration(thisDevice + " already has a base declaration with property name '" +
                                     propertyName + "'!");
    }
    if (device.baseDeclarations.empty())
        throw CmBadConfiguration(inDevice + " must have at least one 'base_declaration' node specified!");
    mDevices.emplace(deviceId, std::move(device));
}

void CmSearchEngineCollection::ApplyBaseDeclaration(const std::string& deviceId, bool& objectsTracked,
                                                    const std::string& propertyName, CmXmlNodeWrapper& request) {
    std::string baseDeclaration;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        const auto device = mDevices.find(deviceId);
        if (device == mDevices.end()) return;
        objectsTracked = device->second.objectsTracked;
        const auto declaration = device->second.baseDeclarations.find(propertyName);
        if (declaration == device->second.baseDeclarations.end()) return;
        baseDeclaration = declaration->second;
    }
    const auto base = CmXmlWrapper::LoadXml(baseDeclaration)->GetDocumentElement();
    if (std::string id; base->GetAttributeValue("id", id)) request.SetAttributeValue("id", id);
    auto settings = request.SelectSingleNode("plugin_configuration");
    if (!settings) settings = request.AddChild("plugin_configuration");
    const auto defaults = base->SelectSingleNode("plugin_configuration");
    if (!defaults) return;
    std::set<std::string> names;
    for (const auto& setting : settings->GetChildNodes()) names.insert(setting->GetName());
    for (const auto& setting : defaults->GetChildNodes())
        if (names.insert(setting->GetName()).second) settings->AddChild(setting);
}

template <class Create>
auto CmSearchEngineCollection::CreateObject(const std::string& deviceId, bool objectsTracked,
                                            const std::string& propertyName, const std::string& configuration,
                                            Create create) {
    const auto document = CmXmlWrapper::LoadXml(configuration);
    auto request = document->SelectSingleNode("/search_engine");
    if (!request) request = document->GetDocumentElement()->AddChild("search_engine");

    ApplyBaseDeclaration(deviceId, objectsTracked, propertyName, *request);
    std::string id;
    if (!request->GetAttributeValue("id", id))
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(
            "/search_engine",
            "Node <search_engine> must have an 'id' attribute! The server has none for the property '" + propertyName +
                "' of the device '" + deviceId + "'.");
    SmObjectSettings settings(*request);

    const CmScopedCriticalSectionLock lock(mSection);
    const auto engine = mEngines.find(id);
    if (engine == mEngines.end())
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>("/search_engine id='" + id + "'", id,
                                                                           "Specified search engine id is unknown!");
    return create(*engine->second, objectsTracked, std::move(settings));
}

std::shared_ptr<CmSearchEngineIndex> CmSearchEngineCollection::CreateIndex(const std::string& deviceId,
                                                                           bool objectsTracked,
                                                                           const std::string& propertyName,
                                                                           const std::string& configuration) {
    return CreateObject(deviceId, objectsTracked, propertyName, configuration,
                        [&](CmSearchEngine& engine, bool tracked, SmObjectSettings settings) {
                            return engine.CreateIndex(deviceId, tracked, propertyName, std::move(settings));
                        });
}

std::shared_ptr<CmSearchEngineQuery> CmSearchEngineCollection::CreateQuery(
    const std::string& deviceId, bool objectsTracked, const std::string& propertyName, const std::string& configuration,
    const std::set<std::string>& requestedProperties) {
    return CreateObject(deviceId, objectsTracked, propertyName, configuration,
                        [&](CmSearchEngine& engine, bool tracked, SmObjectSettings settings) {
                            return engine.CreateQuery(deviceId, tracked, propertyName, std::move(settings),
                                                      requestedProperties);
                        });
}

std::shared_ptr<CmSearchEngineAssistant> CmSearchEngineCollection::CreateAssistant(const std::string& deviceId,
                                                                                   bool objectsTracked,
                                                                                   const std::string& propertyName,
                                                                                   const std::string& configuration) {
    return CreateObject(deviceId, objectsTracked, propertyName, configuration,
                        [&](CmSearchEngine& engine, bool tracked, SmObjectSettings settings) {
                            return engine.CreateAssistant(deviceId, tracked, propertyName, std::move(settings));
                        });
}

void CmSearchEngineCollection::GetObjectsTracked(const std::string& deviceId, bool& objectsTracked) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (const auto device = mDevices.find(deviceId); device != mDevices.end())
        objectsTracked = device->second.objectsTracked;
}

void CmSearchEngineCollection::AssignQueryTasks(const std::shared_ptr<CmRunningSearch>& search) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (!mScheduler) mScheduler = std::make_unique<CmQueryScheduler>(mMaxConcurrentQueries);
    std::erase_if(mSearches, [](const auto& each) { return each.expired(); });
    mSearches.push_back(search);
    mScheduler->Assign(search);
}

void CmSearchEngineCollection::Clear() {
    const CmScopedCriticalSectionLock lock(mSection);
    // Otherwise a task could wait forever for its client or in GetData.
    // The newest goes first, so that a worker that becomes free finds no queued search to begin.
    for (; !mSearches.empty(); mSearches.pop_back())
        if (const auto search = mSearches.back().lock()) search->Fail("The search server was stopped!");
    mScheduler.reset();
    mEngines.clear();
    mDevices.clear();
}

}  // namespace NmToolkit
