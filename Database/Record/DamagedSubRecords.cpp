/*
 * Walks the headers behind the last parsed sub-record and reports damage when one of them does not
 * lead on to the next or to the payload's end.
 */
#include "Database/Record/DamagedSubRecords.h"

#include "Primitives/BitStream/ByteReader.h"

namespace NmDatabase {

bool HasDamagedSubRecords(const CmRecord& record) {
    constexpr std::uint64_t headerSize = SmRecordHeader::Size;
    NmBitStream::CmLittleEndianReader reader(record.GetPayload());
    if (!record.GetSubRecords().empty()) {
        const CmRecord& last = record.GetSubRecords().back();
        // The distance between the two records includes the outer header, which is not part of the
        // payload, hence the subtraction.
        if (!reader.Skip(static_cast<std::uint64_t>(last.GetData() - record.GetData()) - headerSize +
                         last.GetTotalSize()))
            return true;
    }
    while (!reader.GetRest().empty()) {
        const std::uint8_t* const start = reader.GetRest().data();
        if (!reader.Skip(headerSize)) return true;
        const SmRecordHeader header = SmRecordHeader::Load(start);
        const bool isZeroed = header.end.GetTicks() == 0;
        if (isZeroed || header.subRecordCount != 0 || !reader.Skip(header.GetTotalSize() - headerSize)) return true;
    }
    return false;
}

}  // namespace NmDatabase
