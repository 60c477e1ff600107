// The operations of CmTable that work on its folder as a whole: archiving and dumps.
#include "Database/Table/Table.h"

#include "Database/Errors/CodedErrors.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

constexpr char BeingArchived[] = "archived to or from";
constexpr char BeingRead[] = "dumped (table dump reader is open)!";
constexpr char BeingWritten[] = "dumped (table dump writer is open)!";

[[noreturn]] void ThrowBusy(const CmTable& table, const char* activity) {
    NM_THROW(CmError, "Unable to continue.'" + table.GetName() + "' is currently being " + activity);
}

// Resets only a state that it has set, so a refused copy does not disturb the one that is running.
class CmScopedArchivingState {
public:
    // If the table refuses the state, the constructor throws and the destructor never runs, so the
    // state set by someone else survives.
    CmScopedArchivingState(CmTable& table, SmArchivingState state) : mTable(table) { table.SetArchivingState(state); }
    ~CmScopedArchivingState() { mTable.SetArchivingState(SmArchivingState::None); }
    CmScopedArchivingState(const CmScopedArchivingState&) = delete;
    CmScopedArchivingState& operator=(const CmScopedArchivingState&) = delete;

private:
    CmTable& mTable;
};

}  // namespace

// --- Mutual exclusion ---

void CmTable::SetArchivingState(SmArchivingState state) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Test and assignment share one lock, so two threads cannot both get past the test. Going back
    // to None is not tested, so the destructor above can always reset the state.
    if (state != SmArchivingState::None) EnsureNotArchivingOrDumping();
    mArchivingState = state;
}

SmArchivingState CmTable::GetArchivingState() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mArchivingState;
}

void CmTable::EnsureNotArchivingOrDumping() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mArchivingState != SmArchivingState::None) ThrowBusy(*this, BeingArchived);
    if (mDumpReader) ThrowBusy(*this, BeingRead);
    if (mDumpWriter) ThrowBusy(*this, BeingWritten);
}

void CmTable::EnsureNoDumpWriter() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mDumpWriter)
        NM_THROW(CmTableError, "Table '" + GetName() + "' is currently being dumped!", CmTableError::BeingDumped);
    // Only the target of an archiving is refused. A table that is being copied from, or that has
    // an open dump reader, passes.
    if (mArchivingState == SmArchivingState::Target) ThrowBusy(*this, BeingArchived);
}

// --- Rewriting the folder ---

void CmTable::OpenForRewrite() {
    // The caller must hold the table's lock, because mOpen is read here without taking it.
    if (mOpen) NM_THROW(CmError, "Cannot open table dump writer for table which is already in use!");
    EnsureNotArchivingOrDumping();
    if (!mBank->IsWritable()) NM_THROW(CmError, "Cannot rewrite table '" + GetName() + "' because it is not writable!");
    // Comes after all checks, so a refused table keeps its contents. From here until
    // UnmarkTemporary the folder counts as temporary.
    mBank->ResetToTemporary();
}

void CmTable::FinishRewrite(password_selection_t selector, const std::string& encryptedPassword,
                            const std::string& password) {
    // In a deactivated table, the calls below would save nothing and still succeed.
    ThrowIfNotActive();
    mBank->ReopenWithPassword(selector, encryptedPassword, password);
    try {
        SmRepairInfo repairInfo;
        RefreshColumnBanks(repairInfo);
        IsLiveTable() ? SaveConfiguration() : SaveStatus();
    } catch (const CmError& error) {
        // The error is both posted as an event and passed on, so the callers do not reach
        // UnmarkTemporary and the folder stays temporary.
        PostEvent(SmEventId::CloseDumpFailed, SmSeverity::Error,
                  "Closing table dump writer of '" + GetName() + "' failed.\n\n" + error.GetDescription());
        throw;
    }
}

void CmTable::ArchiveFrom(CmTable& source, ImProgressSink& progress, password_selection_t selector,
                          const std::string& encryptedPassword) {
    // The source is marked first. Archiving a table to itself is therefore refused, because
    // OpenForRewrite finds that state already set.
    const CmScopedArchivingState reading(source, SmArchivingState::Source);
    // Declared outside the block below, so the state outlasts the lock. During the long copy the
    // lock is free, and the state alone keeps other rewrites and dumps away.
    std::optional<CmScopedArchivingState> writing;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        OpenForRewrite();
        // Set under the same lock as the checks in OpenForRewrite, so nothing can start on this
        // table in between.
        writing.emplace(*this, SmArchivingState::Target);
    }
    // The source table is deactivated before its files are deleted. If that happens during the copy, the copy may be
    // incomplete.
    const auto goOn = [&] { return IsActive() && source.IsActive(); };
    // Asked once more after the copy, because a table can be deactivated after the last check made
    // during copying.
    if (!CmDatabaseStorage::CopyDirectory(source.GetDirectory(), GetDirectory(), progress, goOn) || !goOn())
        NM_THROW(CmError, "Archiving cancelled");
    const std::string password = source.mBank->GetPassword();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        FinishRewrite(selector, encryptedPassword, password);
    }
    // This syncs the whole copy. Queries of the table should not have to wait for that.
    mBank->UnmarkTemporary();
}

void CmTable::ExchangeStorageWith(CmTable& other) {
    const CmScopedCriticalSectionLock lock(mLock);
    mBank->ExchangeState(*other.mBank);
    // Only this table counts the exchange, the other one does not. A changed count tells a caller
    // that the storage behind the table is no longer the same.
    ++mSplitCount;
}

std::uint64_t CmTable::GetSplitCount() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mSplitCount;
}

// --- Dumps ---

std::shared_ptr<ImDumpReader> CmTable::OpenDumpReader(const std::string& key, const std::string& value) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        if (mDumpReader) ThrowBusy(*this, BeingRead);
        std::shared_ptr<ImDumpReader> reader = mDumps.MakeDumpReader(mSettings);
        reader->Open(GetDirectory(), key, value);
        // The member is set only after Open has succeeded, so a failed attempt does not leave the
        // table marked as busy.
        return mDumpReader = std::move(reader);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error opening table dump reader for table '" + GetName() + "'!",
                 CmTableError::OpenDumpReader, error);
    }
}

void CmTable::CloseDumpReader(const ImDumpReader* reader) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Compares identity, so closing an outdated reader does not touch a newer one. The member is
    // emptied before Close runs, so the table is free again even if Close throws.
    if (mDumpReader && mDumpReader.get() == reader) std::exchange(mDumpReader, nullptr)->Close();
}

void CmTable::StopDumpReader() {
    const CmScopedCriticalSectionLock lock(mLock);
    // The reader stays in place and the table stays busy until CloseDumpReader is called.
    if (mDumpReader) mDumpReader->Deactivate();
}

std::shared_ptr<ImDumpWriter> CmTable::OpenDumpWriter() {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // Also refuses a second writer, an open reader and a running archiving, through
        // EnsureNotArchivingOrDumping.
        OpenForRewrite();
        std::shared_ptr<ImDumpWriter> writer = mDumps.MakeDumpWriter(mSettings);
        writer->Open(GetDirectory());
        return mDumpWriter = std::move(writer);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error opening table dump writer for table '" + GetName() + "'!",
                 CmTableError::OpenDumpWriter, error);
    }
}

bool CmTable::CloseDumpWriter(password_selection_t selector, const std::string& encryptedPassword,
                              const std::string& password, const ImDumpWriter* writer, SmDumpOutcome outcome) {
    const CmScopedCriticalSectionLock lock(mLock);
    // False means that this writer is not the current one, and nothing has been changed.
    if (!mDumpWriter || mDumpWriter.get() != writer) return false;
    // The writer must be closed before FinishRewrite opens the files that it wrote. With an
    // outcome other than Finish, the folder simply stays temporary.
    std::exchange(mDumpWriter, nullptr)->Close();
    if (outcome == SmDumpOutcome::Finish) {
        // The marker is removed last. If the imported files cannot be opened, the folder is still temporary and will be
        // deleted.
        FinishRewrite(selector, encryptedPassword, password);
        mBank->UnmarkTemporary();
    }
    return true;
}

}  // namespace NmDatabase
