// Supplemental enhancement information (H.264 sections 7.3.2.3 and D.1).
#include <utility>

#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264Implementation.h"

namespace NmMediaProcessing {

// Splits an SEI unit into its messages and reads each payload by type into a message object of its
// own. For each message the type and size come first, then the payload, then the bits up to the
// next byte boundary, until no data remains before the limit. A null message from the payload
// parser ends the unit with false, while damaged input is reported by exceptions. Buffering period
// messages choose the active SPS, whose VUI and HRD fields set the bit widths used to read these
// and later picture timing messages, so the order of the messages matters.
bool CmVideoParserH264Implementation::ParseSEIRBSP(CmParsedVideoStreamUnitH264SupplementalEnhancementInformation& sei,
                                                   Result& result) {
    do {
        const auto type = static_cast<std::uint32_t>(ReadSEINumber());
        const std::uint64_t size = ReadSEINumber();
        std::unique_ptr<Message> message = ParseSEIPayload(type, size, result);
        if (!message) return false;
        while (!IsByteAligned()) ReadBit();
        message->payloadType = type;
        message->payloadSize = size;
        sei.messages.push_back(std::move(message));
    } while (GetBitsBeforeLimit() > 0);
    return true;
}

// A payload type or size is the sum of its bytes, and every byte except the last is 0xFF.
std::uint64_t CmVideoParserH264Implementation::ReadSEINumber() {
    // The bytes FF 05 give 255 + 5 = 260. A size of exactly 255 needs a second byte of 0.
    for (std::uint64_t sum = 0;;) {
        const std::uint32_t byte = ReadBits(8);
        sum += byte;
        if (byte != 0xFF) return sum;
    }
}

auto CmVideoParserH264Implementation::ParseSEIPayload(std::uint32_t type, std::uint64_t size, Result& result)
    -> std::unique_ptr<Message> {
    // A payload may continue after the fields that this parser knows. A size beyond the unit is ignored.
    const auto skipRest = [this, size, start = CmReaderUtility(*this)](std::unique_ptr<Message> message) {
        CmReaderUtility end = start;
        // If the unit holds fewer bits than the size claims, the reader stays where the known
        // fields ended.
        if (end.GetBitsBeforeLimit() < static_cast<std::int64_t>(8 * size)) return message;
        end.SkipBits(8 * size);
        // Fewer bits left means further ahead, so the reader only ever moves forward. If 20 bits
        // of a 4-byte payload were read, it skips the other 12. If the fields ran past the stated
        // size, it stays put.
        if (end.GetBitsBeforeLimit() < GetBitsBeforeLimit()) static_cast<CmReaderUtility&>(*this) = end;
        return message;
    };
    switch (type) {
        case SmH264SEIType::BufferingPeriod:
            return skipRest(ParseSEIMessageBufferingPeriod());
        case SmH264SEIType::PicTiming:
            // The timing of the first picture precedes the slice that activates the SPS needed to read it.
            if (mOptions.checkLevel == SmH264CheckLevel::Tolerant && !mState.HasActiveSPS()) break;
            return skipRest(ParseSEIMessagePicTiming());
        case SmH264SEIType::UserDataUnregistered:
            // This payload consumes exactly `size` bytes itself, so skipRest is not needed.
            return ParseSEIMsgDataUnregistered(size, result);
        case SmH264SEIType::RecoveryPoint:
            return skipRest(ParseSEIMessageRecoveryPoint());
        default:
            if (mOptions.checkLevel == SmH264CheckLevel::Strict)
                NM_THROW(CmVideoParserError, "A SEI contains an unsupported payload type",
                         CmVideoParserErrorCode::IllegalValue);
    }
    // Reached by unknown types below the strict level and by picture timing without an active SPS.
    // The caller gets a plain message that records just the type and size, and the result is
    // marked as deviating.
    SkipBits(8 * size);
    result.toleratedDeviation = true;
    return std::make_unique<Message>();
}

auto CmVideoParserH264Implementation::ParseSEIMessageBufferingPeriod() -> std::unique_ptr<Message> {
    auto message = std::make_unique<CmH264SEIMessageBufferingPeriod>();
    message->seq_parameter_set_id = ReadUE();
    // The SPS must be activated before the delays are read, because their number and width come
    // from its HRD parameters.
    mState.SetActiveSPS(message->seq_parameter_set_id, SmH264UnitType::SEI);
    const auto readDelays = [&](const SmH264HrdParameters& hrd) {
        // Both HRD blocks may be present, and the bits of both must be consumed. The lists are
        // cleared for each, so the VCL delays replace the NAL delays and the message keeps only
        // the last set.
        message->initial_cpb_removal_delay.clear();
        message->initial_cpb_removal_delay_offset.clear();
        // A stored length of 23 means delays of 24 bits.
        const std::uint32_t width = hrd.initial_cpb_removal_delay_length_minus1 + 1;
        for (std::uint64_t i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
            message->initial_cpb_removal_delay.push_back(ReadBits(width));
            message->initial_cpb_removal_delay_offset.push_back(ReadBits(width));
        }
    };
    const SmH264VuiParameters& vui = mState.GetActiveSPS().vui;
    if (vui.nal_hrd_parameters_present_flag) readDelays(vui.nalHrd);
    if (vui.vcl_hrd_parameters_present_flag) readDelays(vui.vclHrd);
    return message;
}

auto CmVideoParserH264Implementation::ParseSEIMessagePicTiming() -> std::unique_ptr<Message> {
    const Sps& sps = mState.GetActiveSPS();
    // ParseFinalVui clears this flag when it drops a VUI that was cut short, so such an SPS is
    // refused here as well.
    if (!sps.vui_parameters_present_flag)
        NM_THROW(CmVideoParserError, "VUI parameters are not present in the active SPS even though they must be",
                 CmVideoParserErrorCode::IllegalValue);
    const SmH264VuiParameters& vui = sps.vui;
    // The NAL parameters take precedence if both blocks are present. If neither is, hrd refers to
    // the initial values of vclHrd, and only its time_offset_length is used.
    const SmH264HrdParameters& hrd = vui.nal_hrd_parameters_present_flag ? vui.nalHrd : vui.vclHrd;
    auto message = std::make_unique<CmH264SEIMessagePicTiming>();
    message->CpbDpbDelaysPresentFlag = vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag;
    message->pic_struct_present_flag = vui.pic_struct_present_flag;
    // With neither delays nor a picture structure the message would be empty. While ranges are
    // checked, the null result makes ParseSEIRBSP return false.
    if (!message->CpbDpbDelaysPresentFlag && !message->pic_struct_present_flag && ChecksRanges()) return nullptr;
    if (message->CpbDpbDelaysPresentFlag) {
        message->cpb_removal_delay = ReadBits(hrd.cpb_removal_delay_length_minus1 + 1);
        message->dpb_output_delay = ReadBits(hrd.dpb_output_delay_length_minus1 + 1);
    }
    if (!message->pic_struct_present_flag) return message;
    message->pic_struct = ReadBits(4);
    // The number of timestamps follows from pic_struct, which therefore has to be read first.
    message->clockTimestamps.resize(message->GetClockTimestampCount());
    for (SmH264ClockTimestamp& timestamp : message->clockTimestamps) {
        // There is one flag for each timestamp, at the same index. An entry whose flag is false
        // keeps its initial values.
        message->clock_timestamp_flag.push_back(ReadBit());
        if (message->clock_timestamp_flag.back()) ParseClockTimestamp(timestamp, hrd.time_offset_length);
    }
    return message;
}

void CmVideoParserH264Implementation::ParseClockTimestamp(SmH264ClockTimestamp& timestamp,
                                                          std::uint32_t timeOffsetLength) {
    timestamp.ct_type = ReadBits(2);
    timestamp.nuit_field_based_flag = ReadBit();
    timestamp.counting_type = ReadBits(5);
    timestamp.full_timestamp_flag = ReadBit();
    timestamp.discontinuity_flag = ReadBit();
    timestamp.cnt_dropped_flag = ReadBit();
    timestamp.n_frames = ReadBits(8);
    if (timestamp.full_timestamp_flag) {
        timestamp.seconds_value = ReadBits(6);
        timestamp.minutes_value = ReadBits(6);
        timestamp.hours_value = ReadBits(5);
    } else {
        // In the short form each unit depends on the one below it: minutes can follow only if
        // seconds are present, and hours only if minutes are. Flags that are not read stay false
        // and end the chain.
        timestamp.seconds_flag = ReadBit();
        if (timestamp.seconds_flag) {
            timestamp.seconds_value = ReadBits(6);
            timestamp.minutes_flag = ReadBit();
        }
        if (timestamp.minutes_flag) {
            timestamp.minutes_value = ReadBits(6);
            timestamp.hours_flag = ReadBit();
        }
        if (timestamp.hours_flag) timestamp.hours_value = ReadBits(5);
    }
    // This return also keeps the shift below 32, since shifting a 32-bit value by its full width
    // is undefined.
    if (timeOffsetLength == 0) return;
    // Shifting up and back down extends the sign.
    const std::uint32_t unusedBits = 32 - timeOffsetLength;
    // With a length of 5, the bits 11111 move up by 27 to F8000000 and come back down as -1, while
    // 01111 gives 15.
    timestamp.time_offset = static_cast<std::int32_t>(ReadBits(timeOffsetLength) << unusedBits) >> unusedBits;
}

auto CmVideoParserH264Implementation::ParseSEIMsgDataUnregistered(std::uint64_t size, Result& result)
    -> std::unique_ptr<Message> {
    auto message = std::make_unique<CmH264SEIMessageUserDataUnregistered>();
    auto& uuid = message->uuid_iso_iec_11578;
    auto& payload = message->user_data_payload_byte;
    // The size includes the UUID at the start, so a smaller one cannot be valid, and the
    // subtraction below would wrap around.
    if (size < uuid.size())
        NM_THROW(CmVideoParserError, "Payload size for User data unregistered SEI is incorrect",
                 CmVideoParserErrorCode::IllegalValue);
    // The size comes straight from the stream, so the bits are demanded before it determines how
    // much memory the payload takes.
    RequireBits(8 * size);
    payload.resize(size - uuid.size());
    for (std::uint8_t& byte : uuid) byte = static_cast<std::uint8_t>(ReadBits(8));
    for (std::uint8_t& byte : payload) byte = static_cast<std::uint8_t>(ReadBits(8));
    result.hasUserData = true;
    // Only the first such message of a result is extracted, as the UUID followed by its data.
    // hasUserData is set even if extraction is switched off.
    if (mOptions.extractUserData && !result.userData) {
        result.userData.emplace(uuid.begin(), uuid.end());
        result.userData->insert(result.userData->end(), payload.begin(), payload.end());
    }
    return message;
}

auto CmVideoParserH264Implementation::ParseSEIMessageRecoveryPoint() -> std::unique_ptr<Message> {
    auto message = std::make_unique<CmH264SEIMessageRecoveryPoint>();
    message->recovery_frame_cnt = ReadUE();
    message->exact_match_flag = ReadBit();
    message->broken_link_flag = ReadBit();
    message->changing_slice_group_idc = ReadBits(2);
    return message;
}

}  // namespace NmMediaProcessing
