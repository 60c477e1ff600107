/*
 * Fills one new table in a storage bank and opens it for appending. The constructor adds the bank,
 * creates the table with its columns, and opens the write cursor that the later record calls share
 * through AddRecord. Recorded signatures are held back while the time they cover grows, so they
 * reach the table later than the media. BeginNextPart ends one part and starts another under the
 * same table name, and Close finishes the last one. Both write the pending signature before
 * closing the cursor, and the recording place after it.
 */
#include "Toolkits/Storage/Export/ExportDatabase.h"

#include <cryptopp/osrng.h>

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/StorageBank/DefaultBankPassword.h"
#include "Database/Table/RecordingOrder.h"
#include "Primitives/Xerces/Xerces.h"

using namespace NmDatabase;
using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

constexpr char CertificateFileName[] = "Public Key Certificate.xml";

// The length is in characters, one per 8 bits of strength: 256 gives 32, and DES with 56 gives 7 +
// 1 = 8.
std::string CreateTableKey(const SmEncryptionSettings& encryption) {
    constexpr std::string_view alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    // The strength of DES does not count its parity bits.
    std::string key(encryption.strength / 8 + (encryption.algorithm == "DES" ? 1 : 0), '\0');
    CryptoPP::AutoSeededRandomPool random;
    // GenerateWord32 includes both limits, hence the - 1: the indexes run from 0 to 61.
    for (char& each : key) each = alphabet[random.GenerateWord32(0, alphabet.size() - 1)];
    return key;
}

// The begin is stored twice, in the time slice and again as milliseconds in the flags.
CmRecord MakeMarker(const CmTimeSlice& slice) {
    CmRecord marker;
    marker.SetTimeSlice(slice);
    marker.SetFlags(static_cast<std::uint64_t>(slice.GetBegin().GetAsMilliseconds()));
    return marker;
}

// The recipient of the export must be able to open it. So a new bank never has the default password of this site, and
// its keys are not for the owner alone.
void AddBank(CmStorageConnection& connection, const SmStorageExportSettings& settings) {
    namespace fs = std::filesystem;
    const fs::path folder = NmFile::SystemPath(settings.bankPath);
    // This must be determined before the bank is added, because a new bank gets its configuration
    // file there. A folder that does not exist counts as new too.
    const bool isNew = !NmFile::CmFile(settings.bankPath, ConfigFileName).IsRegular();
    try {
        connection.AddBank(
            {.path = settings.bankPath,
             .alternateId = {},
             .password = settings.bankPassword.empty() && isNew ? BuiltInBankPassword : settings.bankPassword});
    } catch (const CmError& cause) {
        if (FindCause<CryptographicError>(cause) != nullptr)
            NM_THROW(CmError,
                     "The folder '" + settings.bankPath +
                         "' cannot be opened. If it has a password, the export needs that as its authorization.",
                     cause);
        // If the folder cannot be examined, for example because it is missing, the advice below
        // would mislead, so the original error goes on to the caller.
        std::error_code unknown;
        if (isNew && !fs::is_empty(folder, unknown) && !unknown)
            NM_THROW(CmError,
                     "The folder '" + settings.bankPath +
                         "' must be new, empty or that of an earlier export. On a stick, use a subfolder.",
                     cause);
        throw;
    }
    if (!isNew) return;
    constexpr auto runnable = fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
    std::error_code ignored;  // The file system may have no rights, and the copy may be missing.
    // The files take over the rights of the folder without the execute bits, which only make sense
    // for folders: 0755 becomes 0644.
    const fs::perms rights = fs::status(folder, ignored).permissions() & fs::perms::all & ~runnable;
    for (const char* const name : {ConfigFileName, ConfigCopyFileName}) fs::permissions(folder / name, rights, ignored);
}

}  // namespace

CmExportDatabase::CmExportDatabase(const SmStorageExportSettings& settings) : mSettings(settings) {
    mConnection->SetStickers({});  // Until this is done, the server deletes nothing.
    AddBank(mConnection, settings);
    // Archives count as well, so a name that survives only in an archive is refused too.
    if (mConnection->TableExists(settings.tableName, SmArchives::Include))
        NM_THROW(CmError, "The bank already has a table named '" + settings.tableName + "'!");
    CreateTable();
    mCursor = mTable->OpenTableWriteCursor(SmWriteMode::Direct);
}

void CmExportDatabase::CreateTable() {
    const std::string& name = mSettings.tableName;
    mTable = mConnection->CreateTable(
        {.name = name, .bankDirectory = mSettings.bankPath, .description = mSettings.tableDescription});
    if (const auto& encryption = mSettings.encryption) {
        mConnection->SetMasterPasswordOfBank(mSettings.bankPath, encryption->password);
        mConnection->EncryptTable(name, CreateTableKey(*encryption), encryption->algorithm, /*sizeToEncrypt=*/0);
    }
    for (const auto& [key, value] : mSettings.metaData) mTable->SetMetaData(key, value);

    for (const char* column : {MediaColumnName, CommitSequenceColumnName, MotionColumnName})
        mTable->CreateColumn(column);
    // The two modes are independent, and a mode of None leaves its column out. Signatures may
    // therefore be added only for a mode that is set.
    const bool recorded = mSettings.signing.recorded != SmSignatureMode::None;
    const bool exported = mSettings.signing.exported != SmSignatureMode::None;
    if (recorded) mTable->CreateColumn(SignatureColumnName);
    if (exported) mTable->CreateColumn(ExportedSignatureColumnName);
    if (recorded || exported) {
        mConnection->CreateLocalArchive(name, {});
        mConnection->SignTable(name, SmSignTable::Yes);
    }
}

// The column id is looked up once per cursor and then reused. Ids belong to the cursor that gave
// them, so BeginNextPart clears them.
void CmExportDatabase::AddRecord(const std::string& column, const SmRecordToWrite& record) {
    auto id = mColumnIds.find(column);
    if (id == mColumnIds.end()) id = mColumnIds.emplace(column, mCursor->GetColumnId(column)).first;
    mCursor->AddRecords({&id->second, 1}, {&record, 1});
}

void CmExportDatabase::BeginNextPart() {
    WriteRecordedSignature();
    if (const auto failure = mTable->CloseTableWriteCursor(mCursor))
        NM_THROW(CmError, "Error closing a part of the exported table!", *failure);
    StorePlace();
    mConnection->CreateLocalArchive(mSettings.tableName, {});
    mCursor = mTable->OpenTableWriteCursor(SmWriteMode::Direct);
    mColumnIds.clear();
    // The first signature that arrives for a column in the next part saves its certificate again.
    mColumnsWithCertificate.clear();
}

void CmExportDatabase::StorePlace() {
    if (mRecordingPlace == CmTimeStamp(NmTimeStamp::SmStampKind::Minimum)) return;
    // The stored place rises with each call, even if the recording place does not: after 5000, a
    // place of 4000 is stored as 5001, but 9000 stays 9000.
    mPlaceOfLastPart = std::max(mRecordingPlace, mPlaceOfLastPart + NmTimeStamp::CmTimeSpan::FromMilliseconds(1));
    mTable->SetMetaData(RecordingPlaceKey, std::to_string(mPlaceOfLastPart.GetAsMilliseconds()));
}

void CmExportDatabase::AddMediaRecord(CmRecord& record, CmTimeStamp recordingPlace) {
    AddRecord(MediaColumnName, {&record});
    mRecordingPlace = recordingPlace;
}

void CmExportDatabase::AddExportedSignature(const CmSignature& signature) {
    AddRecord(ExportedSignatureColumnName, {signature.SerializeToRecord().get()});
    WritePublicKeyCertificate(ExportedSignatureColumnName, signature);
}

// A null signature means that the record is covered by the one before, so the first call must
// bring a signature. Example: a signature with 0 to 40, then null with 40 to 80, gives one
// signature record for 0 to 80. It is written when the next signature arrives or the part ends.
void CmExportDatabase::AddRecordedSignature(const CmSignature* signature, const CmTimeSlice& record) {
    if (signature != nullptr) {
        WriteRecordedSignature();
        mRecordedSignature = signature->SerializeToRecord();
        WritePublicKeyCertificate(SignatureColumnName, *signature);
    }
    mSignedTime = mSignedTime.Unite(record);
}

void CmExportDatabase::WriteRecordedSignature() {
    if (!mSignedTime.IsValid()) return;
    mRecordedSignature->SetTimeSlice(mSignedTime);
    AddRecord(SignatureColumnName, {mRecordedSignature.get()});
    // Only the time is reset. A second call then writes nothing, while further records without a
    // new signature extend the kept one from a fresh start.
    mSignedTime = {};
}

void CmExportDatabase::WritePublicKeyCertificate(const std::string& column, const CmSignature& signature) {
    // The insertion succeeds only for the first signature of a column, so later ones cost no file
    // access.
    if (!mColumnsWithCertificate.insert(column).second) return;
    const NmFile::CmDirectory folder = NmFile::CmDirectory(mSettings.bankPath) + mSettings.tableName + column;
    NmXerces::CmXmlWrapper::LoadXml(signature.GetCertificate()->WriteXMLString("\t\t"))
        ->Save(NmFile::CmFile(folder.GetPath(), CertificateFileName), "UTF-8");
}

// Start and end markers are points in time, with equal begin and end. Only the state tells them
// apart.
void CmExportDatabase::WriteMotionStart(CmTimeStamp time) {
    CmRecord marker = MakeMarker({time, time});
    AddRecord(MotionColumnName, {.record = &marker, .state = true});
}

void CmExportDatabase::WriteMotionEnd(CmTimeStamp time) {
    CmRecord marker = MakeMarker({time, time});
    AddRecord(MotionColumnName, {.record = &marker, .state = false});
}

void CmExportDatabase::WriteRecordingSequence(const CmTimeSlice& sequence) {
    CmRecord marker = MakeMarker(sequence);
    AddRecord(CommitSequenceColumnName, {&marker});
}

// With Delete, the pending signature is dropped and closing errors are ignored, since the table
// goes anyway.
void CmExportDatabase::Close(SmTableFate fate) {
    if (fate == SmTableFate::Keep) WriteRecordedSignature();
    // A failure is kept, not thrown at once, so that the table is still closed. If both fail, the
    // cursor's error is reported, being the earlier one.
    const auto cursorFailure = mTable->CloseTableWriteCursor(mCursor);
    if (fate == SmTableFate::Keep && !cursorFailure) StorePlace();
    const auto tableFailure = mConnection->CloseTable(mTable);
    if (fate == SmTableFate::Delete)
        mConnection->DeleteTable(mSettings.tableName, SmSelectTables::Table | SmSelectTables::ArchivesInSameBank);
    else if (cursorFailure || tableFailure)
        NM_THROW(CmError, "Error closing the exported table!", cursorFailure ? *cursorFailure : *tableFailure);
    mConnection.Close();
    // Files that were synced one by one are not safe yet: on FAT, one that was renamed afterwards is empty until it is
    // synced again.
    if (fate == SmTableFate::Keep) NmFile::CmDirectory(mSettings.bankPath).SyncFileSystem();
}

}  // namespace NmToolkit
