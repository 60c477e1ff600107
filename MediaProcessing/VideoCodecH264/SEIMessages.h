// Parsed H.264 supplemental enhancement information (H.264 annex D). The conventions of ParsedUnits.h apply.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/VideoCodecH264/ParsedUnits.h"

namespace NmMediaProcessing {

// The payload types that the parser reads.
struct SmH264SEIType {
    enum : std::uint32_t { BufferingPeriod = 0, PicTiming = 1, UserDataUnregistered = 5, RecoveryPoint = 6 };
};

// The base of all messages. It also represents a message whose payload was skipped.
class CmH264SupplementalEnhancementInformationMessage {
public:
    virtual ~CmH264SupplementalEnhancementInformationMessage() = default;

    virtual void Reset() { *this = {}; }
    virtual void Dump(std::ostream& text) const;
    // Reads the block of the derived class. The SEI unit reads the type and size that precede it.
    virtual void Load(std::istream&) {}
    bool Equals(const CmH264SupplementalEnhancementInformationMessage& other) const;

    std::uint32_t payloadType = 0;
    std::uint64_t payloadSize = 0;
};

// If the SPS has both kinds of HRD parameters, the lists hold the values of the VCL HRD.
class CmH264SEIMessageBufferingPeriod final : public CmH264SupplementalEnhancementInformationMessage {
public:
    void Reset() override { *this = {}; }
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint32_t seq_parameter_set_id = SmH264Unset::Field;
    std::vector<std::uint32_t> initial_cpb_removal_delay;
    std::vector<std::uint32_t> initial_cpb_removal_delay_offset;
};

struct SmH264ClockTimestamp {
    std::uint32_t ct_type = 0;
    bool nuit_field_based_flag = false;
    std::uint32_t counting_type = 0;
    bool full_timestamp_flag = false;
    bool discontinuity_flag = false;
    bool cnt_dropped_flag = false;
    std::uint32_t n_frames = 0;
    std::uint32_t seconds_value = 0;
    std::uint32_t minutes_value = 0;
    std::uint32_t hours_value = 0;
    bool seconds_flag = false;
    bool minutes_flag = false;
    bool hours_flag = false;
    std::int32_t time_offset = 0;
};

class CmH264SEIMessagePicTiming final : public CmH264SupplementalEnhancementInformationMessage {
public:
    void Reset() override { *this = {}; }
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;
    // NumClockTS of H.264 table D-1.
    std::uint64_t GetClockTimestampCount() const {
        constexpr std::array<std::uint8_t, 9> counts{1, 1, 1, 2, 2, 3, 3, 2, 3};
        return pic_struct < counts.size() ? counts[pic_struct] : 0;
    }

    std::uint32_t cpb_removal_delay = 0;
    std::uint32_t dpb_output_delay = 0;
    std::uint32_t pic_struct = 0;
    std::vector<bool> clock_timestamp_flag;
    bool CpbDpbDelaysPresentFlag = false;
    bool pic_struct_present_flag = false;
    std::vector<SmH264ClockTimestamp> clockTimestamps;
};

class CmH264SEIMessageUserDataUnregistered final : public CmH264SupplementalEnhancementInformationMessage {
public:
    void Reset() override { *this = {}; }
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::array<std::uint8_t, 16> uuid_iso_iec_11578{};
    std::vector<std::uint8_t> user_data_payload_byte;
};

class CmH264SEIMessageRecoveryPoint final : public CmH264SupplementalEnhancementInformationMessage {
public:
    void Reset() override { *this = {}; }
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint32_t recovery_frame_cnt = 0;
    bool exact_match_flag = false;
    bool broken_link_flag = false;
    std::uint32_t changing_slice_group_idc = 0;
};

class CmParsedVideoStreamUnitH264SupplementalEnhancementInformation final : public CmParsedVideoStreamUnitH264 {
public:
    void Reset() override {}
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::vector<std::unique_ptr<CmH264SupplementalEnhancementInformationMessage>> messages;
};

}  // namespace NmMediaProcessing
