// The packets that carry a record: the one inside a request to add records, and the record response.
//
// Both consist of a block and then either the payload or one nested packet for each sub-record. The payloads are read
// directly into their places in the outer record. Sub-records from the first one that is out of order keep their bytes
// but are not counted, just as when the record is read from the disk.
//
// Threads and failures are as in PacketStream.h.
#pragma once

#include <memory>

#include "Database/Packets/PacketStream.h"
#include "Database/Record/Record.h"

namespace NmDatabase {

struct SmAddRecordRequest {
    CmRecord record;
    bool state = false;  // See SmRecordToWrite.
};

struct SmRecordResponse {
    static constexpr SmResponseId Id = SmResponseId::Record;

    // Shared, because a client may ask for one column many times. In a list, null is an absent element.
    std::shared_ptr<const CmRecord> record;
    NmTimeStamp::CmTimeSlice previous{};
    NmTimeStamp::CmTimeSlice next{};
};

// These include the packet's header.
void ReadElement(CmPacketReader& reader, SmAddRecordRequest& packet);
void WriteElement(CmPacketWriter& writer, const SmAddRecordRequest& packet);
void ReadElement(CmPacketReader& reader, SmRecordResponse& packet);
void WriteElement(CmPacketWriter& writer, const SmRecordResponse& packet);

}  // namespace NmDatabase
