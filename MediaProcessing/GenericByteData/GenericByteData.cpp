#include "MediaProcessing/GenericByteData/GenericByteData.h"

#include <cstring>
#include <utility>

#include "MediaProcessing/GenericByteData/PacketFields.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

CmGenericByteData::CmGenericByteData(std::unique_ptr<std::uint8_t[]> data, std::uint64_t size) {
    if (!Attach(data.get(), size, SmAttach::Borrow)) return;
    (void)data.release();
    mBuffer.isOwner = mBuffer.releaseOnDestruction = true;
}

CmGenericByteData::CmGenericByteData(const CmGenericByteData& other)
    : CmGenericByteDataOS(), mBuffer(other.DeepCopy()), mNotes(other.GetNotes()) {}

CmGenericByteData& CmGenericByteData::operator=(const CmGenericByteData& other) {
    if (this == &other) return *this;
    const SmBuffer copy = other.DeepCopy();  // Never hold both locks: another thread may run b = a.
    CmSharedNotes notes = other.GetNotes();
    const CmLock lock(*this);
    Release();
    mBuffer = copy;
    mNotes = std::move(notes);
    return *this;
}

CmGenericByteData::~CmGenericByteData() {
    if (mBuffer.releaseOnDestruction) Release();
}

CmGenericByteData::SmBuffer CmGenericByteData::DeepCopy() const {
    const CmLock lock(*this);
    SmBuffer copy;
    if (mBuffer.data == nullptr || mBuffer.Length() == 0) return copy;
    copy.data = new std::uint8_t[mBuffer.Length()];
    std::memcpy(copy.data, mBuffer.data, mBuffer.Length());
    copy.headerLength = mBuffer.headerLength;
    copy.payloadLength = mBuffer.payloadLength;
    copy.releaseOnDestruction = true;
    return copy;
}

void CmGenericByteData::Release() {
    if (mBuffer.isOwner) delete[] mBuffer.data;
    mBuffer.data = nullptr;
    mBuffer.headerLength = mBuffer.payloadLength = 0;
}

void CmGenericByteData::Split(std::uint64_t headerLength) {
    mBuffer.payloadLength = mBuffer.Length() - headerLength;
    mBuffer.headerLength = headerLength;
}

bool CmGenericByteData::Attach(const void* data, std::uint64_t size, SmAttach how) {
    mOneThread = how == SmAttach::OneThread;
    if (data == nullptr || size < SmPacketLength::SmallestHeader) return false;
    mBuffer.data = static_cast<std::uint8_t*>(const_cast<void*>(data));
    mBuffer.payloadLength = size;
    mBuffer.isOwner = false;
    const std::uint32_t dataType = ReadDataType();
    const std::uint64_t headerLength = GetHeaderLength(dataType);
    std::uint64_t length = size;
    if (headerLength >= SmPacketLength::SmallestHeader && headerLength <= size) {
        const std::uint64_t told = ReadPacketLength(dataType);
        if (told != 0) length = told;
    }
    if (headerLength >= length || length > size) {
        mBuffer.data = nullptr;
        mBuffer.payloadLength = 0;
        return false;
    }
    mBuffer.payloadLength = length;
    Split(headerLength);
    return true;
}

bool CmGenericByteData::Allocate(std::uint64_t payloadLength) {
    const CmLock lock(*this);
    if (payloadLength == 0 || !CanAllocate()) return false;
    // Empty the packet before asking for the header length, which would otherwise include the extension of the current
    // packet.
    const SmBuffer held = mBuffer;
    mBuffer.data = nullptr;
    mBuffer.headerLength = mBuffer.payloadLength = 0;
    const std::uint32_t dataType = GetDefaultDataType();
    const std::uint64_t headerLength = GetHeaderLength(dataType);
    if (payloadLength > SmPacketLength::Largest - headerLength) {
        mBuffer = held;
        return false;
    }
    if (held.isOwner) delete[] held.data;

    mBuffer.data = new std::uint8_t[headerLength + payloadLength];
    mBuffer.isOwner = true;
    mBuffer.headerLength = headerLength;
    mBuffer.payloadLength = payloadLength;
    std::memset(mBuffer.data, 0, headerLength);
    WriteUInt16(SmPacketOffset::Type, static_cast<std::uint16_t>(dataType));
    WriteLengthField(static_cast<std::uint32_t>(mBuffer.Length()));
    return true;
}

bool CmGenericByteData::Clear() {
    const CmLock lock(*this);
    Release();
    mNotes.reset();
    return true;
}

void CmGenericByteData::SetNotes(CmSharedNotes notes) {
    const CmLock lock(*this);
    mNotes = std::move(notes);
}

CmSharedNotes CmGenericByteData::GetNotes() const {
    const CmLock lock(*this);
    return mNotes;
}

bool CmGenericByteData::SetPayload(const std::uint8_t* data, std::uint64_t length) {
    const CmLock lock(*this);
    if (mBuffer.data == nullptr || data == nullptr || length > mBuffer.payloadLength) return false;
    if (data == mBuffer.data) return mBuffer.headerLength == 0 && length == mBuffer.payloadLength;
    std::memcpy(mBuffer.data + mBuffer.headerLength, data, length);
    return true;
}

bool CmGenericByteData::SetDataType(std::uint32_t dataType) {
    const CmLock lock(*this);
    if (mBuffer.data == nullptr || mBuffer.headerLength < SmPacketLength::SmallestHeader || !IsValidDataType(dataType))
        return false;
    const std::uint64_t headerLength = GetHeaderLength(dataType);
    if (headerLength < SmPacketLength::SmallestHeader || headerLength > mBuffer.Length()) return false;
    Split(headerLength);
    return WriteUInt16(SmPacketOffset::Type, static_cast<std::uint16_t>(dataType));
}

void CmGenericByteData::SetReleaseOnDestruction(bool release) {
    const CmLock lock(*this);
    mBuffer.releaseOnDestruction = release;
}

bool CmGenericByteData::GetReleaseOnDestruction() const {
    const CmLock lock(*this);
    return mBuffer.releaseOnDestruction;
}

void CmGenericByteData::SetBufferOwner(bool owner) {
    const CmLock lock(*this);
    mBuffer.isOwner = owner;
}

bool CmGenericByteData::IsBufferOwner() const {
    const CmLock lock(*this);
    return mBuffer.isOwner;
}

std::uint8_t* CmGenericByteData::GetData() const {
    const CmLock lock(*this);
    return mBuffer.data;
}

std::uint8_t* CmGenericByteData::GetData(std::uint64_t& length, std::uint32_t& dataType) const {
    const CmLock lock(*this);
    length = mBuffer.Length();
    dataType = ReadDataType();
    return mBuffer.data;
}

std::uint64_t CmGenericByteData::GetLength() const {
    const CmLock lock(*this);
    return mBuffer.Length();
}

std::uint8_t* CmGenericByteData::GetPayload() const {
    const CmLock lock(*this);
    std::uint64_t length;
    return ReadPayload(length);
}

std::uint64_t CmGenericByteData::GetPayloadLength() const {
    const CmLock lock(*this);
    return mBuffer.payloadLength;
}

std::uint32_t CmGenericByteData::GetDataType() const {
    const CmLock lock(*this);
    return ReadDataType();
}

bool CmGenericByteData::HasValidDataType() const { return IsValidDataType(GetDataType()); }
bool CmGenericByteData::IsEmpty() const { return GetData() == nullptr; }
bool CmGenericByteData::IsBlock() const { return SmPacketType::IsBlock(GetDataType()); }
bool CmGenericByteData::IsSinglePacket() const { return SmPacketType::IsSingle(GetDataType()); }
bool CmGenericByteData::IsPlainJPEG() const { return GetDataType() == SmPacketType::PlainJPEG; }
bool CmGenericByteData::IsMultiPacket() const { return GetDataType() == SmPacketType::Multi; }

bool CmGenericByteData::IsPlainJPEGBuffer(const void* data, std::uint32_t size) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    return bytes != nullptr && size >= SmPacketLength::SmallestHeader && bytes[0] == 0xFF && bytes[1] == 0xD8;
}

std::uint64_t CmGenericByteData::NetworkToHost64(std::uint64_t value) { return SwapToNetwork(value); }

bool CmGenericByteData::IsValidDataType(std::uint32_t dataType) const {
    return SmPacketType::IsBlock(dataType) || SmPacketType::IsSingle(dataType) || dataType == SmPacketType::Multi;
}

std::uint64_t CmGenericByteData::GetHeaderLength(std::uint32_t dataType) const {
    if (dataType == SmPacketType::PlainJPEG) return 0;
    if (!SmPacketType::IsBlock(dataType)) return SmPacketLength::SmallestHeader;
    return SmPacketLength::BlockHeader + ReadUInt16(SmPacketOffset::BlockExtensionLength);
}

std::uint32_t CmGenericByteData::ReadDataType() const {
    return mBuffer.data == nullptr ? SmPacketType::Multi : ReadUInt16(SmPacketOffset::Type);
}

// Returns 0 if the packet takes up the whole buffer.
std::uint64_t CmGenericByteData::ReadPacketLength(std::uint32_t dataType) const {
    if (dataType == SmPacketType::PlainJPEG) return 0;
    if (!SmPacketType::IsBlock(dataType)) return ReadUInt32(SmPacketOffset::Length);
    return SmPacketLength::BlockHeader + ReadUInt16(SmPacketOffset::BlockExtensionLength) +
           ReadUInt32(SmPacketOffset::BlockPayloadLength);
}

void CmGenericByteData::WriteLengthField(std::uint32_t packetLength) {
    const std::uint32_t dataType = ReadDataType();
    if (dataType == SmPacketType::PlainJPEG) return;
    if (SmPacketType::IsBlock(dataType))
        WriteUInt32(SmPacketOffset::BlockPayloadLength, static_cast<std::uint32_t>(mBuffer.payloadLength));
    else
        WriteUInt32(SmPacketOffset::Length, packetLength);
}

template <class T>
T CmGenericByteData::Read(std::uint64_t offset) const {
    const std::uint64_t length = mBuffer.Length();
    if (length < sizeof(T) || offset > length - sizeof(T)) return 0;
    return ReadNumber<T>(mBuffer.data + offset);
}

template <class T>
bool CmGenericByteData::Write(std::uint64_t offset, T value) {
    if (mBuffer.headerLength < sizeof(T) || offset > mBuffer.headerLength - sizeof(T)) return false;
    value = SwapToNetwork(value);
    std::memcpy(mBuffer.data + offset, &value, sizeof(T));
    return true;
}

std::uint8_t CmGenericByteData::ReadUInt8(std::uint64_t offset) const { return Read<std::uint8_t>(offset); }
std::uint16_t CmGenericByteData::ReadUInt16(std::uint64_t offset) const { return Read<std::uint16_t>(offset); }
std::uint32_t CmGenericByteData::ReadUInt32(std::uint64_t offset) const { return Read<std::uint32_t>(offset); }
bool CmGenericByteData::WriteUInt8(std::uint64_t offset, std::uint8_t value) { return Write(offset, value); }
bool CmGenericByteData::WriteUInt16(std::uint64_t offset, std::uint16_t value) { return Write(offset, value); }
bool CmGenericByteData::WriteUInt32(std::uint64_t offset, std::uint32_t value) { return Write(offset, value); }

std::uint8_t* CmGenericByteData::ReadPayload(std::uint64_t& length) const {
    length = mBuffer.payloadLength;
    return mBuffer.data == nullptr ? nullptr : mBuffer.data + mBuffer.headerLength;
}

CmTimeStamp CmGenericByteData::ReadTimeStamp(std::uint64_t offset) const {
    return ToTimeStamp(Read<std::uint64_t>(offset));
}

bool CmGenericByteData::WriteTimeStamp(std::uint64_t offset, const CmTimeStamp& time) {
    return Write(offset, static_cast<std::uint64_t>(time.GetAsMilliseconds()));
}

bool CmGenericByteData::HasOwnHeader() const {
    return mBuffer.data != nullptr && mBuffer.headerLength >= SmPacketLength::SmallestHeader &&
           IsValidDataType(ReadDataType());
}

std::uint8_t CmGenericByteData::GetUInt8(std::uint64_t offset) const {
    const CmLock lock(*this);
    return HasOwnHeader() ? ReadUInt8(offset) : 0;
}

std::uint16_t CmGenericByteData::GetUInt16(std::uint64_t offset) const {
    const CmLock lock(*this);
    return HasOwnHeader() ? ReadUInt16(offset) : 0;
}

std::uint32_t CmGenericByteData::GetUInt32(std::uint64_t offset) const {
    const CmLock lock(*this);
    return HasOwnHeader() ? ReadUInt32(offset) : 0;
}

CmTimeStamp CmGenericByteData::GetTime(std::uint64_t offset) const {
    const CmLock lock(*this);
    return HasOwnHeader() ? ReadTimeStamp(offset) : CmTimeStamp();
}

bool CmGenericByteData::SetUInt8(std::uint64_t offset, std::uint8_t value) {
    const CmLock lock(*this);
    return HasOwnHeader() && WriteUInt8(offset, value);
}

bool CmGenericByteData::SetUInt16(std::uint64_t offset, std::uint16_t value) {
    const CmLock lock(*this);
    return HasOwnHeader() && WriteUInt16(offset, value);
}

bool CmGenericByteData::SetUInt32(std::uint64_t offset, std::uint32_t value) {
    const CmLock lock(*this);
    return HasOwnHeader() && WriteUInt32(offset, value);
}

bool CmGenericByteData::SetTime(std::uint64_t offset, const CmTimeStamp& time) {
    const CmLock lock(*this);
    return HasOwnHeader() && WriteTimeStamp(offset, time);
}

bool CmGenericByteData::SetPictureFlags(std::uint64_t offset, std::uint16_t mask, std::uint16_t value) {
    const CmLock lock(*this);
    return HasOwnHeader() &&
           WriteUInt16(offset, static_cast<std::uint16_t>((ReadUInt16(offset) & ~mask) | (value & mask)));
}

bool CmGenericByteData::GetPictureInterlacing(std::uint64_t offset, bool& interlaced, bool& topFieldFirst,
                                              std::uint32_t& fieldMode) const {
    const CmLock lock(*this);
    const bool readable = HasOwnHeader();
    const std::uint16_t flags = readable ? ReadUInt16(offset) : 0;
    interlaced = (flags & SmPacketFlags::Interlaced) != 0;
    topFieldFirst = (flags & SmPacketFlags::TopFieldFirst) != 0;
    fieldMode = (flags & SmPacketFlags::FieldMode) >> SmPacketFlags::FieldModeShift;
    return readable;
}

bool CmGenericByteData::SetPictureInterlacing(std::uint64_t offset, bool interlaced, bool topFieldFirst,
                                              std::uint32_t fieldMode) {
    const std::uint32_t flags = (interlaced ? SmPacketFlags::Interlaced : 0u) |
                                (topFieldFirst ? SmPacketFlags::TopFieldFirst : 0u) |
                                (fieldMode << SmPacketFlags::FieldModeShift & SmPacketFlags::FieldMode);
    return SetPictureFlags(offset, SmPacketFlags::Interlacing, static_cast<std::uint16_t>(flags));
}

bool CmGenericByteData::GetPictureOrientation(std::uint64_t offset, std::uint32_t& orientationCode) const {
    const CmLock lock(*this);
    const bool readable = HasOwnHeader();
    const std::uint16_t flags = readable ? ReadUInt16(offset) : 0;
    orientationCode = ConvertOrientationFlags((flags & SmPacketFlags::VerticalFlip) != 0,
                                              (flags & SmPacketFlags::HorizontalMirror) != 0,
                                              (flags & SmPacketFlags::QuarterTurn) != 0);
    return readable;
}

bool CmGenericByteData::SetPictureOrientation(std::uint64_t offset, std::uint32_t orientationCode) {
    bool verticalFlip, horizontalMirror, quarterTurn;
    return ConvertOrientationCode(orientationCode, verticalFlip, horizontalMirror, quarterTurn) &&
           SetPictureOrientation(offset, verticalFlip, horizontalMirror, quarterTurn);
}

bool CmGenericByteData::SetPictureOrientation(std::uint64_t offset, bool verticalFlip, bool horizontalMirror,
                                              bool quarterTurn) {
    const int flags = (verticalFlip ? SmPacketFlags::VerticalFlip : 0) |
                      (horizontalMirror ? SmPacketFlags::HorizontalMirror : 0) |
                      (quarterTurn ? SmPacketFlags::QuarterTurn : 0);
    return SetPictureFlags(offset, SmPacketFlags::Orientation, static_cast<std::uint16_t>(flags));
}

}  // namespace NmMediaProcessing
