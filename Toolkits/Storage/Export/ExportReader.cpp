/*
 * Turns the data of an inner source into items that a table can store, and marks those before
 * which a writer may have to act. The constructor opens the first run; after that come Connect,
 * MoveTo, and Read until it returns nothing. ConnectToNextRun replaces the source, so it needs a
 * new MoveTo before the next Read. MoveTo and Fetch reach the source through CallSource, which
 * turns a failure after a cancel into a plain false. The previous item and the number of losses
 * are kept between calls of Read, which compares each new item with them.
 */
#include "Toolkits/Storage/Export/ExportReader.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Storage/Source/RecordReader.h"

using NmDatabase::CmRecord;
using NmDatabase::SmRecordData;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

using CmReadError = CmStreamError<ImStreamError::Read>;

SmRecordData Describe(const ImData& data) {
    return {CmTimeStamp(data.GetBeginTimeStamp()), CmTimeStamp(data.GetEndTimeStamp()), 0, data.GetDataSize(),
            data.GetDataPointer()};
}

SmExportItem MakeItem(std::unique_ptr<ImData> data) {
    SmExportItem item;
    item.isTranscoded = data->GetProperty(PropertyKeys::Transcoded) != nullptr;
    // A source adds the original only to signed data. That of a transcoded item would be the picture without its mask.
    const auto* const original =
        dynamic_cast<const ImDataProperty*>(data->GetProperty(PropertyKeys::OriginalDataForSigning));
    const bool usesOriginal = original != nullptr && original->GetValue() != nullptr && !item.isTranscoded;
    const ImData& stored = usesOriginal ? *original->GetValue() : *data;

    if (const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&stored)) {
        // Set even for a vector with one element, so that CopyTo keeps its structure. An empty
        // vector gives no parts, and Read skips it.
        item.hasSubRecords = true;
        for (const ImMediaData* element : vector->GetMediaDataVector()) item.parts.push_back(Describe(*element));
    } else {
        item.parts.push_back(Describe(stored));
    }
    // This moves only the owner, not the object, so the addresses in the parts stay valid for as
    // long as the item keeps its data.
    item.data = std::move(data);
    return item;
}

[[noreturn]] void ThrowOutOfOrder(CmTimeStamp time) {
    throw CmReadError("Received a data record that begins before the previous one has ended: " +
                      time.GetAsRFC3339String(true));
}

}  // namespace

void SmExportItem::CopyTo(CmRecord& record) const {
    if (hasSubRecords) return record.SetContent(parts);
    // Outside a vector, MakeItem stores exactly one part, so there is a first one.
    const SmRecordData& part = parts.front();
    record.EnsureCapacity(part.size);
    record.SetData(part.size, part.data);
    record.SetTimeSlice({part.begin, part.end});
}

const std::vector<std::uint8_t>* SmExportItem::GetBytes(const std::string& property) const {
    const auto* const bytes = dynamic_cast<const ImByteArrayProperty*>(data->GetProperty(property));
    return bytes != nullptr ? &bytes->GetValue() : nullptr;
}

CmExportReader::CmExportReader(CmExportSourceFactory& factory, std::string source, std::vector<SmRecordingRun> runs,
                               const SmRunControl& control, std::string duplicateMessage)
    : mFactory(factory),
      mDescription(std::move(source)),
      mRuns(std::move(runs)),
      mControl(control),
      mDuplicateMessage(std::move(duplicateMessage)) {
    // The list belongs to the factory and may hold losses from earlier use. It must start empty to
    // agree with mNotedLosses, which starts at 0.
    mFactory.GetPassedRecords().Clear();
    OpenSource();
}

void CmExportReader::OpenSource() {
    mSource.reset();
    mSource.emplace(mFactory, mDescription, mRuns[mRun]);
    if (!mSource->IsOpen())
        throw CmConfigurationError<ImConfigurationError::Invalid>(
            "Could not create source toolkit from configuration!");
}

template <class Call>
bool CmExportReader::CallSource(const Call& call) {
    try {
        if (mControl.isCancelled()) return false;
        return call();
    } catch (const ImToolkitError&) {
        if (mControl.isCancelled()) return false;
        throw;
    }
}

bool CmExportReader::Connect(const std::set<std::string>& properties) {
    // Kept because ConnectToNextRun has to connect the next source with the same properties.
    mProperties = properties;
    return mSource->Connect(mProperties, mControl.isCancelled);
}

bool CmExportReader::ConnectToNextRun() {
    if (mControl.isCancelled() || mRun + 1 == mRuns.size()) return false;
    ++mRun;
    OpenSource();
    return Connect(mProperties);
}

bool CmExportReader::MoveTo(std::int64_t time, std::int64_t end) {
    mHasFetched = false;
    // The first item after a move has no predecessor, so it is neither a duplicate nor goes back.
    mPreviousItem = {};
    return CallSource([&] {
        if (!mSource->MoveTo(time, end)) return false;
        // The source goes by the times of the records. If a recorder has set them back, there are earlier pictures.
        const std::unique_ptr<ImData> item = mSource->GetNextData();
        const auto* const record =
            item ? dynamic_cast<const ImUTCTimeProperty*>(item->GetProperty(RecordBeginTime)) : nullptr;
        // For example, 10000 is wanted, and the item found begins at 10500 with a record time of
        // 9800. The correction is -700, so the source moves again, to 9300. Without an item the
        // correction is 0, and the item is not touched below.
        const std::int64_t correction = record != nullptr ? record->GetValue() - item->GetBeginTimeStamp() : 0;
        return correction >= 0 || item->GetBeginTimeStamp() <= time ||
               mSource->MoveTo(std::max(time + correction, AnyTime.GetBegin().GetAsMilliseconds()), end);
    });
}

std::unique_ptr<ImData> CmExportReader::Fetch() {
    // MoveTo has already placed the source on an item, so the first call after it must not
    // advance, or that item would be lost.
    if (std::exchange(mHasFetched, true) && !CallSource([&] { return mSource->MoveNext(); })) return nullptr;
    std::unique_ptr<ImData> data;
    CallSource([&] {
        data = mSource->GetNextData();
        // The source may end with records that cannot be read.
        if (!data && GetPassedRecords().Count() == 0)
            throw CmReadError("From underlying source toolkit could not be retrieved!");
        return true;
    });
    return data;
}

std::optional<SmExportItem> CmExportReader::Read(std::int64_t lastTime) {
    while (std::unique_ptr<ImData> data = Fetch()) {
        mLatestTime = data->GetBeginTimeStamp();
        // An item that begins exactly at the limit is still returned. A later one is dropped, and
        // another Read would continue behind it.
        if (mLatestTime > lastTime) break;
        SmExportItem item = MakeItem(std::move(data));
        if (item.parts.empty()) continue;
        CheckOrder(item);
        const std::size_t losses = GetPassedRecords().Count();
        // Compares with the number at the previous item: for 0, 2 and 2 losses, only the second
        // item is marked.
        item.followsLoss = std::exchange(mNotedLosses, losses) != losses;
        item.recordingPlace = mRuns[mRun].recorded.first;
        return item;
    }
    return std::nullopt;
}

// A table drops whatever goes back in time, without failing.
void CmExportReader::CheckOrder(SmExportItem& item) {
    const CmTimeSlice slice(item.parts.front().begin, item.parts.back().end);
    if (mPreviousItem.IsValid() && slice.GetBegin() == mPreviousItem.GetBegin())
        throw CmReadError(mDuplicateMessage + slice.GetBegin().GetAsRFC3339String(true));
    // After an item from 100 to 140, one that begins at 120 goes back, and one at 140 does not.
    // One at 100 has already failed above.
    item.goesBack = mPreviousItem.IsValid() && slice.GetBegin() < mPreviousItem.GetEnd();
    for (std::size_t i = 1; i < item.parts.size(); ++i)
        if (item.parts[i].begin < item.parts[i - 1].end) ThrowOutOfOrder(item.parts[i].begin);
    mPreviousItem = slice;
}

}  // namespace NmToolkit
