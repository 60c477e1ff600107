#include "Toolkits/Export/MatroskaExport/AudioSource.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Export/Matroska/AACBlocks.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

void WriteAudioTrackEntry(CmMatroskaEmitter& emitter, const SmAudioTrackEntry& entry) {
    emitter.BeginTrackEntry();
    emitter.WriteTrackNumber(entry.number);
    emitter.WriteTrackUID("track-" + std::to_string(entry.identifier));
    emitter.WriteTrackType(SmTrackType::Audio);
    emitter.WriteFlagDefault(entry.isDefault ? 1 : 0);
    emitter.WriteFlagLacing(0);
    emitter.WriteCodecID(entry.codec == SmAudioCodec::MPEG4AAC   ? "A_AAC/MPEG4/LC"
                         : entry.codec == SmAudioCodec::MPEG2AAC ? "A_AAC/MPEG2/LC"
                                                                 : "A_PCM/INT/LIT");
    emitter.BeginAudio();
    emitter.WriteSamplingFrequency(static_cast<double>(entry.format.samplingRate));
    emitter.WriteChannels(entry.format.channels);
    emitter.WriteBitDepth(entry.format.bitsPerSample);
    emitter.EndElement();
    emitter.EndElement();
}

bool CmAudioSource::Probe(ImSourceConsumer::SmSearch search) {
    const SmOpenSource probe = mConsumer->OpenSource(mDescription, SmMedia::Audio, search);
    if (!probe.item) return false;
    const ImMediaData& packet = *GetMediaPackets(*probe.item).front();
    const CmGenericByteData bytes(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
    const CmRawAudioByteDataAccess audio(bytes, nullptr);
    if (!audio.IsValid()) return false;
    mEntry.codec = audio.codec;
    mEntry.format = {audio.numberOfChannels, audio.sampleRate, audio.bitsPerSample};
    return mEntry.format.IsComplete();
}

bool CmAudioSource::IsCopied() const {
    return mEntry.codec == SmAudioCodec::MPEG2AAC || mEntry.codec == SmAudioCodec::MPEG4AAC;
}

SmOpenSource CmAudioSource::Open() {
    const SmRawAudioFormat& format = mEntry.format;
    mTranscoder.reset();
    if (!IsCopied())
        mTranscoder = std::make_shared<CmGenericAudioTranscoder>(CmPCMEncoderParameters(
            static_cast<std::uint32_t>(format.channels), static_cast<std::uint32_t>(format.samplingRate),
            static_cast<std::uint32_t>(format.bitsPerSample), /*outputBufferSize=*/0, /*frameDuration=*/{}));
    return mConsumer->OpenSource(mDescription, SmMedia::Audio);
}

void CmAudioSource::WriteItem(CmMatroskaSegment& segment, const ImData& item, std::int64_t fileBegin) {
    std::vector<SmBlock> blocks;
    std::deque<CmGenericAudioStreamDataPacket> decoded;
    for (const ImMediaData* packet : GetMediaPackets(item)) {
        const std::int64_t time = packet->GetBeginTimeStamp() - fileBegin;
        if (time < 0) continue;
        if (IsCopied()) {
            AppendAACBlocks(GetPayload(*packet), time, blocks);
            continue;
        }
        const CmGenericAudioStreamDataPacket coded(packet->GetDataPointer(), packet->GetDataSize(),
                                                   SmAttach::OneThread);
        bool more = false;  // This stays false, because the parameters set no limit on a packet.
        try {
            mTranscoder->Transcode(coded, decoded.emplace_back(/*releaseOnDestruction=*/true), more);
        } catch (const NmError::CmError&) {
            continue;
        }
        const CmByteSpan samples(decoded.back().GetPayload(), decoded.back().GetPayloadLength());
        if (!samples.empty()) blocks.push_back({.time = time, .bytes = {{samples}}});
    }
    segment.WriteBlocks(mEntry.number, blocks);
}

}  // namespace NmToolkit
