// The life cycle of CmTable, and its part in repairs.
#include "Database/Table/Table.h"

#include <algorithm>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Events/DatabaseTrace.h"
#include "Database/Table/PreBuffer.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// Another process may have stored the first record, and the table's place with it, since the settings were read.
void ReadPlaceAgain(CmTableBank& bank) {
    const NmFile::CmFile file = BankConfigurationHelper::FindConfigFile(bank.GetOpenDirectory());
    const auto metaData = ConfigurationSerializer::ReadTableConfigFile(file, nullptr).configuration.metaData;
    if (const auto place = metaData.find(RecordingPlaceKey); place != metaData.end())
        bank.SetMetaDataValue(RecordingPlaceKey, place->second);
}

}  // namespace

CmTable::CmTable(const SmBlockFileSettings& settings, const CmCertificate& certificate, ImEventSink& events,
                 ImDumpFactory& dumps, std::shared_ptr<CmTableBank> bank)
    : mSettings(settings),
      mCertificate(certificate),
      mEvents(events),
      mDumps(dumps),
      mBank(std::move(bank)),
      mPrebuffer(std::make_unique<CmNoPrebuffer>(*this, CmTimeSpan())) {
    if (!mBank) NM_THROW(NmError::CmIntegrityError, "Bank pointer is null.", NmError::CmIntegrityErrorCode::OutOfRange);
    SetPrebufferConfiguration(mBank->GetPrebufferMode(), mBank->GetBufferedTimeToKeep());
}

CmTable::~CmTable() {
    // The destructors of the cursors call this object to close their columns, so they must run before its members are
    // destroyed.
    mReadCursors.clear();
    if (mWriter.cursor) (void)mWriter.cursor->Close();
    mWriter.cursor.reset();
    mWriter.columns.clear();
    CloseAll();
}

// --- Opening and closing ---

void CmTable::Open() {
    SmRepairInfo repairInfo;
    Open(repairInfo);
}

void CmTable::Open(SmRepairInfo& repairInfo) {
    TraceTableOpenStart(this, mBank->GetName().c_str());
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // The columns of a deactivated table are not built, because its column banks can be destroyed at any moment.
        if (!mOpen && mActive) BuildColumns(repairInfo);
        mOpen = true;
        ++mOpenCount;
    }
    TraceTableOpenStop(this);
}

void CmTable::BuildColumns(SmRepairInfo& repairInfo) {
    try {
        mBank->HoldFolder();
        for (CmColumnBank* const bank : mBank->GetColumnBanks()) OpenIfSpecial(AddColumnObject(*bank), repairInfo);
        if (!mBank->IsWritable() && IsLiveTable()) NmError::Attempt([this] { ReadPlaceAgain(*mBank); });
        mBuffering = false;
        CheckCommitSequence();
        if (mSpecial.master != nullptr) mSpecial.master->SetSignatureHash(std::exchange(mInheritedChainLink, {}));
    } catch (const CmError& error) {
        CloseAll();
        NM_THROW(CmTableError, "Error opening table!", CmTableError::Open, error);
    }
}

void CmTable::Close() {
    TraceTableCloseStart(this, mBank->GetName().c_str());
    {
        const CmScopedCriticalSectionLock lock(mLock);
        if (mOpenCount != 0) --mOpenCount;
        CloseIfUnused();
    }
    TraceTableCloseStop(this);
}

void CmTable::CloseIfUnused() {
    if (mOpen && mOpenCount == 0 && !mKeptOpen && !HasCursors()) CloseAll();
}

void CmTable::CloseAll() {
    // Closing the column would remove the buffered records anyway. Hashes of committed records after them can be signed
    // only once they are gone.
    if (CmTableColumn* const master = mActive ? mSpecial.master : nullptr)
        NmError::Attempt([master] { master->ClearBuffer({}, SmClearBuffer::Everything); });
    CommitSignature();
    mSpecial = {};
    mColumns.clear();
    mDeletedColumns.clear();
    mBank->ReleaseFolder();
    mOpen = false;
}

bool CmTable::IsOpen() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mOpen;
}

void CmTable::KeepOpen(bool keep) {
    const CmScopedCriticalSectionLock lock(mLock);
    mKeptOpen = keep;
    CloseIfUnused();
}

bool CmTable::IsKeptOpen() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mKeptOpen;
}

void CmTable::ReleaseKeptOpenIfIdle() {
    if (mKeptOpen && !HasBufferedRecords()) KeepOpen(false);
}

// --- Deactivation ---

void CmTable::Deactivate() {
    const CmScopedCriticalSectionLock lock(mLock);
    // The flags are set before the columns are deactivated, so that a reader whose column fails can tell why.
    mActive = false;
    for (const auto& reader : mReadCursors) reader.cursor->Deactivate();
    DeactivateWriter();
    for (const auto& [name, column] : mColumns) column->Deactivate();
    mBank->SetWritable(false);
    mBank->ReleaseFolder();  // The disk may be unmounted while a client still has the table.
}

void CmTable::DeactivateWriter() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mWriter.cursor) mWriter.cursor->Deactivate();
}

void CmTable::DeactivateAndStopDumps() {
    const CmScopedCriticalSectionLock lock(mLock);
    Deactivate();
    StopDumpReader();
    if (mDumpWriter) mDumpWriter->Deactivate();
}

void CmTable::Detach() {
    const CmScopedCriticalSectionLock lock(mLock);
    DeactivateAndStopDumps();
    mBank->Detach();
}

void CmTable::ReleaseAndDeactivate() {
    const CmScopedCriticalSectionLock lock(mLock);
    KeepOpen(false);
    DeactivateAndStopDumps();
}

void CmTable::ThrowIfNotActive() const {
    if (!mActive) NM_THROW(CmTableError, "Table '" + GetName() + "' is not active.", CmTableError::NotActive);
    if (mPlayedOnly)
        NM_THROW(CmTableError, "Table '" + GetName() + "' can only be played until its disk allows its repair.",
                 CmTableError::NotActive);
}

// --- Repair ---

bool CmTable::NeedsRepair() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mOpen)
        NM_THROW(CmTableError, "Table must be closed before it can be checked whether a repair is necessary!",
                 CmTableError::NotClosed);
    for (CmColumnBank* const bank : mBank->GetColumnBanks())
        if (CmTableColumn::NeedsRepair(*bank, mSettings)) return true;
    return false;
}

bool CmTable::HasFatalError() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::any_of(mColumns.begin(), mColumns.end(),
                       [](const auto& each) { return each.second->IsOpen() && each.second->HasFatalError(); });
}

void CmTable::CheckCommitSequence() {
    if (mSpecial.master == nullptr || mSpecial.commitSequence == nullptr) return;
    const CmTimeSlice master = mSpecial.master->GetColumnTimeSlice();
    if (!master.IsValid()) return;
    const CmTimeSlice sequences = mSpecial.commitSequence->GetColumnTimeSlice();
    if (master.IsEmpty() && !sequences.IsValid()) return;
    if (master.GetBegin() >= sequences.GetBegin() && master.GetEnd() <= sequences.GetEnd()) return;

    PostEvent(SmEventId::CommitSequenceOutOfSync, SmSeverity::Warning,
              "Commit sequence column (" + sequences.GetAsString() + ") is out of sync with master table column (" +
                  master.GetAsString() + ") in table " + GetName());
    if (!mBank->IsWritable()) return;

    const std::string expanding = "Expanding commit sequence column to match time slice of master table column";
    PostEvent(SmEventId::ExpandingCommitSequenceBegun, SmSeverity::Warning, expanding + " in table " + GetName());
    try {
        mSpecial.commitSequence->ExpandTimeSlice(master);
    } catch (const CmError& error) {
        PostEvent(SmEventId::ExpandingCommitSequenceFailed, SmSeverity::FatalError,
                  expanding + " failed!\n\n" + error.GetDescription());
        // A table on a full disk can still be played. The next opening tries again.
        if (!mSpecial.commitSequence->HasFatalError()) throw;
        return mSpecial.commitSequence->HandleFatalError();
    }
    PostEvent(SmEventId::ExpandingCommitSequenceSucceeded, SmSeverity::Info, expanding + " succeeded!");
}

void CmTable::RefreshColumnBanks(SmRepairInfo& repairInfo) {
    const CmScopedTableOpen open(*this, repairInfo);
    std::list<std::string> names = GetColumnNames();
    // A sequence that a crash has left open lasts until the end of the other columns.
    const auto isSequence = [](const std::string& name) { return name == CommitSequenceColumnName; };
    names.sort([&](const std::string& a, const std::string& b) { return !isSequence(a) && isSequence(b); });
    for (const std::string& name : names)
        CmScopedColumn(*this, OpenTableColumn(name, repairInfo))->RefreshCachedRecordValues();
}

void CmTable::RefreshColumnRecordCache() { ComputeColumnSummaries(); }

}  // namespace NmDatabase
