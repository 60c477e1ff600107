#include "Toolkits/Processing/Audio/AudioDecoder.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/ExportPermission.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmCommit CmAudioDecoder::ReadSettings() {
    const auto read = [&](const char* name, std::uint64_t defaultValue) {
        return static_cast<std::uint32_t>(std::min<std::uint64_t>(Settings().GetCount(name, defaultValue), UINT32_MAX));
    };
    const std::uint32_t channels = read("channels", 1);
    // A packet's header counts them in one byte, and the transcoder would allocate a resampler for each.
    if (channels > UINT8_MAX)
        NM_THROW(NmError::CmIntegrityError, "Too many audio channels", NmError::CmIntegrityErrorCode::OutOfRange);
    auto transcoder = std::make_unique<CmGenericAudioTranscoder>(
        CmPCMEncoderParameters(channels, read("sampling_rate", 8000), read("bits_per_sample", 16),
                               /*outputBufferSize=*/0, /*frameDuration=*/{}));
    return [this, transcoder = std::move(transcoder)]() mutable { mTranscoder = std::move(transcoder); };
}

bool CmAudioDecoder::ContinuesAudio(const SmMove& move) const {
    if (!mDecodedRecord) return false;
    if (move.kind != SmMove::SmKind::To) return move.kind == SmMove::SmKind::Next;
    return (move.mode == MoveToMode::TimeAfter && move.time == *mDecodedRecord) ||
           (move.mode == MoveToMode::TimeOrAfter && move.time == *mDecodedRecord + 1);
}

std::uint32_t CmAudioDecoder::Move(const SmMove& move) {
    const bool continues = ContinuesAudio(move);
    if (!continues) mTranscoder->Reset();
    // After a move that fails the position is still the record that was decoded, which must not continue itself.
    const std::uint32_t status = CmZKRSourceToolkit::Move(move);
    if (status == StatusSuccess || !continues) mDecodedRecord.reset();
    return status;
}

CmDataPtr CmAudioDecoder::Process(CmDataPtr item) {
    const SmItemKind kind = GetKind(*item);
    if (kind == SmItemKind::OutOfBand || kind == SmItemKind::Other) return item;
    if (mDecodedRecord && !IsLive()) mTranscoder->Reset();
    mDecodedRecord = item->GetBeginTimeStamp();
    try {
        return Transcode(*item);
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

CmDataPtr CmAudioDecoder::Transcode(const ImData& item) {
    std::vector<CmSharedPacket> packets;
    for (const ImData* coded : GetPackets(item)) {
        const CmGenericAudioStreamDataPacket input(coded->GetDataPointer(), coded->GetDataSize(), SmAttach::OneThread);
        auto output = NmCountedPtr::CmCountedPtrTSFast<CmGenericAudioStreamDataPacket>::Make(true);
        bool more = false;  // This stays false, because the parameters set no limit on a packet.
        mTranscoder->Transcode(input, *output, more);
        if (output->GetPayloadLength() == 0) continue;
        output->SetTimeStamp(input.GetTimeStamp());
        packets.emplace_back(std::move(output));
    }
    if (packets.empty()) packets.emplace_back();  // This gives an item that has only properties.

    auto properties = std::make_unique<CmPropertySet>(CopyProperties(item));
    // The decoded packets have no properties of their own, so the item takes over a packet's ban on exporting.
    if (Delivers(PropertyKeys::ExportDisallowed) && IsExportDisallowed(item))
        properties->SetProperty(PropertyKeys::ExportDisallowed, new CmBooleanProperty(true));
    if (IsLive()) return mFactory.CreateSingleMediaDataFromByteData(packets.front(), {}, std::move(properties));
    return mFactory.CreateMediaData(packets, {}, {}, std::move(properties));
}

}  // namespace NmToolkit
