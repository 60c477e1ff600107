// The stage "conditional_video_decoder". Video that meets the pass conditions is delivered as it came from the source;
// the rest is decoded as by "video_decoder".
//
// Live, each key frame decides for its group. In playback, a record that passes is one position, and every picture of
// any other record is one. A record that continues a group passes only if the group has passed so far, because its
// pictures could not be decoded otherwise. In both modes an item is tested for masks immediately before it is delivered
// coded.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "Toolkits/Processing/Video/PassConditions.h"
#include "Toolkits/Processing/Video/VideoDecoder.h"

namespace NmToolkit {

class CmConditionalVideoDecoder : public CmVideoDecoder {
public:
    using CmVideoDecoder::CmVideoDecoder;

private:
    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    CmCommit ReadSettings() override;
    std::optional<std::string> FindMaskingValue(const std::string& setting, const std::string& value) override;
    bool Seek(std::int64_t time, MoveToMode mode) override;
    void LeaveRecording() override;
    std::optional<std::int64_t> GetPosition() const override;
    std::uint32_t Fetch(CmDataPtr& item) override;
    void ResetLive() override;
    SmLiveRoute ChooseRoute(const ImData& item) override;

    // Records of one group of pictures, by their begin times, that all pass or all fail.
    struct SmTested {
        std::int64_t begin, end;
        bool passes;
    };

    // Like CmCache::Read, but an export may have to fail if the source finds a record and does not deliver it.
    CmRecordPtr ReadRecord(std::int64_t time, MoveToMode mode);
    bool Passes(const CmRecordPtr& record);
    const SmTested* FindTested(std::int64_t time) const;
    SmTested TestWithItsGroup(const ImData& record);
    // Returns true for a damaged key frame, the last one up to that time, of which only the parameter sets are left.
    // Players would fill the pictures of its group with what they have shown before.
    bool HasLostItsPicture(const NmMediaProcessing::CmGenericByteData& keyFrame, std::int64_t time);
    // Like ShowImageAt, for the pictures of one record.
    bool ShowImageIn(const ImData& record, std::int64_t time, MoveToMode mode);

    CmPassConditions mConditions;
    // Whoever asks for a format is going to play the groups that pass, as in a film. Anybody else gets even damaged
    // video as it was stored, or signatures could not be verified.
    bool mMustHavePicture = false;
    SmLiveRoute mRoute = SmLiveRoute::Decode;    // Applies to the current live group.
    std::optional<std::int64_t> mPassingRecord;  // Its begin time, if the position is a record that passes.
    // The latest results, apart from the records' own masks. Every move tests its record again, and the test may have
    // to decode.
    std::deque<SmTested> mTested;
};

}  // namespace NmToolkit
