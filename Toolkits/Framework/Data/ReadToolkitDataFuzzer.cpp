// Reads records, which come over the network from search servers and indexers, and uses the results as a receiver does.
#include <memory>
#include <vector>

#include "Primitives/Error/Error.h"
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"

using namespace NmToolkit;
using Bytes = std::vector<std::uint8_t>;

namespace {

std::unique_ptr<ImData> Read(const std::uint8_t* cursor, std::size_t size) {
    std::unique_ptr<ImData> data;
    return CmToolkitDataSerializer::DeserializeToolkitData(cursor, cursor + size, data) ? std::move(data) : nullptr;
}

Bytes Write(const ImData& data) {
    static const CmToolkitDataSerializer::Names names{"a", "b", "c", "d", "e", "f", "g"};
    Bytes record(CmToolkitDataSerializer::GetSerializedToolkitDataSize(data, names));
    std::uint8_t* cursor = record.data();
    if (!CmToolkitDataSerializer::SerializeToolkitData(data, names, cursor) || cursor != record.data() + record.size())
        __builtin_trap();
    return record;
}

bool BodyLiesInside(const ImMediaData& media) {
    return media.GetMediaBodyPointer() >= media.GetDataPointer() &&
           media.GetMediaBodyPointer() + media.GetMediaBodySize() <= media.GetDataPointer() + media.GetDataSize();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    std::unique_ptr<ImData> data;
    try {
        data = Read(bytes, size);
    } catch (const ImToolkitError&) {    // An error record, or a live status without a status.
    } catch (const NmError::CmError&) {  // A time out of range, or a live status that is not XML.
    }
    if (!data) return 0;
    if (const auto* event = dynamic_cast<const ImEventData*>(data.get())) (void)event->GetEventText();
    if (const auto* media = dynamic_cast<const ImMediaData*>(data.get()); media && !BodyLiesInside(*media))
        __builtin_trap();
    // Writing the data and reading it again must give the same record.
    const Bytes record = Write(*data);
    const auto again = Read(record.data(), record.size());
    if (!again || Write(*again) != record) __builtin_trap();
    return 0;
}
