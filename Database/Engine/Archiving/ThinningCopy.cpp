#include "Database/Engine/Archiving/ThinningCopy.h"

#include <algorithm>
#include <list>
#include <memory>

namespace NmDatabase {

using NmError::CmError;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

void CmThinningCopy::Run() {
    std::list<std::string> names;
    for (const std::string& name : mSource.GetColumnNames()) {
        const CmScopedColumn column(mSource, mSource.OpenTableColumn(name));
        mTotal += column->GetNumberOfRecords(SmVisibility::Committed);
        names.insert(column->GetType() == SmColumnKind::Master ? names.begin() : names.end(), name);
    }
    for (const std::string& name : names) CopyColumn(name);
}

void CmThinningCopy::CopyColumn(const std::string& name) {
    const CmScopedColumn source(mSource, mSource.OpenTableColumn(name));
    const auto closeReader = [&](CmReadCursor* cursor) { source->CloseReadCursor(cursor); };
    const std::unique_ptr<CmReadCursor, decltype(closeReader)> reader(source->OpenReadCursor(SmVisibility::Committed),
                                                                      closeReader);
    if (!reader->MoveFirst()) return;

    const CmScopedColumn target(mTarget, mTarget.CreateTableColumnExclusively(name));
    {
        const auto closeWriter = [&](CmWriteCursor* cursor) { target->CloseWriteCursor(cursor); };
        const std::unique_ptr<CmWriteCursor, decltype(closeWriter)> writer(target->OpenWriteCursorUntyped(),
                                                                           closeWriter);
        CopyRecords(*source, *reader, *writer);
    }
    // Closing the cursor stores the indexes, but does not throw if that fails. The source is deleted after the copy, so
    // the failure must be noticed here.
    if (const auto error = target->GetFatalError()) NM_THROW(CmError, "Error storing the archived column!", *error);
    target->UpdateCachedRecordValues();
}

void CmThinningCopy::CopyRecords(const CmTableColumn& column, CmReadCursor& reader, CmWriteCursor& writer) {
    const bool isMaster = column.GetType() == SmColumnKind::Master;
    const bool thins = isMaster && mLink.minimumTimeBetweenRecords > CmTimeSpan();
    CmTimeStamp nextAllowed = reader.GetTimeSlice().GetBegin();
    do {
        if (!mProgress.OnProgress(100.0 * static_cast<double>(mDone) / static_cast<double>(mTotal)))
            NM_THROW(CmError, "Operation cancelled!");
        reader.GetRecord(mRecord);
        if (isMaster && mLink.onlyFirstSubRecord) KeepOnlyFirstSubRecord();
        if (column.GetType() == SmColumnKind::Signature && !RebuildSignature(column.GetName())) return;
        writer.AddRecord(mRecord);
        ++mDone;
    } while (reader.MoveNext() && (!thins || SkipRecords(reader, nextAllowed)));
}

void CmThinningCopy::KeepOnlyFirstSubRecord() {
    const std::vector<CmRecord>& subRecords = mRecord.GetSubRecords();
    if (subRecords.size() <= 1) return;
    const std::vector<NmTimeStamp::CmTimeSlice> slices = GetHashedSlices(mRecord);
    mRemovedSlices.insert(slices.begin() + 1, slices.end());
    CmRecord first(subRecords.front().GetTotalSize(), 0);
    first.AddSubRecord(subRecords.front());
    first.SetFlags(mRecord.GetFlags());
    mRecord.Swap(first);
}

// Divides the time since the column's first record into steps of equal length, and keeps the first record of each step.
bool CmThinningCopy::SkipRecords(CmReadCursor& reader, CmTimeStamp& nextAllowed) {
    const std::int64_t step = mLink.minimumTimeBetweenRecords.GetTicks();
    const std::int64_t steps =
        std::max<std::int64_t>((reader.GetTimeSlice().GetBegin() - nextAllowed).GetTicks() / step, 1);
    nextAllowed = nextAllowed + CmTimeSpan::FromTicks(steps * step);
    while (reader.GetTimeSlice().GetBegin() < nextAllowed) {
        reader.GetRecord(mRecord);
        for (const NmTimeStamp::CmTimeSlice& slice : GetHashedSlices(mRecord)) mRemovedSlices.insert(slice);
        ++mDone;
        if (!reader.MoveNext()) return false;
    }
    return true;
}

bool CmThinningCopy::RebuildSignature(const std::string& column) {
    try {
        auto source = std::make_unique<CmSignature>();
        source->DeserializeFromRecord(&mRecord);
        CmSignature signature;
        signature.SetHashingAlgorithm(source->GetHashingAlgorithm());
        signature.SetInitialHash(mChainHash);
        signature.CopyHashesExcept(*source, mRemovedSlices);
        signature.SetUnchained(source->IsUnchained());
        signature.SetSourceSignature(std::move(source));
        mChainHash = signature.Sign(mTarget.GetSigningCertificate());
        mRecord.Swap(*signature.SerializeToRecord());
        return true;
    } catch (const CmError& error) {
        mSource.PostEvent(SmEventId::SigningArchiveFailed, SmSeverity::Error,
                          "Signing records for new archive " + mSource.GetName() +
                              " failed. Remaining signatures of table will not be generated!\n\n" +
                              error.GetDescription(),
                          column);
        return false;
    }
}

}  // namespace NmDatabase
