// How the tracks of a Matroska export get their inner sources, and what they read from the items.
#pragma once

#include <Ostrakit/Data.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Toolkits/Export/Matroska/MatroskaEmitter.h"
#include "Toolkits/Export/Source/ExportSource.h"

namespace NmToolkit {

enum class SmMedia { Video, Audio };

// A connected source and the item at its position. Both are null once the source has no more data. One recording may
// hold both media, and then items of the other one are passed over. If it is stored in several runs, `openNext` opens
// the next one.
struct SmOpenSource {
    std::unique_ptr<CmExportSource> source;
    std::unique_ptr<ImData> item;
    SmMedia media = SmMedia::Video;
    std::function<SmOpenSource()> openNext = {};
};

class ImSourceConsumer {
public:
    // Thorough finds every item. Quick is for estimates: after a long silence, it may miss a short sound.
    enum class SmSearch { Thorough, Quick };

    virtual ~ImSourceConsumer() = default;
    // Creates and connects a source, and reads its first item of the export's span or after it.
    virtual SmOpenSource OpenSource(const std::string& description, SmMedia media,
                                    SmSearch search = SmSearch::Thorough) = 0;
};

// Returns the elements of a vector, any other media item itself, and nothing for an item that is not media.
inline std::vector<const ImMediaData*> GetMediaPackets(const ImData& item) {
    std::vector<const ImMediaData*> packets;
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&item)) {
        for (const ImMediaData* element : vector->GetMediaDataVector())
            if (element != nullptr) packets.push_back(element);
    } else if (const auto* media = dynamic_cast<const ImMediaData*>(&item)) {
        packets.push_back(media);
    }
    return packets;
}

inline CmByteSpan GetPayload(const ImMediaData& packet) {
    return {packet.GetMediaBodyPointer(), packet.GetMediaBodySize()};
}

// Returns the description of a processing chain with these stages.
inline std::string DescribeChain(const std::string& stages) {
    return "<toolkit type='source'><provider>zkr</provider><config>" + stages + "</config></toolkit>";
}

}  // namespace NmToolkit
