// The database's unit of data: one time-stamped blob, or a bundle of them packed as sub-records.
//
// A record is one buffer in its stored form, a header followed by the payload (doc/database-record.md). It either owns
// the buffer or borrows it: the sub-records of a record are views into its buffer, and so are their shallow copies.
// Views are valid until the outer record's payload changes or its buffer is freed. Moving or swapping keeps them valid.
//
// The payload and its padding always fit the capacity, and the header's count always equals the number of views.
//
// Not thread-safe. A size that does not fit the capacity or 32 bits, or more than MaxSubRecords sub-records, throws
// NmError::CmIntegrityError (argument out of range) and leaves the record unchanged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Database/Encryption/Algorithms.h"
#include "Database/Record/RecordHeader.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Describes one record to be copied into a CmRecord. The bytes are borrowed.
struct SmRecordData {
    NmTimeStamp::CmTimeStamp begin;
    NmTimeStamp::CmTimeStamp end;
    std::uint64_t flags = 0;
    std::uint64_t size = 0;
    const void* data = nullptr;
};

class CmRecord {
public:
    static constexpr std::size_t MaxSubRecords = std::numeric_limits<std::uint16_t>::max();
    static constexpr std::uint64_t MaxDataSize = std::numeric_limits<std::uint32_t>::max();

    // A shallow copy of a view borrows the same bytes. A record that owns its buffer is always copied deeply.
    enum class SmCopy { Shallow, Deep };

    CmRecord() : CmRecord(0, 0) {}
    // The times are unset (an invalid slice) and the payload is not initialized.
    CmRecord(std::uint64_t capacity, std::uint64_t dataSize);
    explicit CmRecord(const SmRecordData& data);
    explicit CmRecord(std::span<const SmRecordData> subRecords);
    CmRecord(const CmRecord& other, SmCopy copy = SmCopy::Shallow);
    CmRecord& operator=(const CmRecord& other);
    // A record that was moved from may only be assigned to or destroyed.
    CmRecord(CmRecord&&) noexcept = default;
    CmRecord& operator=(CmRecord&&) noexcept = default;
    void Swap(CmRecord& other) noexcept;

    SmRecordHeader GetHeader() const { return SmRecordHeader::Load(mBuffer); }
    NmTimeStamp::CmTimeStamp GetBeginTime() const { return GetHeader().begin; }
    NmTimeStamp::CmTimeStamp GetEndTime() const { return GetHeader().end; }
    NmTimeStamp::CmTimeSlice GetTimeSlice() const { return {GetBeginTime(), GetEndTime()}; }
    std::uint64_t GetFlags() const { return GetHeader().flags; }
    std::uint32_t GetDataSize() const { return GetHeader().dataSize; }
    std::uint16_t GetNumberOfSubRecords() const { return GetHeader().subRecordCount; }
    const std::uint8_t* GetData() const { return mBuffer + SmRecordHeader::Size; }
    std::uint8_t* GetData() { return mBuffer + SmRecordHeader::Size; }
    std::span<const std::uint8_t> GetPayload() const { return {GetData(), GetDataSize()}; }
    std::uint64_t GetCapacity() const { return mAllocatedSize - SmRecordHeader::Size; }
    std::uint64_t GetTotalSize() const { return GetHeader().GetTotalSize(); }
    const std::vector<CmRecord>& GetSubRecords() const { return mSubRecords; }

    // A record with sub-records takes its times from them, so the time setters leave it unchanged.
    void SetBeginTime(NmTimeStamp::CmTimeStamp begin) { SetTimeSlice({begin, GetEndTime()}); }
    void SetEndTime(NmTimeStamp::CmTimeStamp end) { SetTimeSlice({GetBeginTime(), end}); }
    void SetTimeSlice(const NmTimeStamp::CmTimeSlice& slice);
    void SetFlags(std::uint64_t flags);

    // If the record has to grow, it loses its payload but keeps its times and flags.
    void EnsureCapacity(std::uint64_t capacity);
    // Makes this a plain record of `size` bytes, which must fit the capacity. With null data the bytes stay as they
    // are.
    void SetData(std::uint64_t size, const void* data);
    // Appends a copy, which must fit the remaining capacity. The order of the times is not checked.
    void AddSubRecord(const CmRecord& subRecord);
    // Replaces the content by at least one sub-record, allocating as needed. Throws NmError::CmError for a view.
    void SetContent(std::span<const SmRecordData> subRecords);
    // Rebuilds the views from the payload and returns their number. It stops at the first sub-record that is damaged or
    // out of order, and stores the number found in the header.
    std::uint16_t ParseSubRecords(std::size_t limit = MaxSubRecords);
    // Removes the trailing sub-records that end after the stamp. If that would remove the first one, it changes nothing
    // and returns false. Throws NmError::CmIntegrityError if there are no sub-records.
    bool TrimSubRecords(NmTimeStamp::CmTimeStamp stamp);

    // The stored form: header, payload and padding.
    std::span<const std::uint8_t> GetSerialized() const { return {mBuffer, GetTotalSize()}; }
    // Replaces the record by a stored one without an extra copy: `read` gets a std::span<std::uint8_t> of `size` bytes
    // to fill. The sub-records are then parsed. If `read` throws or the stored header states more than `size` bytes,
    // the record is left empty.
    template <class Read>
    void ReadSerialized(std::uint64_t size, Read&& read) {
        const std::span<std::uint8_t> buffer = BeginReading(size);
        try {
            read(buffer);
            EndReading(size);
        } catch (...) {
            SmRecordHeader().Store(mBuffer);
            throw;
        }
    }

    // These write the result to `output`, which must be a different record. `sizeToEncrypt` is 0 for the whole payload
    // or the number of leading bytes to encrypt. The password is the cipher's key (CmEncryptionHelper), and a wrong one
    // gives wrong bytes. An empty record throws std::invalid_argument; other failures throw NmError::CmError and leave
    // the content of `output` unspecified.
    void EncryptRecord(const std::string& password, CmRecord& output, encryption_algorithm_t algorithm,
                       std::uint64_t sizeToEncrypt) const;
    void DecryptRecord(const std::string& password, CmRecord& output, encryption_algorithm_t algorithm,
                       std::uint64_t sizeToEncrypt) const;

private:
    struct SmView {};
    CmRecord(SmView, std::uint8_t* buffer);

    void Allocate(std::uint64_t size);
    std::span<std::uint8_t> BeginReading(std::uint64_t size);
    void EndReading(std::uint64_t size);

    std::unique_ptr<std::uint8_t[]> mOwnedBuffer;  // Null for a view.
    std::uint8_t* mBuffer = nullptr;
    std::uint64_t mAllocatedSize = 0;  // Includes the header.
    std::vector<CmRecord> mSubRecords;
};

}  // namespace NmDatabase
