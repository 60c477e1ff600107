/*
 * Carries calls in both directions between the host and a plug-in's objects. The wrapper methods
 * turn their arguments into plug-in types, go through Call, and turn a false result into an
 * exception. While such a call runs, the plug-in can call back through a small struct on the
 * host's stack, whose context points to the item, the result or the response. These callbacks do
 * the reverse and turn exceptions into a failure value, so that none crosses into the plug-in.
 */
#include "Toolkits/MetadataSearch/Engine/SearchEngineObjects.h"

#include <string_view>
#include <vector>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using CmReadError = CmStreamError<ImStreamError::Read>;
using CmWriteError = CmStreamError<ImStreamError::Write>;
using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;

constexpr char HiddenValue[] = "***";  // A setting of a plug-in may be a password.

// The functions of taviIndexData_t. Its context is the item.

const ImData& GetItem(const taviIndexData_t* data) { return *static_cast<const ImData*>(data->context); }

bool ConvertProperty(const ImProperty* property, taviProperty_t& result) {
    // The casts pick the branch by the property's interface. A null property fails each cast and
    // gives false. A string is not copied: the result points to the text of the property, so it is
    // good only while the item keeps that property.
    if (const auto* boolean = dynamic_cast<const ImBooleanProperty*>(property))
        result = {taviBoolean, {.boolean = boolean->GetValue()}};
    else if (const auto* int32 = dynamic_cast<const ImInt32Property*>(property))
        result = {taviInt32, {.int32 = int32->GetValue()}};
    else if (const auto* int64 = dynamic_cast<const ImInt64Property*>(property))
        result = {taviInt64, {.int64 = int64->GetValue()}};
    else if (const auto* real = dynamic_cast<const ImDoubleProperty*>(property))
        result = {taviDouble, {.real = real->GetValue()}};
    else if (const auto* time = dynamic_cast<const ImUTCTimeProperty*>(property))
        result = {taviUTCTime, {.time = static_cast<std::uint64_t>(time->GetValue())}};
    else if (const auto* bytes = dynamic_cast<const ImByteArrayProperty*>(property))
        result = {taviByteArray, {.bytes = ToPlugInString(bytes->GetValue().data(), bytes->GetValue().size())}};
    else if (const auto* text = dynamic_cast<const ImStringProperty*>(property))
        result = {taviString, {.string = ToPlugInString(text->GetValueReference())}};
    else
        return false;
    return true;
}

bool ReadPayload(taviIndexData_t* data, taviString_t* payload) {
    return FalseIfThrows([&] {
        const ImData& item = GetItem(data);
        const auto* media = dynamic_cast<const ImMediaData*>(&item);
        // Media items give their body and other items their data. A null pointer is passed on with
        // size 0, whatever size the item states.
        const std::uint8_t* const bytes = media ? media->GetMediaBodyPointer() : item.GetDataPointer();
        const std::uint64_t size = media ? media->GetMediaBodySize() : item.GetDataSize();
        *payload = ToPlugInString(bytes, bytes ? size : 0);
        return true;
    });
}

bool ReadProperty(taviIndexData_t* data, const taviString_t* name, taviProperty_t* value) {
    return FalseIfThrows(
        [&] { return ConvertProperty(GetItem(data).GetProperty(std::string(FromPlugInString(name))), *value); });
}

bool ReadIndexedProperty(taviIndexData_t* data, const taviString_t* name, std::int32_t index, taviProperty_t* value) {
    return FalseIfThrows([&] {
        // Index 1 of "Speed" is looked up as the property "Speed[1]".
        const std::string indexed = std::string(FromPlugInString(name)) + '[' + std::to_string(index) + ']';
        return ConvertProperty(GetItem(data).GetProperty(indexed), *value);
    });
}

std::int32_t ReadNumberOfObjects(taviIndexData_t* data) {
    const taviString_t name = ToPlugInString("NumberOfObjects");
    taviProperty_t count;
    // `count` is set only if the read succeeds, so its type must be tested second. A missing
    // property or one of another type counts as 0 objects.
    return ReadProperty(data, &name, &count) && count.type == taviInt32 ? count.value.int32 : 0;
}

bool ReadObjectId(taviIndexData_t* data, std::int32_t index, taviString_t* objectId) {
    const taviString_t name = ToPlugInString("ObjectId");
    taviProperty_t id;
    // An id that is not a string, such as an Int32 property at "ObjectId[1]", is refused here,
    // because value.string would then be the wrong member to read.
    if (!ReadIndexedProperty(data, &name, index, &id) || id.type != taviString) return false;
    *objectId = id.value.string;
    return true;
}

// The functions of taviQueryResult_t.

struct SmResultContext {
    SmSearchEngineResult result;
    // Tells whether the latest WriteResult succeeded, while `refused` stays set once one has
    // failed.
    bool written = false;
    bool refused = false;  // Otherwise a refused hit would look like the end of the search.
};

bool WriteResult(taviQueryResult_t* target, std::int64_t begin, std::int64_t end, bool sequenceStart, bool sequenceEnd,
                 const taviString_t* objectId, const taviString_t* payload) {
    auto& context = *static_cast<SmResultContext*>(target->context);
    // A plug-in may write more than once in a call, and the last result replaces the earlier ones.
    // If a step throws, the fields before it are already changed; `refused` then keeps GetData
    // from returning such a mixture.
    context.written = FalseIfThrows([&] {
        SmSearchEngineResult& result = context.result;
        result.begin = NmTimeStamp::CmTimeStamp(begin);
        result.end = NmTimeStamp::CmTimeStamp(end);
        result.sequenceStart = sequenceStart;
        result.sequenceEnd = sequenceEnd;
        result.objectId = FromPlugInString(objectId);
        const std::string_view bytes = FromPlugInString(payload);
        result.payload =
            bytes.empty() ? nullptr : std::make_unique<std::vector<std::uint8_t>>(bytes.begin(), bytes.end());
        return true;
    });
    if (!context.written) context.refused = true;
    return context.written;
}

// Returns null for an unknown type.
std::unique_ptr<ImProperty> CreateProperty(const taviProperty_t& property) {
    // `type` tells which member of `value` is set, so each case must read the member that belongs
    // to it.
    switch (property.type) {
        case taviBoolean:
            return std::make_unique<CmBooleanProperty>(property.value.boolean);
        case taviInt32:
            return std::make_unique<CmInt32Property>(property.value.int32);
        case taviInt64:
            return std::make_unique<CmInt64Property>(property.value.int64);
        case taviDouble:
            return std::make_unique<CmDoubleProperty>(property.value.real);
        case taviUTCTime:
            // Undoes the cast in ConvertProperty: a time of -1 goes out as 18446744073709551615
            // and comes back as -1.
            return std::make_unique<CmUTCTimeProperty>(static_cast<std::int64_t>(property.value.time));
        case taviByteArray: {
            const std::string_view bytes = FromPlugInString(&property.value.bytes);
            return std::make_unique<CmByteArrayProperty>(std::vector<std::uint8_t>(bytes.begin(), bytes.end()));
        }
        case taviString:
            return std::make_unique<CmStringProperty>(std::string(FromPlugInString(&property.value.string)));
        default:
            return nullptr;
    }
}

bool WriteProperty(taviQueryResult_t* target, const taviString_t* name, const taviProperty_t* value) {
    return FalseIfThrows([&] {
        const std::string key(FromPlugInString(name));
        std::unique_ptr<ImProperty> property = value ? CreateProperty(*value) : nullptr;
        // Unlike a refused result, a refused property does not set `refused`, so GetData can still
        // succeed.
        if (!property) return false;
        auto& properties = static_cast<SmResultContext*>(target->context)->result.properties;
        // The set is created with the first property, so a result without properties keeps a null
        // pointer. A property alone makes no hit, because `written` is left as it is.
        if (!properties) properties = std::make_unique<CmPropertySet>();
        properties->SetProperty(key, property.release());
        return true;
    });
}

// The function of taviAssistantResponse_t. Its context is the response.
bool WriteResponse(taviAssistantResponse_t* target, const taviString_t* text) {
    // Each call replaces the text of the one before.
    return FalseIfThrows([&] {
        *static_cast<std::string*>(target->context) = FromPlugInString(text);
        return true;
    });
}

}  // namespace

std::string DescribePlugInFailure(const std::string& method, const std::string& table) {
    return "Plug-in implementation of '" + method + "' method in '" + table + "' reported an error!";
}

void CmSearchEngineIndex::Index(const ImData& item) {
    // The context loses its type, so it must be an ImData pointer, exactly what GetItem casts it
    // back to. The const_cast is needed because the context is not const; GetItem restores the
    // const. `data` ends with this method, so the plug-in must not keep its address.
    taviIndexData_t data{const_cast<ImData*>(&item),
                         item.GetBeginTimeStamp(),
                         item.GetEndTimeStamp(),
                         ReadPayload,
                         ReadProperty,
                         ReadNumberOfObjects,
                         ReadObjectId,
                         ReadIndexedProperty};
    if (!Call(mTable.Index, &data)) throw CmWriteError(DescribePlugInFailure("Index", "taviIndex_t"));
}

void CmSearchEngineIndex::UpdateConfiguration(const std::string& key, const std::string& value) {
    const taviString_t plugInKey = ToPlugInString(key), plugInValue = ToPlugInString(value);
    if (!Call(mTable.UpdateConfiguration, &plugInKey, &plugInValue))
        throw CmInvalidValue(key, HiddenValue, DescribePlugInFailure("UpdateConfiguration", "taviIndex_t"));
}

void CmSearchEngineQuery::UpdateConfiguration(const std::string& key, const std::string& value) {
    const taviString_t plugInKey = ToPlugInString(key), plugInValue = ToPlugInString(value);
    if (!Call(mTable.UpdateConfiguration, &plugInKey, &plugInValue))
        throw CmInvalidValue(key, HiddenValue, DescribePlugInFailure("UpdateConfiguration", "taviQuery_t"));
}

void CmSearchEngineQuery::Start(std::int64_t begin, std::int64_t end) {
    if (!Call(mTable.Start, begin, end)) throw CmReadError(DescribePlugInFailure("Start", "taviQuery_t"));
}

void CmSearchEngineQuery::Stop() {
    if (!Call(mTable.Stop)) throw CmReadError(DescribePlugInFailure("Stop", "taviQuery_t"));
}

std::unique_ptr<CmSearchEngineData> CmSearchEngineQuery::GetData() {
    SmResultContext context;
    taviQueryResult_t target{&context, WriteResult, WriteProperty};
    // There are three outcomes: an error if the plug-in fails or a result was refused, even if the
    // plug-in then reports success; a hit if one was written; otherwise null for the end of the
    // search.
    if (!Call(mTable.GetData, &target) || context.refused)
        throw CmReadError(DescribePlugInFailure("GetData", "taviQuery_t"));
    return context.written ? std::make_unique<CmSearchEngineData>(std::move(context.result)) : nullptr;
}

void CmSearchEngineAssistant::ProcessRequest(const std::string& request, std::string& response) {
    const taviString_t plugInRequest = ToPlugInString(request);
    // The plug-in writes straight into the caller's string, so the response can have changed even
    // when this method throws.
    taviAssistantResponse_t target{&response, nullptr, WriteResponse};
    if (!Call(mTable.ProcessRequest, &plugInRequest, &target))
        throw CmWriteError(DescribePlugInFailure("ProcessRequest", "taviAssistant_t"));
}

void CmSearchEngineAssistant::Erase(std::int64_t from, std::int64_t to) {
    if (!Call(mTable.Erase, from, to)) throw CmWriteError(DescribePlugInFailure("Erase", "taviAssistant_t"));
}

}  // namespace NmToolkit
