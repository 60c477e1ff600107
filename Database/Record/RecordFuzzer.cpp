// Stored records: whatever is parsed, trimmed or decrypted keeps its sub-records inside its payload.
#include <algorithm>
#include <cstdlib>

#include "Database/Record/Record.h"
#include "Primitives/Error/Error.h"

namespace {

using NmDatabase::CmRecord;

// Walks the sub-records as one gapless chain from the first payload byte, so a view left on
// another buffer or a wrong size breaks the pointer comparison. Unused bytes may follow the last
// one.
void CheckInvariants(const CmRecord& record) {
    // The capacity counts payload bytes only, so the header is added.
    if (record.GetTotalSize() > record.GetCapacity() + NmDatabase::SmRecordHeader::Size) std::abort();
    if (record.GetSubRecords().size() != record.GetNumberOfSubRecords()) std::abort();
    const std::uint8_t* next = record.GetData();
    for (const CmRecord& sub : record.GetSubRecords()) {
        if (sub.GetSerialized().data() != next || !record.GetTimeSlice().Contains(sub.GetEndTime())) std::abort();
        next += sub.GetTotalSize();
    }
    if (next > record.GetData() + record.GetDataSize()) std::abort();
}

void CheckEncryption(const CmRecord& record, std::uint64_t sizeToEncrypt) {
    constexpr auto aes = NmDatabase::encryption_algorithm_t::Aes;
    const std::string key(16, 'k');
    CmRecord encrypted, decrypted;
    record.EncryptRecord(key, encrypted, aes, sizeToEncrypt);
    encrypted.DecryptRecord(key, decrypted, aes, sizeToEncrypt);
    const auto before = record.GetPayload(), after = decrypted.GetPayload();
    if (!std::equal(before.begin(), before.end(), after.begin(), after.end())) std::abort();
    CheckInvariants(decrypted);
    // The plain payload is now taken for ciphertext. With size 0, decrypting arbitrary bytes must
    // succeed; otherwise the first four bytes are read as a count, which may be refused.
    try {
        record.DecryptRecord(key, decrypted, aes, sizeToEncrypt);
        CheckInvariants(decrypted);
    } catch (const NmError::CmError&) {
        if (sizeToEncrypt == 0) std::abort();  // Only the partial form can be malformed.
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CmRecord record;
    try {
        record.ReadSerialized(size, [&](auto buffer) { std::copy_n(data, size, buffer.begin()); });
    } catch (const NmError::CmIntegrityError&) {
        // A refused read must still leave a consistent record.
        CheckInvariants(record);
        return 0;
    }
    CheckInvariants(record);
    CheckInvariants(CmRecord(record));
    // With an empty payload both calls throw std::invalid_argument, which is not caught here. The
    // input's own flags choose the size to encrypt.
    if (record.GetDataSize() > 0) CheckEncryption(record, record.GetFlags());
    // Trimming throws if there are no sub-records.
    if (record.ParseSubRecords() > 0) record.TrimSubRecords(NmTimeStamp::CmTimeStamp::FromTicks(record.GetFlags()));
    CheckInvariants(record);
    return 0;
}
