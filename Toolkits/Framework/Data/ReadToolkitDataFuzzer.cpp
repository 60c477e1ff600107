// Records come over the network from search servers and indexers.
#include <memory>
#include <stdexcept>

#include "Primitives/Error/Error.h"
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"

using NmToolkit::CmToolkitDataSerializer;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::uint8_t* cursor = data;
    try {
        std::unique_ptr<NmToolkit::ImData> read;
        if (!CmToolkitDataSerializer::DeserializeToolkitData(cursor, data + size, read) || !read) return 0;
        const std::uint64_t again = CmToolkitDataSerializer::GetSerializedToolkitDataSize(*read, {});
        if (again == 0 || again > size) __builtin_trap();
    } catch (const NmToolkit::ImToolkitError&) {  // an error record, or live status without a status
    } catch (const NmError::CmError&) {           // a time out of range, live status that is no XML
    } catch (const std::bad_alloc&) {             // an event without text
    }
    return 0;
}
