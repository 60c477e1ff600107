/*
 * Decides for each record in playback whether it is delivered as it is or decoded to PCM.
 * ReadSettings turns a list of codec names into a set, and Fetch looks up the codec of a record's
 * first packet there before it hands the record on for decoding. The set only grows, so a codec
 * that once passes goes on passing.
 */
#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Processing/Audio/AudioDecoder.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

constexpr std::pair<const char*, std::uint32_t> CodecNames[] = {
    {"PCM", SmAudioCodec::PCM},
    {"PCM_LAW", SmAudioCodec::G711},
    {"G711", SmAudioCodec::G711},
    {"G721", SmAudioCodec::G721},
    {"G722", SmAudioCodec::G722},
    {"G722_1", SmAudioCodec::G722_1},
    {"G723", SmAudioCodec::G723},
    {"G723_1", SmAudioCodec::G723_1},
    {"G726", SmAudioCodec::G726},
    {"G727", SmAudioCodec::G727},
    {"G728", SmAudioCodec::G728},
    {"G729", SmAudioCodec::G729},
    {"MPEG1", SmAudioCodec::MPEG1},
    {"MPEG2_AAC", SmAudioCodec::MPEG2AAC},
    {"MPEG4_AAC", SmAudioCodec::MPEG4AAC},
    {"DOLBY_AC3", SmAudioCodec::AC3},
    {"DTS", SmAudioCodec::DTS},
};

std::uint32_t FindCodec(std::string_view name) {
    for (const auto& [known, codec] : CodecNames)
        if (NmCommon::EqualsNoCase(name, known)) return codec;
    throw CmNotSupportedError<ImNotSupportedError::Codec>(
        std::string(name), "Unknown audio codec in 'pass_format' of the stage 'conditional_audio_decoder'.");
}

}  // namespace

CmCommit CmConditionalAudioDecoder::ReadSettings() {
    const std::string list = Settings().GetStringValue("pass_format", "*");
    std::set<std::uint32_t> codecs;
    // The value "*" skips the loop and leaves the set empty, which ShouldDecode takes as decoding
    // everything. An empty name is looked up too and throws: "G711," gives "G711" and then, with
    // begin at 5, "".
    for (std::size_t begin = 0, end = 0; list != "*" && begin <= list.size(); begin = end + 1) {
        end = std::min(list.find(',', begin), list.size());
        codecs.insert(FindCodec(std::string_view(list).substr(begin, end - begin)));
    }
    // Both this list and the base's settings are read before the commit runs, so a mistake in
    // either throws while the stage still has its old settings.
    return [this, base = CmAudioDecoder::ReadSettings(), codecs]() mutable {
        base();
        mPassingCodecs.merge(codecs);
    };
}

bool CmConditionalAudioDecoder::ShouldDecode(const ImData& item) const {
    using CmReadError = CmStreamError<ImStreamError::Read>;
    // Without passing codecs the item is not examined, so the errors below cannot occur.
    if (mPassingCodecs.empty()) return true;
    if (dynamic_cast<const ImMediaData*>(&item) == nullptr)
        throw CmReadError(NM_LOCATION + "Media data received is not ImMediaData");
    const auto packets = GetPackets(item);
    if (packets.empty()) throw CmReadError(NM_LOCATION + "Media data vector received is empty");
    return !mPassingCodecs.contains(CmRawAudioByteDataAccess(ViewPacket(*packets.front()), nullptr).codec);
}

std::uint32_t CmConditionalAudioDecoder::Fetch(CmDataPtr& item) {
    const std::uint32_t status = FetchFromSource(item);
    // The status is tested first, because a fetch that fails need not leave an item to look at.
    return status == StatusSuccess && ShouldDecode(*item) ? ProcessItem(item) : status;
}

}  // namespace NmToolkit
