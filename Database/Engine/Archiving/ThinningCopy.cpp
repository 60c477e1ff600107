#include "Database/Engine/Archiving/ThinningCopy.h"

#include <chrono>
#include <list>
#include <memory>
#include <optional>

#include "Database/Errors/CodedErrors.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Primitives/Clock/Clock.h"
#include "Primitives/Thread/Deadline.h"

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
    source->SaveRepairedIndexes();  // A player may have opened the column while its disk failed.
    const auto closeReader = [&](CmReadCursor* cursor) { source->CloseReadCursor(cursor); };
    const std::unique_ptr<CmReadCursor, decltype(closeReader)> reader(source->OpenReadCursor(SmVisibility::Committed),
                                                                      closeReader);
    if (!reader->MoveFirst()) {
        // The source will be deleted.
        if (const auto error = source->GetFatalError())
            mSource.PostEvent(SmEventId::DamagedRecords, SmSeverity::Error,
                              "The archive '" + mSource.GetName() + "' is moved without records of column '" + name +
                                  "', whose repair has failed.\n\n" + error->GetDescription(),
                              name);
        return;
    }

    const CmScopedColumn target(mTarget, mTarget.CreateTableColumnExclusively(name));
    {
        const auto closeWriter = [&](CmWriteCursor* cursor) { target->CloseWriteCursor(cursor); };
        const std::unique_ptr<CmWriteCursor, decltype(closeWriter)> writer(target->OpenWriteCursorUntyped(),
                                                                           closeWriter);
        if (source->GetType() == SmColumnKind::Signature)
            CopySignatures(*source, *reader, *writer);
        else
            CopyRecords(*source, *reader, *writer);
    }
    // Closing the cursor stores the indexes, but does not throw if that fails. The source is deleted after the copy, so
    // the failure must be noticed here.
    if (const auto error = target->GetFatalError()) NM_THROW(CmError, "Error storing the archived column!", *error);
    target->UpdateCachedRecordValues();
}

void CmThinningCopy::ReportProgress() {
    if (!mProgress.OnProgress(100.0 * static_cast<double>(mDone) / static_cast<double>(mTotal)))
        NM_THROW(CmError, "Operation cancelled!");
}

// Returns false if the record is damaged.
bool CmThinningCopy::ReadRecord(const CmTableColumn& column, CmReadCursor& reader) {
    ReportProgress();
    ++mDone;
    const CmTimeStamp begin = reader.GetTimeSlice().GetBegin();
    try {
        reader.GetRecord(mRecord);
        return true;
    } catch (const CmError& error) {
        if (!IsAboutDamagedRecord(error)) throw;
        mLost.emplace_back(column.GetName(), begin);
        return false;
    }
}

// The time is limited for the whole archive, because a disk can have thousands of bad sectors.
bool CmThinningCopy::CanReadLostRecord() {
    const NmThread::CmDeadline end = NmThread::CmDeadline::After(CmTimeSpan::FromSeconds(6));
    for (;;) {
        bool isDiskFailing = false;
        for (const auto& [name, begin] : mLost) {
            const CmScopedColumn column(mSource, mSource.OpenTableColumn(name));
            const CmScopedReadCursor cursor(*column, SmVisibility::Committed);
            try {
                if (cursor->MoveTo(begin, SmMoveMode::Nearest) && cursor->GetTimeSlice().GetBegin() == begin) {
                    cursor->GetRecord(mRecord);
                    return true;
                }
            } catch (const CmError& error) {
                isDiskFailing |= NmError::FindCause<NmError::CmSystemError>(error) != nullptr;
            }
            if (end.IsOver()) return false;
        }
        if (!isDiskFailing) return false;
        ReportProgress();
        NmThread::CmClock::Sleep(std::chrono::seconds(1));
    }
}

void CmThinningCopy::CopyRecords(const CmTableColumn& column, CmReadCursor& reader, CmWriteCursor& writer) {
    const bool isMaster = column.GetType() == SmColumnKind::Master;
    if (isMaster) mNextVideo = mNextOther = reader.GetTimeSlice().GetBegin();
    bool isFirst = true;
    do {
        if (!ReadRecord(column, reader)) continue;
        if (isMaster && !IsKept() && !isFirst) {
            for (const NmTimeStamp::CmTimeSlice& slice : GetHashedSlices(mRecord)) mRemovedSlices.insert(slice);
            continue;
        }
        isFirst = false;
        if (isMaster && mLink.onlyFirstSubRecord) KeepOnlyFirstSubRecord();
        writer.AddRecord(mRecord);
    } while (reader.MoveNext());
    // The source would be deleted, although an expert may still save it.
    if (isMaster && isFirst) NM_THROW(CmError, "None of its media can be read.");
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

// Nobody who reads the copy meets a signature without hashes, so the chain leaves those out. Its last signature is
// marked as the end, and each one is therefore held back until the next.
void CmThinningCopy::CopySignatures(const CmTableColumn& column, CmReadCursor& reader, CmWriteCursor& writer) {
    std::optional<CmSignature> held;
    std::unique_ptr<CmSignature> leftOut;  // The last signature of the source, if it was left out.
    std::string link;
    // Reports a failure as an event and returns false.
    const auto attempt = [&](const auto& work) {
        try {
            work();
            return true;
        } catch (const CmError& error) {
            mSource.PostEvent(SmEventId::SigningArchiveFailed, SmSeverity::Error,
                              "Signing records for new archive " + mSource.GetName() +
                                  " failed. Remaining signatures of table will not be generated!\n\n" +
                                  error.GetDescription(),
                              column.GetName());
            return false;
        }
    };
    const auto writeHeld = [&] {
        if (!held) return true;
        std::unique_ptr<CmRecord> record;
        const bool isSigned = attempt([&] {
            held->SetInitialHash(link);
            link = held->Sign(mTarget.GetSigningCertificate());
            record = held->SerializeToRecord();
        });
        if (isSigned) writer.AddRecord(*record);
        return isSigned;
    };
    do {
        if (!ReadRecord(column, reader)) continue;
        CmSignature signature;
        auto source = std::make_unique<CmSignature>();
        const bool isRead = attempt([&] {
            source->DeserializeFromRecord(&mRecord);
            signature.SetHashingAlgorithm(source->GetHashingAlgorithm());
            signature.CopyHashesExcept(*source, mRemovedSlices);
        });
        if (isRead && signature.GetHashes().empty()) {
            leftOut = std::move(source);
            continue;
        }
        if (!writeHeld() || !isRead) return;
        leftOut.reset();
        signature.SetSourceSignature(std::move(source));
        held = std::move(signature);
    } while (reader.MoveNext());
    if (!held) return;
    held->SetUnchained(true);
    // If the server was killed, the next recording continues from the last signature. An earlier thinning has marked
    // that as the end, too.
    if (leftOut && (!leftOut->IsUnchained() || leftOut->GetSourceSignature() != nullptr))
        held->AddSourceSignature(std::move(leftOut));
    writeHeld();
}

}  // namespace NmDatabase
