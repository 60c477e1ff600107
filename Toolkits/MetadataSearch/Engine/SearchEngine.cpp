/*
 * Loads a plug-in from a shared library, lets its entry point fill a table of functions, and
 * creates indexes, queries and assistants through that table. The three public creation methods
 * lead to one template, which takes from a kind struct the wrapper type, the table type and the
 * test for completeness. Settings travel as a serialized XML document together with a library of
 * services. That library is lent to the plug-in during creation and then moves into the wrapper.
 */
#include "Toolkits/MetadataSearch/Engine/SearchEngine.h"

#include <utility>
#include <vector>

#include "Primitives/File/File.h"
#include "Primitives/Process/Process.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmXerces::CmXmlNodeWrapper;
using CmBadConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
using CmCannotOpen = CmFileError<ImFileError::OpenFile>;
using CmEntryPoint = decltype(&taviCreateSearchEngine);

// What differs between the three kinds of objects.
struct SmIndexKind {
    using Object = CmSearchEngineIndex;
    using Table = taviIndex_t;
    static constexpr const char *Name = "index", *Method = "CreateIndex";
    // The wrappers call these functions without testing them for null, so a function that a
    // wrapper starts to call belongs in this test too.
    static bool IsComplete(const Table& table) { return table.Destroy && table.UpdateConfiguration && table.Index; }
};
struct SmQueryKind {
    using Object = CmSearchEngineQuery;
    using Table = taviQuery_t;
    static constexpr const char *Name = "query", *Method = "CreateQuery";
    static bool IsComplete(const Table& table) {
        return table.Destroy && table.UpdateConfiguration && table.Start && table.Stop && table.GetData;
    }
};
struct SmAssistantKind {
    using Object = CmSearchEngineAssistant;
    using Table = taviAssistant_t;
    static constexpr const char *Name = "assistant", *Method = "CreateAssistant";
    static bool IsComplete(const Table& table) { return table.Destroy && table.Erase && table.ProcessRequest; }
};

[[noreturn]] void ThrowIncompleteTable(const std::string& kind) {
    throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>("The plug-in failed to fill the " + kind +
                                                                        " object with needed function pointers!");
}

std::string GetPlugInConfiguration(const CmXmlNodeWrapper& element) {
    const auto configuration = element.SelectSingleNode("plugin_configuration");
    // Without the element the plug-in still gets a valid document, with an empty root, so it needs
    // no case for missing settings.
    return configuration ? ToXmlDocument(*configuration) : std::string(XmlDeclaration) + "<plugin_configuration/>";
}

CmEntryPoint Load(NmLibrary::CmLibrary& library, const std::string& name) {
    void* entryPoint;
    try {
        library.LoadEx(NmFile::CmFile(NmProcess::CmProcess::CurrentModule().GetDirectoryPath(), name + ".so"));
        entryPoint = library.LookupFunctionPointer("taviCreateSearchEngine");
    } catch (const NmError::CmError& error) {
        throw CmCannotOpen(name, error.what());
    }
    if (!entryPoint) throw CmCannotOpen(name, "Function taviCreateSearchEngine missing from plug-in!");
    return reinterpret_cast<CmEntryPoint>(entryPoint);
}

}  // namespace

std::string ToXmlDocument(const CmXmlNodeWrapper& element) { return XmlDeclaration + element.ToString("utf-8"); }

// The members are initialized before the body runs, so the library exists when it parses the text.
// Create later passes this same text, which lets the plug-in's first read find the parsed
// document.
SmObjectSettings::SmObjectSettings(const CmXmlNodeWrapper& element) : configuration(GetPlugInConfiguration(element)) {
    library->ParseAhead(configuration);
}

CmSearchEngine::CmSearchEngine(const CmXmlNodeWrapper& element) {
    std::string name;
    if (!element.GetAttributeValue("plugin", name))
        throw CmBadConfiguration("The 'search_engine' node must have an 'plugin' attribute!");
    const std::string configuration = GetPlugInConfiguration(element);
    const CmEntryPoint create = Load(mLibrary, name);

    const taviString_t text = ToPlugInString(configuration);
    if (!mServices.Call([&] { return create(&text, mServices.GetInterface(), &mTable); }))
        throw CmBadConfiguration("Error creating search engine!");
    // The table starts zeroed, so a function that the plug-in does not set stays null and is
    // noticed here.
    if (!mTable.Destroy || !mTable.Reserved || !mTable.CreateIndex || !mTable.CreateQuery || !mTable.CreateAssistant) {
        // The destructor does not run for an object whose constructor throws, so the plug-in's
        // engine has to be destroyed here.
        Destroy();
        ThrowIncompleteTable("search engine");
    }
}

void CmSearchEngine::Destroy() {
    // Going through Call keeps an exception of the plug-in from leaving the destructor, which
    // would end the process. The null test serves the constructor, which also comes here with an
    // incomplete table.
    mServices.Call([this] {
        if (mTable.Destroy) mTable.Destroy(&mTable);
        return true;
    });
}

template <class Kind, class Function, class... Extra>
std::shared_ptr<typename Kind::Object> CmSearchEngine::Create(Function create, const std::string& deviceId,
                                                              bool objectsTracked, const std::string& propertyName,
                                                              SmObjectSettings settings, Extra... extra) {
    const taviString_t device = ToPlugInString(deviceId), property = ToPlugInString(propertyName),
                       text = ToPlugInString(settings.configuration);
    CmMetadataSearchLibrary& library = *settings.library;
    typename Kind::Table table{};
    // Runs inside a Call of both libraries, so strings from either stay valid until the plug-in
    // returns. The inner Call turns an exception into false, and the outer one passes that on.
    const auto call = [&] {
        return create(&mTable, &device, objectsTracked, &property, &text, library.GetInterface(), extra..., &table);
    };
    // The plug-in may use both the engine's services and those of the new object.
    if (!mServices.Call([&] { return library.Call(call); }))
        throw CmBadConfiguration(DescribePlugInFailure(Kind::Method, "taviSearchEngine_t"));
    if (!Kind::IsComplete(table)) ThrowIncompleteTable(Kind::Name);
    // The wrapper copies the table, so later calls get another address than the one the plug-in
    // filled here.
    return std::make_shared<typename Kind::Object>(table, std::move(settings.library));
}

std::shared_ptr<CmSearchEngineIndex> CmSearchEngine::CreateIndex(const std::string& deviceId, bool objectsTracked,
                                                                 const std::string& propertyName,
                                                                 SmObjectSettings settings) {
    // The constructor has refused tables without the creation functions, so they need no test for
    // null here.
    return Create<SmIndexKind>(mTable.CreateIndex, deviceId, objectsTracked, propertyName, std::move(settings));
}

std::shared_ptr<CmSearchEngineQuery> CmSearchEngine::CreateQuery(const std::string& deviceId, bool objectsTracked,
                                                                 const std::string& propertyName,
                                                                 SmObjectSettings settings,
                                                                 const std::set<std::string>& requestedProperties) {
    std::vector<taviString_t> names;
    // The names point into the caller's set, which outlives the call. A set is sorted and has no
    // duplicates, so {"b", "a"} arrives as a, b.
    for (const std::string& name : requestedProperties) names.push_back(ToPlugInString(name));
    const taviStringArray_t requested{static_cast<std::uint32_t>(names.size()), names.data()};
    return Create<SmQueryKind>(mTable.CreateQuery, deviceId, objectsTracked, propertyName, std::move(settings),
                               &requested);
}

std::shared_ptr<CmSearchEngineAssistant> CmSearchEngine::CreateAssistant(const std::string& deviceId,
                                                                         bool objectsTracked,
                                                                         const std::string& propertyName,
                                                                         SmObjectSettings settings) {
    return Create<SmAssistantKind>(mTable.CreateAssistant, deviceId, objectsTracked, propertyName, std::move(settings));
}

}  // namespace NmToolkit
