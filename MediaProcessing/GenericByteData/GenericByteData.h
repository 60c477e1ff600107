// A media packet: one buffer with a header followed by the encoded payload (see doc/packets.md).
//
// CmGenericByteData holds a packet of any type. Each derived class knows the header of its type and therefore where the
// payload begins, so one buffer is often viewed through several classes. An object is empty, or owns its buffer
// (allocated or copied), or is attached to someone else's buffer without copying it.
//
// Note that a default-constructed or attached object does not free its buffer unless SetReleaseOnDestruction is called.
// An empty object reports the type of a multi packet.
//
// Threads: every method takes the packet's lock, but a returned pointer is valid only for as long as the buffer is.
// Failures: a packet may contain anything, and missing fields read as 0, false or 1970. Only std::bad_alloc is thrown.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/GenericByteData/PacketNotes.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// The platform-specific base of the packet classes. It is empty on Linux.
class CmGenericByteDataOS {
public:
    virtual ~CmGenericByteDataOS() = default;
};

// How an attaching constructor uses the buffer.
enum class SmAttach {
    Borrow,    // The caller keeps the buffer, which must outlive the object.
    OneThread  // Like Borrow, but without locking. Use it for local variables.
};

class CmGenericByteData : public CmGenericByteDataOS {
public:
    CmGenericByteData() = default;
    explicit CmGenericByteData(bool releaseOnDestruction) { mBuffer.releaseOnDestruction = releaseOnDestruction; }
    // The object is empty if the bytes are not a packet. Setters write to the bytes, so call only getters on constant
    // data.
    CmGenericByteData(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }
    // Takes ownership of the bytes. If they are not a packet, they are freed immediately.
    CmGenericByteData(std::unique_ptr<std::uint8_t[]> data, std::uint64_t size);
    // A copy is deep. It owns its buffer and frees it.
    CmGenericByteData(const CmGenericByteData& other);
    CmGenericByteData& operator=(const CmGenericByteData& other);
    ~CmGenericByteData() override;

    // Allocates a packet of the class's own type. The payload is not initialized, so allocate the exact size and fill
    // it. Returns false if the length is 0 or too large for the length field, or if the class has no type of its own.
    [[nodiscard]] bool Allocate(std::uint64_t payloadLength);
    bool Clear();
    // Copies the data to the start of the payload. Returns false if it does not fit.
    [[nodiscard]] bool SetPayload(const std::uint8_t* data, std::uint64_t length);
    // Changes the packet to another type that the class supports. The length field is not updated.
    [[nodiscard]] bool SetDataType(std::uint32_t dataType);

    void SetReleaseOnDestruction(bool release);
    bool GetReleaseOnDestruction() const;
    void SetBufferOwner(bool owner);
    bool IsBufferOwner() const;

    std::uint8_t* GetData() const;
    // Returns the pointer, length and type under a single lock.
    std::uint8_t* GetData(std::uint64_t& length, std::uint32_t& dataType) const;
    std::uint64_t GetLength() const;
    std::uint8_t* GetPayload() const;
    std::uint64_t GetPayloadLength() const;

    // Copies of the packet have the same notes. Clear removes them.
    void SetNotes(CmSharedNotes notes);
    CmSharedNotes GetNotes() const;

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
    // Holds the packet's lock for a scope, unless the packet was attached with OneThread.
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

    // Each class calls this from its own constructor, so that its own header length is used.
    bool Attach(const void* data, std::uint64_t size, SmAttach how) NM_REQUIRES(mSection);

    // A field beyond the end of the packet reads as 0 or 1970. A field beyond the end of the header is not written.
    std::uint8_t ReadUInt8(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint16_t ReadUInt16(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint32_t ReadUInt32(std::uint64_t offset) const NM_REQUIRES(mSection);
    NmTimeStamp::CmTimeStamp ReadTimeStamp(std::uint64_t offset) const NM_REQUIRES(mSection);
    std::uint8_t* ReadPayload(std::uint64_t& length) const NM_REQUIRES(mSection);
    bool WriteUInt8(std::uint64_t offset, std::uint8_t value) NM_REQUIRES(mSection);
    bool WriteUInt16(std::uint64_t offset, std::uint16_t value) NM_REQUIRES(mSection);
    bool WriteUInt32(std::uint64_t offset, std::uint32_t value) NM_REQUIRES(mSection);
    bool WriteTimeStamp(std::uint64_t offset, const NmTimeStamp::CmTimeStamp& time) NM_REQUIRES(mSection);

    // Returns true if the packet has a header of the class's own type. The typed getters and setters check this first.
    bool HasOwnHeader() const NM_REQUIRES(mSection);
    // These take the lock, check HasOwnHeader, and read or write one field.
    std::uint8_t GetUInt8(std::uint64_t offset) const;
    std::uint16_t GetUInt16(std::uint64_t offset) const;
    std::uint32_t GetUInt32(std::uint64_t offset) const;
    NmTimeStamp::CmTimeStamp GetTime(std::uint64_t offset) const;
    bool SetUInt8(std::uint64_t offset, std::uint8_t value);
    bool SetUInt16(std::uint64_t offset, std::uint16_t value);
    bool SetUInt32(std::uint64_t offset, std::uint32_t value);
    bool SetTime(std::uint64_t offset, const NmTimeStamp::CmTimeStamp& time);
    // The same kind of accessors for the 16 picture flags.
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
    CmSharedNotes mNotes NM_GUARDED_BY(mSection);
    bool mOneThread = false;  // Set once, by the constructor.
};

}  // namespace NmMediaProcessing
