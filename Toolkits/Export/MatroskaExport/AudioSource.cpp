/*
 * Reads the audio of a recording and writes it as blocks of one Matroska track. Probe takes the
 * codec and format from the first packet it finds, and these decide the track entry and how
 * WriteItem treats each later packet. AAC packets that match the entry are copied, other packets
 * of an AAC track are encoded to its format, and any other codec becomes PCM. Open must come
 * before the first WriteItem of a pass, because it clears the transcoder and the end of the copied
 * sound, which last from item to item.
 */
#include "Toolkits/Export/MatroskaExport/AudioSource.h"

#include <algorithm>
#include <deque>
#include <iterator>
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
    // Sound that is not AAC is written as PCM, which is also what GetTranscoder asks for.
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

// An invalid packet yields an empty sound, which callers recognize by its incomplete format.
CmAudioSource::SmSound CmAudioSource::Examine(const ImMediaData& packet) {
    const CmGenericByteData bytes(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
    const CmRawAudioByteDataAccess audio(bytes, nullptr);
    if (!audio.IsValid()) return {};
    return {audio.codec, {audio.numberOfChannels, audio.sampleRate, audio.bitsPerSample}};
}

bool CmAudioSource::Probe(ImSourceConsumer::SmSearch search) {
    const SmOpenSource probe = mConsumer->OpenSource(mDescription, SmMedia::Audio, search);
    if (!probe.item) return false;
    const SmSound sound = Examine(*GetMediaPackets(*probe.item).front());
    if (!sound.format.IsComplete()) return false;
    mEntry.codec = sound.codec;
    // The entry changes only after a complete format was found, so a failed probe leaves it as it
    // was.
    mEntry.format = sound.format;
    return true;
}

bool CmAudioSource::IsAAC() const {
    return mEntry.codec == SmAudioCodec::MPEG2AAC || mEntry.codec == SmAudioCodec::MPEG4AAC;
}

bool CmAudioSource::IsCopied(const ImMediaData& packet) const {
    if (!IsAAC()) return false;
    const SmSound sound = Examine(packet);
    // In an AAC track, a packet whose format cannot be read is copied too. Only a known, different
    // codec or format leads to transcoding.
    return !sound.format.IsComplete() || (sound.codec == mEntry.codec && sound.format == mEntry.format);
}

SmOpenSource CmAudioSource::Open() {
    mTranscoder.reset();
    // With -1, blocks at time 0 and later pass the check in WriteItem, and earlier ones do not.
    mCopiedEnd = -1;
    if (!IsAAC()) GetTranscoder();  // It refuses a format that cannot be written.
    return mConsumer->OpenSource(mDescription, SmMedia::Audio);
}

// The transcoder is created on first use and kept, as an encoder carries samples from one packet
// to the next.
CmGenericAudioTranscoder& CmAudioSource::GetTranscoder() {
    if (!mTranscoder)
        mTranscoder = std::make_shared<CmGenericAudioTranscoder>(CmCodecEncoderParameters(
            IsAAC() ? mEntry.codec : std::uint32_t{SmAudioCodec::PCM}, /*codecParameter=*/0,
            static_cast<std::uint32_t>(mEntry.format.channels), static_cast<std::uint32_t>(mEntry.format.samplingRate),
            static_cast<std::uint32_t>(mEntry.format.bitsPerSample)));
    return *mTranscoder;
}

void CmAudioSource::WriteItem(CmMatroskaSegment& segment, const ImData& item, std::int64_t fileBegin) {
    constexpr std::int64_t heldSamples = 3 * 1024;  // An AAC encoder delivers a frame when it has those up to there.
    std::vector<SmBlock> blocks;
    // Blocks point to the sound of these packets until WriteBlocks has run. A deque leaves its
    // elements in place when it grows, where a vector would move them.
    std::deque<CmGenericAudioStreamDataPacket> transcoded;
    for (const ImMediaData* packet : GetMediaPackets(item)) {
        const std::int64_t time = packet->GetBeginTimeStamp() - fileBegin;
        if (time < 0) continue;
        if (IsCopied(*packet)) {
            AppendAACBlocks(GetPayload(*packet), time, blocks);
            if (!blocks.empty()) mCopiedEnd = blocks.back().time;
            mTranscoder.reset();  // What it holds would follow too late.
            continue;
        }
        const CmGenericAudioStreamDataPacket coded(packet->GetDataPointer(), packet->GetDataSize(),
                                                   SmAttach::OneThread);
        bool more = false;  // This stays false, because the parameters set no limit on a packet.
        try {
            GetTranscoder().Transcode(coded, transcoded.emplace_back(/*releaseOnDestruction=*/true), more);
        } catch (const NmError::CmError&) {
            // A packet that fails is left out, and the rest of the item is still written.
            continue;
        }
        const CmByteSpan sound(transcoded.back().GetPayload(), transcoded.back().GetPayloadLength());
        // The encoder may still be collecting samples for a frame.
        if (sound.empty()) continue;
        if (!IsAAC()) {
            blocks.push_back({.time = time, .bytes = {{sound}}});
            continue;
        }
        std::vector<SmBlock> encoded;  // It begins with silence from before the first packet.
        // The delivered sound is older than the packet that released it. At 48000 Hz, 3072 samples
        // are 64 ms, so a packet at 1000 yields blocks from 936 on.
        AppendAACBlocks(sound, time - heldSamples * 1000 / static_cast<std::int64_t>(mEntry.format.samplingRate),
                        encoded);
        // This drops what lies before the file's begin, such as a block at -64, and what the
        // copied blocks already cover, so that no sound is written twice.
        std::ranges::copy_if(encoded, std::back_inserter(blocks),
                             [this](const SmBlock& block) { return block.time > mCopiedEnd; });
    }
    segment.WriteBlocks(mEntry.number, blocks);
}

}  // namespace NmToolkit
