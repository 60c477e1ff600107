#include "Database/Engine/Archiving/ThinningCopy.h"

#include <algorithm>
#include <list>
#include <memory>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmDatabase {

using NmError::CmError;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace {

NmMediaProcessing::SmStreamPacketHeader ReadFirstHeader(const CmRecord& record) {
    const auto packet =
        record.GetSubRecords().empty() ? record.GetPayload() : record.GetSubRecords().front().GetPayload();
    return {packet.data(), packet.size()};
}

}  // namespace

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
    if (isMaster) mNextVideo = mNextOther = reader.GetTimeSlice().GetBegin();
    bool isFirst = true;
    do {
        if (!mProgress.OnProgress(100.0 * static_cast<double>(mDone) / static_cast<double>(mTotal)))
            NM_THROW(CmError, "Operation cancelled!");
        reader.GetRecord(mRecord);
        ++mDone;
        if (isMaster && !IsKept() && !isFirst) {
            for (const NmTimeStamp::CmTimeSlice& slice : GetHashedSlices(mRecord)) mRemovedSlices.insert(slice);
            continue;
        }
        isFirst = false;
        if (isMaster && mLink.onlyFirstSubRecord) KeepOnlyFirstSubRecord();
        if (column.GetType() == SmColumnKind::Signature && !RebuildSignature(column.GetName())) return;
        writer.AddRecord(mRecord);
    } while (reader.MoveNext());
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
// Sound and other media are thinned apart from the video, because they could otherwise take the place of every picture.
bool CmThinningCopy::IsKept() {
    const std::int64_t step = mLink.minimumTimeBetweenRecords.GetTicks();
    if (step <= 0 && !mLink.onlyFirstSubRecord) return true;
    const NmMediaProcessing::SmStreamPacketHeader header = ReadFirstHeader(mRecord);
    // Without the rest of its group, a record that continues one cannot be decoded.
    if (header.IsVideo() && !header.keyFrame) return false;
    if (step <= 0) return true;
    CmTimeStamp& next = header.IsVideo() ? mNextVideo : mNextOther;
    const CmTimeStamp begin = mRecord.GetBeginTime();
    if (begin < next) return false;
    next = next + CmTimeSpan::FromTicks(((begin - next).GetTicks() / step + 1) * step);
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
