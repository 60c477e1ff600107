// Turns received packets into data objects: one stream packet into an item, several or a video block into a vector.
//
// Bytes given in an owning pointer or buffer are taken over, not copied; those behind a plain pointer are copied. What
// forms no usable packet gives null. Property sets are taken over on every path.
//
// Threads: one at a time for each factory. Failures: CmIntegrityError with code 3 for arguments that contradict each
// other.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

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
    // One for each packet, or none at all.
    using SubProperties = std::vector<Properties>;

    virtual ~CmMediaDataFactory() = default;

    // One item from one packet. No bytes at all make an item that has only properties. The time is for data that
    // carries none of its own.
    std::unique_ptr<ImData> CreateSingleMediaData(const std::uint8_t* bytes, std::uint64_t size,
                                                  const NmTimeStamp::CmTimeStamp& time, Properties properties);
    std::unique_ptr<ImData> CreateSingleMediaData(Bytes bytes, std::uint64_t size, const NmTimeStamp::CmTimeStamp& time,
                                                  Properties properties);
    // Leaves the buffer empty.
    std::unique_ptr<ImData> CreateMediaDataFromPacket(const CmSharedByteBuffer& buffer,
                                                      const NmTimeStamp::CmTimeStamp& time, Properties properties);
    // Copies a packet that does not own its bytes.
    std::unique_ptr<ImData> CreateSingleMediaDataFromByteData(CmSharedPacket packet,
                                                              const NmTimeStamp::CmTimeStamp& time,
                                                              Properties properties);

    // A vector, also of one packet. All packets must be of one kind; of video the first must be a key frame and the
    // others none. Packets that do not begin after the one before them are skipped. No packets, or a single entry
    // without bytes, make an empty vector. A vector of one that is given no properties has those of its item.
    std::unique_ptr<ImData> CreateMediaData(const std::vector<ByteRange>& ranges, const NmTimeStamp::CmTimeStamp& time,
                                            SubProperties subProperties, Properties properties);
    // Takes the bytes out of the buffers.
    std::unique_ptr<ImData> CreateMediaData(const std::vector<CmSharedByteBuffer>& buffers,
                                            const NmTimeStamp::CmTimeStamp& time, SubProperties subProperties,
                                            Properties properties);
    std::unique_ptr<ImData> CreateMediaData(const std::vector<CmSharedPacket>& packets,
                                            const NmTimeStamp::CmTimeStamp& time, SubProperties subProperties,
                                            Properties properties);

    // Under this name, unless it is empty, a vector made from a video block keeps the block as it was received.
    void SetOriginalDataPropertyName(const std::string& name) { mOriginalDataPropertyName = name; }

private:
    std::unique_ptr<ImData> CreateVector(const std::vector<CmSharedPacket>& packets, CmSharedPacket splitBlock,
                                         SubProperties subProperties, Properties properties);
    Properties AddOriginalData(CmSharedPacket block, const NmTimeStamp::CmTimeStamp& begin,
                               const NmTimeStamp::CmTimeStamp& end, Properties properties) const;

    std::string mOriginalDataPropertyName;
};

}  // namespace NmToolkit
