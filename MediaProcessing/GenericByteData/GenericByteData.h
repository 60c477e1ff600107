// A media packet: one buffer with a header and the coded payload behind it (see doc/packets.md).
//
// CmGenericByteData holds a packet of any type. The classes derived from it know the header of their type and differ
// in where they cut header from payload, so one buffer is often looked at through several of them. An object is empty,
// or it holds a buffer that is its own (allocated, copied) or someone else's (attached, never copied).
//
// Beware: an object made without arguments or by attaching leaves its buffer alone when it dies; say otherwise with
// SetReleaseOnDestruction. An empty object has the type of a multi packet.
//
// Threads: every operation holds the packet's lock, but pointers handed out are only as good as the buffer behind
// them. Failures: packets may hold anything; what they don't hold reads as 0, false or 1970. Only memory exhaustion
// throws.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// What a packet class needs of the system: nothing on Linux.
class CmGenericByteDataOS {
public:
    virtual ~CmGenericByteDataOS() = default;
};

// What an attaching constructor does with the buffer.
enum class SmAttach {
    Borrow,    // It stays the caller's and must outlive the object.
    OneThread  // The same for an object that one thread uses alone, as a local variable: it takes no locks.
};

class CmGenericByteData : public CmGenericByteDataOS {
public:
    CmGenericByteData() = default;
    explicit CmGenericByteData(bool releaseOnDestruction) { mBuffer.releaseOnDestruction = releaseOnDestruction; }
    // Empty when the bytes are no packet. Setters write to them, so use only getters where they are constant.
    CmGenericByteData(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }
    // Takes the bytes over and releases them; those that are no packet go at once.
    CmGenericByteData(std::unique_ptr<std::uint8_t[]> data, std::uint64_t size);
    // Copies are deep, own their buffer and release it.
    CmGenericByteData(const CmGenericByteData& other);
    CmGenericByteData& operator=(const CmGenericByteData& other);
    ~CmGenericByteData() override;

    // Makes a packet of the class's own type with this much room. The payload is not cleared: allocate the exact size
    // and fill it. False for 0, for more than a length field can say, and for classes without a type of their own.
    [[nodiscard]] bool Allocate(std::uint64_t payloadLength);
    bool Clear();
    // Copies to the front of the payload; false when it doesn't fit.
    [[nodiscard]] bool SetPayload(const std::uint8_t* data, std::uint64_t length);
    // Turns the packet into another type that the class knows. The length field is left as it is.
    [[nodiscard]] bool SetDataType(std::uint32_t dataType);

    void SetReleaseOnDestruction(bool release);
    bool GetReleaseOnDestruction() const;
    void SetBufferOwner(bool owner);
    bool IsBufferOwner() const;

    std::uint8_t* GetData() const;
    // All three at once.
    std::uint8_t* GetData(std::uint64_t& length, std::uint32_t& dataType) const;
    std::uint64_t GetLength() const;
    std::uint8_t* GetPayload() const;
    std::uint64_t GetPayloadLength() const;

    std::uint32_t GetDataType() const;
    bool HasValidDataType() const;
    bool IsEmpty() const;
    bool IsBlock() const;
    bool IsSinglePacket() const;
    bool IsPlainJPEG() const;
    bool IsMultiPacket() const;

    static bool IsPlainJPEGBuffer(const void* data, std::uint32_t size);
    static std::uint64_t NetworkToHost64(std::uint64_t value);

protected:
    // Holds the packet's lock for a scope, if it has one.
    class NM_SCOPED_LOCK CmLock {
    public:
        explicit CmLock(const CmGenericByteData& packet) NM_ACQUIRE(packet.mSection) NM_NO_LOCK_CHECK
            : mSection(packet.mOneThread ? nullptr : &packet.mSection) {
            if (mSection != nullptr) mSection->Enter();
        }
        ~CmLock() NM_RELEASE() NM_NO_LOCK_CHECK {
            if (mSection != nullptr) mSection->Leave();
        }
        CmLock(const CmLock&) = delete;
        CmLock& operator=(const CmLock&) = delete;

    private:
        NmThread::CmCriticalSection* const mSection;
    };

    virtual bool IsValidDataType(std::uint32_t dataType) const;
    virtual bool CanAllocate() const { return false; }
    virtual std::uint64_t GetHeaderLength(std::uint32_t dataType) const NM_REQUIRES(mSection);
    virtual std::uint32_t GetDefaultDataType() const { return SmPacketType::Multi; }

    // Each class calls it in its own constructor, where its own header length counts.
    bool Attach(const void* data, std::uint64_t size, SmAttach how) NM_REQUIRES(mSection);

    // Fields beyond the packet read as 0 or 1970; fields beyond the header are not written.
    std::uint8_t ReadUInt8(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint16_t ReadUInt16(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint32_t ReadUInt32(std::uint64_t offset) const NM_REQUIRES(mSection);
    NmTimeStamp::CmTimeStamp ReadTimeStamp(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint8_t* ReadPayload(std::uint64_t& length) const NM_REQUIRES(mSection);
    bool WriteUInt8(std::uint64_t offset, std::uint8_t value) NM_REQUIRES(mSection);
    bool WriteUInt16(std::uint64_t offset, std::uint16_t value) NM_REQUIRES(mSection);
    bool WriteUInt32(std::uint64_t offset, std::uint32_t value) NM_REQUIRES(mSection);
    bool WriteTimeStamp(std::uint64_t offset, const NmTimeStamp::CmTimeStamp& time) NM_REQUIRES(mSection);

    // True when the packet has a header of the class's own type: what typed getters and setters ask first.
    bool HasOwnHeader() const NM_REQUIRES(mSection);
    // Whole getters and setters: they lock, ask HasOwnHeader, and read or write one field.
    std::uint8_t GetUInt8(std::uint64_t offset) const;
    std::uint16_t GetUInt16(std::uint64_t offset) const;
    std::uint32_t GetUInt32(std::uint64_t offset) const;
    NmTimeStamp::CmTimeStamp GetTime(std::uint64_t offset) const;
    bool SetUInt8(std::uint64_t offset, std::uint8_t value);
    bool SetUInt16(std::uint64_t offset, std::uint16_t value);
    bool SetUInt32(std::uint64_t offset, std::uint32_t value);
    bool SetTime(std::uint64_t offset, const NmTimeStamp::CmTimeStamp& time);
    // The same for the 16 flags that describe pictures.
    bool SetPictureFlags(std::uint64_t offset, std::uint16_t mask, std::uint16_t value);
    bool GetPictureInterlacing(std::uint64_t offset, bool& interlaced, bool& topFieldFirst,
                               std::uint32_t& fieldMode) const;
    bool SetPictureInterlacing(std::uint64_t offset, bool interlaced, bool topFieldFirst, std::uint32_t fieldMode);
    bool GetPictureOrientation(std::uint64_t offset, std::uint32_t& orientationCode) const;
    bool SetPictureOrientation(std::uint64_t offset, std::uint32_t orientationCode);
    bool SetPictureOrientation(std::uint64_t offset, bool verticalFlip, bool horizontalMirror, bool quarterTurn);

    mutable NmThread::CmCriticalSection mSection{"CmGenericByteData"};

private:
    struct SmBuffer {
        std::uint8_t* data = nullptr;
        std::uint64_t headerLength = 0;
        std::uint64_t payloadLength = 0;
        bool releaseOnDestruction = false;
        bool isOwner = true;
        std::uint64_t Length() const { return headerLength + payloadLength; }
    };

    SmBuffer DeepCopy() const;
    void Release() NM_REQUIRES(mSection);
    void Split(std::uint64_t headerLength) NM_REQUIRES(mSection);
    std::uint32_t ReadDataType() const NM_REQUIRES(mSection);
    std::uint64_t ReadPacketLength(std::uint32_t dataType) const NM_REQUIRES(mSection);
    void WriteLengthField(std::uint32_t packetLength) NM_REQUIRES(mSection);
    template <class T>
    T Read(std::uint64_t offset) const NM_REQUIRES(mSection);
    template <class T>
    bool Write(std::uint64_t offset, T value) NM_REQUIRES(mSection);

    SmBuffer mBuffer NM_GUARDED_BY(mSection);
    bool mOneThread = false;  // Set once, by the constructor.
};

}  // namespace NmMediaProcessing
