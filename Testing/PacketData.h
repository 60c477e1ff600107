// Packets that a test passes to a recorder or a sink, as a host sees them. Link toolkit::TestClips.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <cstdint>
#include <optional>
#include <string>

#include "Testing/Clips.h"

namespace NmTesting {

class CmHasMotion final : public NmToolkit::ImBooleanProperty {
public:
    // The constructor is explicit, so a plain bool does not turn into a property by accident.
    explicit CmHasMotion(bool value) : mValue(value) {}
    bool GetValue() const override { return mValue; }
    NmToolkit::ImProperty* Clone() const override { return new CmHasMotion(*this); }
    // Size and data describe the member itself, so the bytes are valid only as long as this
    // object.
    std::uint64_t GetSize() const override { return sizeof mValue; }
    const std::uint8_t* GetData() const override { return reinterpret_cast<const std::uint8_t*>(&mValue); }

private:
    const bool mValue;
};

class CmPacketData final : public NmToolkit::ImMediaData {
public:
    // Sound has no property Has_Motion.
    CmPacketData(const SmClipPacket& packet, std::optional<bool> hasMotion = {}) : mPacket(packet) {
        // The const member of CmHasMotion rules out assignment, so the value is built in place.
        if (hasMotion) mHasMotion.emplace(*hasMotion);
    }
    std::int64_t GetBeginTimeStamp() const override { return mPacket.time; }
    std::int64_t GetEndTimeStamp() const override { return mPacket.time; }
    std::uint64_t GetDataSize() const override { return mPacket.bytes.size(); }
    const std::uint8_t* GetDataPointer() const override { return mPacket.bytes.data(); }
    const NmToolkit::ImProperty* GetProperty(const std::string& name) const override {
        // The result points into this object and must not be deleted. It is null for other names
        // and for packets made without a value.
        return name == NmToolkit::PropertyKeys::HasMotion && mHasMotion ? &*mHasMotion : nullptr;
    }
    NmToolkit::ImData* Clone() const override { return new CmPacketData(*this); }
    // The body is the payload alone, while GetDataSize and GetDataPointer cover everything in
    // bytes.
    std::uint64_t GetMediaBodySize() const override { return mPacket.GetPayload().size(); }
    const std::uint8_t* GetMediaBodyPointer() const override { return mPacket.GetPayload().data(); }

private:
    const SmClipPacket mPacket;
    std::optional<CmHasMotion> mHasMotion;
};

}  // namespace NmTesting
