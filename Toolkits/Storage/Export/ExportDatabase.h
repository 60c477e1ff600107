// The new table of one export, in a database server of its own. doc/database-export.md describes what it holds.
//
// A table holds each time once. If a recording has times that repeat, the first part becomes an archive of the table.
//
// The caller holds the bank's lock for the object's lifetime. Without Close, the destructor keeps the table and reports
// nothing.
//
// Not thread-safe. Failures: NmError::CmError.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "Database/Signing/Signature.h"
#include "Toolkits/Storage/Export/ExportSettings.h"
#include "Toolkits/Storage/Export/SequenceTracker.h"
#include "Toolkits/Storage/Server/StorageConnection.h"

namespace NmToolkit {

enum class SmTableFate { Keep, Delete };

class CmExportDatabase final : public ImMarkerWriter {
public:
    // If the bank has a table of that name, this throws before it changes anything. The settings are borrowed.
    explicit CmExportDatabase(const SmStorageExportSettings& settings);

    // What follows may be earlier than what has been added. The caller has added the signatures and markers of that.
    void BeginNextPart();
    // The part gets the place of the recording, unless that is Minimum. By their places, players know which sound
    // belongs to which pictures if their times repeat. See Database/Table/RecordingOrder.h.
    void AddMediaRecord(NmDatabase::CmRecord& record, NmTimeStamp::CmTimeStamp recordingPlace);
    // The first signature of a column also gives that column its certificate file.
    void AddExportedSignature(const NmDatabase::CmSignature& signature);
    // Playback finds a recorded signature by the times of the records that it vouches for, so call this for each of
    // them. The signature is null if it is that of the last call.
    void AddRecordedSignature(const NmDatabase::CmSignature* signature, const NmTimeStamp::CmTimeSlice& record);
    void WriteMotionStart(NmTimeStamp::CmTimeStamp time) override;
    void WriteMotionEnd(NmTimeStamp::CmTimeStamp time) override;
    void WriteRecordingSequence(const NmTimeStamp::CmTimeSlice& sequence) override;

    // If this returns for a table that is kept, all of it is on the disk, so that a stick can be pulled out.
    void Close(SmTableFate fate);

private:
    void CreateTable();
    void AddRecord(const std::string& column, const NmDatabase::SmRecordToWrite& record);
    void StorePlace();
    void WriteRecordedSignature();
    void WritePublicKeyCertificate(const std::string& column, const NmDatabase::CmSignature& signature);

    const SmStorageExportSettings& mSettings;
    CmStorageConnection mConnection;
    NmDatabase::CmClientTable* mTable = nullptr;              // Owned by the connection.
    NmDatabase::CmClientTableWriteCursor* mCursor = nullptr;  // Owned by the table.
    NmTimeStamp::CmTimeStamp mRecordingPlace{NmTimeStamp::SmStampKind::Minimum};
    NmTimeStamp::CmTimeStamp mPlaceOfLastPart{NmTimeStamp::SmStampKind::Minimum};
    std::map<std::string, NmDatabase::CmColumnId> mColumnIds;
    std::set<std::string> mColumnsWithCertificate;
    std::unique_ptr<NmDatabase::CmRecord> mRecordedSignature;  // The newest one.
    NmTimeStamp::CmTimeSlice mSignedTime;  // The time of the records for which it is not yet in the table.
};

}  // namespace NmToolkit
