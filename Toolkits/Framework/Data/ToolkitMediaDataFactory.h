// Creates data objects from received packets. One stream packet becomes an item; several packets or a video block
// become a vector.
//
// Bytes in an owning pointer or buffer are moved, and bytes behind a plain pointer are copied. The result is null if
// the bytes are not a usable packet. The factory always takes ownership of property sets.
//
// Threads: not thread-safe. Failures: CmIntegrityError (InvalidInput) for contradictory arguments, and the errors of
// CmVideoBlockConverter, which throws for a block of a codec that is not supported.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Data/MediaData.h"
#include "Toolkits/Framework/Data/MediaDataByteBuffer.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmMediaDataFactory {
public:
    using Bytes = CmMediaDataByteBuffer::Bytes;
    using ByteRange = std::pair<const std::uint8_t*, std::uint64_t>;
    using Properties = std::unique_ptr<ImPropertySet>;
    // Either one set for each packet, or empty.
    using SubProperties = std::vector<Properties>;

    virtual ~CmMediaDataFactory() = default;

    // These create one item from one packet. Without bytes, the item has only properties. The time is used for data
    // that has none of its own.
    std::unique_ptr<ImData> CreateSingleMediaData(const std::uint8_t* bytes, std::uint64_t size,
                                                  const NmTimeStamp::CmTimeStamp& time, Properties properties);
    std::unique_ptr<ImData> CreateSingleMediaData(Bytes bytes, std::uint64_t size, const NmTimeStamp::CmTimeStamp& time,
                                                  Properties properties);
    // Leaves the buffer empty.
    std::unique_ptr<ImData> CreateMediaDataFromPacket(const CmSharedByteBuffer& buffer,
                                                      const NmTimeStamp::CmTimeStamp& time, Properties properties);
    // Copies the packet if it does not own its bytes.
    std::unique_ptr<ImData> CreateSingleMediaDataFromByteData(CmSharedPacket packet,
                                                              const NmTimeStamp::CmTimeStamp& time,
                                                              Properties properties);

    // These create a vector, even for a single packet. All packets must be of the same type. A packet that is not later
    // than its predecessor becomes an item with the next free millisecond as its time, while its bytes stay as they
    // are. No packets, or a single entry without bytes, give an empty vector. A one-item vector without properties of
    // its own uses its item's.
    std::unique_ptr<ImData> CreateMediaData(const std::vector<ByteRange>& ranges, const NmTimeStamp::CmTimeStamp& time,
                                            SubProperties subProperties, Properties properties);
    // Moves the bytes out of the buffers.
    std::unique_ptr<ImData> CreateMediaData(const std::vector<CmSharedByteBuffer>& buffers,
                                            const NmTimeStamp::CmTimeStamp& time, SubProperties subProperties,
                                            Properties properties);
    std::unique_ptr<ImData> CreateMediaData(const std::vector<CmSharedPacket>& packets,
                                            const NmTimeStamp::CmTimeStamp& time, SubProperties subProperties,
                                            Properties properties);

    // If the name is not empty, a vector created from a video block keeps the original block in a property of that
    // name.
    void SetOriginalDataPropertyName(const std::string& name) { mOriginalDataPropertyName = name; }

private:
    std::unique_ptr<ImData> CreateVector(const std::vector<CmSharedPacket>& packets, CmSharedPacket splitBlock,
                                         SubProperties subProperties, Properties properties);
    Properties AddOriginalData(CmSharedPacket block, const NmTimeStamp::CmTimeStamp& begin,
                               const NmTimeStamp::CmTimeStamp& end, Properties properties) const;

    NmMediaProcessing::CmVideoBlockConverter mBlockConverter;
    std::string mOriginalDataPropertyName;
};

}  // namespace NmToolkit
