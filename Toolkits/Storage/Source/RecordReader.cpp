/*
 * Turns the record at a database cursor into a toolkit data object: media with properties, a
 * motion level grid or sequence information. The constructor matches the requested names against
 * StorageProperties and collects the columns they need, with the primary column always first. Read
 * then fetches all these columns in one call and chooses the result by the primary column. Only
 * media gets properties: MakeMedia wraps the parts of the record as packets, and MakeProperties
 * runs the selected rows' functions over what was fetched.
 */
#include "Toolkits/Storage/Source/RecordReader.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "Database/Record/DamagedSubRecords.h"
#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Data/RawDataFactory.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Storage/Server/RecordFlags.h"

using namespace NmDatabase;
using NmCountedPtr::CmCountedPtrTSFast;
using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmToolkit {

using enum SmStorageColumn;

// In the order of SmStorageColumn.
constexpr std::array<const char*, 6> ColumnNames{
    MediaColumnName,     CommitSequenceColumnName,    MotionColumnName,
    SignatureColumnName, ExportedSignatureColumnName, MotionLevelGridColumnName};

// Holds the results of a single Read. Entries are indexed by the value of the column, not by its
// position in mColumns.
struct SmFetchedRecords {
    // Returns null if the column was not fetched or has no record at this time.
    const CmRecord* operator[](SmStorageColumn column) const { return records[static_cast<std::size_t>(column)].get(); }

    // Ownership is shared so that packets can keep the media record after this struct is gone.
    std::array<std::shared_ptr<const CmRecord>, ColumnNames.size()> records;
    CmTimeSlice previous, next;       // The neighbours of the media record.
    std::vector<CmTimeSlice> motion;  // The periods of motion that overlap the media record.
};

struct SmStorageProperty {
    // Bits that can be combined. Mergeable rows remain available with several tables, OnParts rows
    // are also read for each part, OfNeighbour makes Read ask for the adjacent time slices, and
    // ForExport switches on the check of the packets' times in MakeMedia.
    enum SmTraits : unsigned { None = 0, Mergeable = 1, OnParts = 2, OfNeighbour = 4, ForExport = 8 };

    const char* name;
    SmStorageColumn column;
    unsigned traits;
    // Returns a new property for the media record or one of its parts, or null. It is null itself for the names that
    // only tell a host whether a column can be played.
    ImProperty* (*read)(const SmFetchedRecords& fetched, const CmRecord& media);
};

namespace {

// The milliseconds by which a recorder may have corrected a camera's clock. See doc/database-export.md.
constexpr std::int64_t LargestCorrection = 10'000;

const char* GetName(SmStorageColumn column) { return ColumnNames[static_cast<std::size_t>(column)]; }

// The arguments choose the neighbour and which of its ends to take, so one function serves four
// rows of the table. Without a valid neighbour the property is left out.
template <CmTimeSlice SmFetchedRecords::*Neighbour, auto GetTime>
ImProperty* ReadTime(const SmFetchedRecords& fetched, const CmRecord&) {
    const CmTimeSlice& slice = fetched.*Neighbour;
    return slice.IsValid() ? new CmUTCTimeProperty((slice.*GetTime)().GetAsMilliseconds()) : nullptr;
}

template <SmStorageColumn Column>
ImProperty* ReadPayload(const SmFetchedRecords& fetched, const CmRecord&) {
    if (fetched[Column] == nullptr) return nullptr;
    const auto payload = fetched[Column]->GetPayload();
    return new CmByteArrayProperty(std::vector<std::uint8_t>(payload.begin(), payload.end()));
}

// The number is kept in the flags of the sequence record, not in its payload.
ImProperty* ReadSequenceNumber(const SmFetchedRecords& fetched, const CmRecord&) {
    return fetched[Sequence] ? new CmInt64Property(static_cast<std::int64_t>(fetched[Sequence]->GetFlags())) : nullptr;
}

// The fetched periods cover the whole media record, so each part is compared by itself. With
// motion from 600 to 800 in a record from 0 to 1000, a part from 0 to 500 gives false and the
// record true. Without any motion the value is false, not null.
ImProperty* ReadHasMotion(const SmFetchedRecords& fetched, const CmRecord& media) {
    const CmTimeSlice slice = media.GetTimeSlice();
    return new CmBooleanProperty(std::any_of(fetched.motion.begin(), fetched.motion.end(),
                                             [&](const CmTimeSlice& motion) { return motion.Overlaps(slice); }));
}

// This row lacks OnParts, so `media` is the whole record, whose time can differ from that of its
// packets.
ImProperty* ReadRecordBeginTime(const SmFetchedRecords&, const CmRecord& media) {
    return new CmUTCTimeProperty(media.GetBeginTime().GetAsMilliseconds());
}

ImProperty* ReadExportDisallowed(const SmFetchedRecords&, const CmRecord& media) {
    return new CmBooleanProperty((media.GetFlags() & SmMediaRecordFlags::ExportDisallowed) != 0);
}

using enum SmStorageProperty::SmTraits;
constexpr auto Begin = &CmTimeSlice::GetBegin, End = &CmTimeSlice::GetEnd;

// With several tables, the rows for HasMotion, both signatures, the grid and "Motion_Sequence"
// drop out. Rows may share a column, which is still fetched only once.
constexpr SmStorageProperty StorageProperties[] = {
    {PropertyKeys::NextBeginTime, Media, Mergeable | OfNeighbour, ReadTime<&SmFetchedRecords::next, Begin>},
    {PropertyKeys::NextEndTime, Media, Mergeable | OfNeighbour, ReadTime<&SmFetchedRecords::next, End>},
    {PropertyKeys::PreviousBeginTime, Media, Mergeable | OfNeighbour, ReadTime<&SmFetchedRecords::previous, Begin>},
    {PropertyKeys::PreviousEndTime, Media, Mergeable | OfNeighbour, ReadTime<&SmFetchedRecords::previous, End>},
    {PropertyKeys::SequenceNumber, Sequence, Mergeable | OnParts, ReadSequenceNumber},
    {PropertyKeys::HasMotion, Motion, OnParts, ReadHasMotion},
    {PropertyKeys::RecordedSignatures, RecordedSignatures, ForExport, ReadPayload<RecordedSignatures>},
    {PropertyKeys::ExportedSignatures, ExportedSignatures, ForExport, ReadPayload<ExportedSignatures>},
    {PropertyKeys::ExportDisallowed, Media, Mergeable | ForExport, ReadExportDisallowed},
    {RecordBeginTime, Media, Mergeable, ReadRecordBeginTime},
    {PropertyKeys::MotionLevelGrid, MotionLevelGrid, None, ReadPayload<MotionLevelGrid>},
    {"Motion_Sequence", Motion, None, nullptr},
    {"Recording_Sequence", Sequence, Mergeable, nullptr},
};

// A packet inside a record, which it keeps in memory. The factory copies a packet that does not own its bytes, so this
// one claims to own them for as long as it exists.
class CmRecordPacket final : public NmMediaProcessing::CmGenericByteData {
public:
    // `part` must be `record` itself or lie within it, because only `record` is kept alive.
    CmRecordPacket(std::shared_ptr<const CmRecord> record, const CmRecord& part)
        : CmGenericByteData(part.GetData(), part.GetDataSize()), mRecord(std::move(record)) {
        SetReleaseOnDestruction(true);
        SetBufferOwner(true);
    }
    // The base destructor runs after this one, when mRecord has already been released, so it must
    // no longer find the claim to the bytes.
    ~CmRecordPacket() override { SetBufferOwner(false); }

private:
    const std::shared_ptr<const CmRecord> mRecord;
};

// Asking for the id of a missing column would be reported as an error of the database.
bool HasColumn(const CmRecordReader::CmCursor& cursor, const char* name) {
    // Only columns of the same kind as `name` are listed, and names are compared without regard to
    // case.
    std::list<std::string> names;
    cursor.GetColumnNamesOfType(GetStandardColumn(name).kind, names);
    return std::any_of(names.begin(), names.end(),
                       [&](const std::string& each) { return NmCommon::EqualsNoCase(each, name); });
}

std::unique_ptr<ImData> MakeGrid(const CmRecord& record) {
    try {
        auto grid = CmRawDataFactory().CreateMotionLevelGridData(record.GetData(), record.GetDataSize(),
                                                                 record.GetBeginTime(), record.GetEndTime(), nullptr);
        // A failed cast throws std::bad_cast, which the handler below turns into the same
        // integrity error.
        dynamic_cast<const ImMotionLevelGridData&>(*grid).GetMotionLevels();  // This validates the bytes.
        return grid;
    } catch (const std::exception& error) {
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(error.what());
    }
}

}  // namespace

// The primary column is not checked with HasColumn, so the table must have it. Its id is asked
// through mCursor, which therefore has to be declared before mColumnIds.
CmRecordReader::CmRecordReader(std::shared_ptr<CmCursor> cursor, const SmStorageSourceSettings& settings,
                               const std::set<std::string>& requested)
    : mCursor(std::move(cursor)),
      mColumns{settings.primaryColumn},
      mColumnIds{mCursor->GetColumnId(GetName(settings.primaryColumn))} {
    // Requested names that match no row, or a row that cannot be merged, are passed over without
    // an error. GetSupportedProperties shows what is left.
    const bool isMerged = settings.tableNames.size() > 1;
    for (const SmStorageProperty& property : StorageProperties)
        if (requested.contains(property.name) && (!isMerged || (property.traits & Mergeable))) Support(property);
}

void CmRecordReader::Support(const SmStorageProperty& property) {
    if (!HasColumn(*mCursor, GetName(property.column))) return;
    mProperties.push_back(&property);
    // The name already counts as supported here, but without a reader or with another primary
    // column there is nothing more to fetch.
    if (property.read == nullptr || mColumns.front() != Media) return;
    mNeedsNeighbours = mNeedsNeighbours || (property.traits & OfNeighbour);
    mHasPartProperties = mHasPartProperties || (property.traits & OnParts);
    mIsExported = mIsExported || (property.traits & ForExport);
    // The flags are set before this return, because a row may need one without a new column.
    // NextBeginTime uses Media, which is already first in the list, yet has to set
    // mNeedsNeighbours.
    if (std::find(mColumns.begin(), mColumns.end(), property.column) != mColumns.end()) return;
    // Both lists grow together, as Read relies on the same index in each.
    mColumns.push_back(property.column);
    mColumnIds.push_back(mCursor->GetColumnId(GetName(property.column)));
}

std::set<std::string> CmRecordReader::GetSupportedProperties() const {
    std::set<std::string> names;
    for (const SmStorageProperty* property : mProperties) names.insert(property->name);
    return names;
}

NmDatabase::CmColumnId CmRecordReader::GetSequenceColumnId() const {
    return mCursor->GetColumnId(CommitSequenceColumnName);
}

std::unique_ptr<ImData> CmRecordReader::Read() {
    SmFetchedRecords fetched;
    std::vector<SmRecordRequest> requests(mColumns.size());
    // The first request is for Media whenever this flag is set, since Support returns early for
    // other primary columns.
    if (mNeedsNeighbours) requests.front() = {nullptr, &fetched.previous, &fetched.next};
    // Starts at 1 because motion as the primary column is returned as sequence information,
    // without a list of overlapping periods.
    for (std::size_t i = 1; i < mColumns.size(); ++i)
        if (mColumns[i] == Motion) requests[i].overlapping = &fetched.motion;
    // The requests point into `fetched`, which must stay in place during this call.
    mCursor->GetRecords(mColumnIds, requests);
    for (std::size_t i = 0; i < mColumns.size(); ++i)
        fetched.records[static_cast<std::size_t>(mColumns[i])] = std::move(requests[i].record);

    const SmStorageColumn primary = mColumns.front();
    const CmRecord* const record = fetched[primary];
    // Only the primary record is required. If another column has none at this time, its reader
    // copes with that, mostly by leaving out the property.
    if (record == nullptr) NM_THROW(CmError, "No Record Data");
    if (primary == Media) return MakeMedia(fetched);
    if (primary == MotionLevelGrid) return MakeGrid(*record);
    // Reached for primary columns other than Media and MotionLevelGrid.
    return CmRawDataFactory().CreateSequenceInfoData(record->GetBeginTime(), record->GetEndTime(),
                                                     mCursor->GetTimeSlice(GetPrimaryColumnId()), nullptr);
}

// Gives the slice of the primary record only if the cursor's time lies in it. At 1500, a record
// from 2000 to 2040 gives a default slice. The time is read outside the try block because the
// handler needs it.
CmTimeSlice CmRecordReader::GetCurrentSlice() {
    const NmTimeStamp::CmTimeStamp time = mCursor->GetCurrentTimeStamp();
    try {
        const CmTimeSlice record = mCursor->GetTimeSlice(GetPrimaryColumnId());
        return record.Contains(time) ? record : CmTimeSlice();
    } catch (const CmError&) {
        return {time, time};  // Its header is damaged too.
    }
}

std::unique_ptr<ImData> CmRecordReader::MakeMedia(SmFetchedRecords& fetched) {
    const CmRecord& record = *fetched[Media];
    // A record without sub-records counts as its own single part, so the loop below serves both
    // forms.
    const std::span<const CmRecord> parts =
        record.GetSubRecords().empty() ? std::span(&record, 1) : std::span(record.GetSubRecords());
    std::vector<CmSharedPacket> packets;
    packets.reserve(parts.size());
    CmMediaDataFactory::SubProperties partProperties;
    for (const CmRecord& part : parts) {
        packets.push_back(
            CmCountedPtrTSFast<CmRecordPacket>::Make(fetched.records[static_cast<std::size_t>(Media)], part));
        // The list is either empty or has one entry per packet, in the same order.
        if (mHasPartProperties) partProperties.push_back(MakeProperties(fetched, &part));
    }

    // The parts that can be read are still delivered, and the loss is only noted. If the last of
    // them ends at 4040 and the record at 4500, the note covers 4040 to 4500.
    if (!record.GetSubRecords().empty() && HasDamagedSubRecords(record))
        CmPassedRecords::Note(CmUnreadableRecordError({parts.back().GetEndTime(), record.GetEndTime()},
                                                      "The rest of the record is damaged."));

    CmMediaDataFactory factory;
    // A video block is split into packets, but its signature covers the block.
    if (fetched[RecordedSignatures] || fetched[ExportedSignatures])
        factory.SetOriginalDataPropertyName(PropertyKeys::OriginalDataForSigning);
    std::unique_ptr<ImData> data = factory.CreateMediaData(packets, parts.front().GetBeginTime(),
                                                           std::move(partProperties), MakeProperties(fetched, nullptr));
    // A null result from the factory becomes an error, so a caller of Read never receives null for
    // media.
    if (!data) NM_THROW(CmError, "The record does not hold valid media packets!");
    // An export goes by the packets' times, so a damaged or forged one could end it early.
    const std::int64_t correction = record.GetBeginTime().GetAsMilliseconds() - data->GetBeginTimeStamp();
    // The difference counts in both directions and exactly 10,000 ms still passes. A record at
    // 20,000 whose packets begin at 5,000 differs by 15,000 and is refused. Playback without any
    // ForExport property skips the check.
    if (mIsExported && std::abs(correction) > LargestCorrection)
        NM_THROW(CmError, "The packets do not have the time of their record at " +
                              record.GetBeginTime().GetAsRFC3339String(true) + "!");
    return data;
}

// A null `part` means the whole record and takes every row that has a reader; a part takes only
// the OnParts rows. The media record must have been fetched, which Read checks before MakeMedia.
std::unique_ptr<ImPropertySet> CmRecordReader::MakeProperties(const SmFetchedRecords& fetched,
                                                              const CmRecord* part) const {
    auto properties = std::make_unique<CmPropertySet>();
    for (const SmStorageProperty* property : mProperties) {
        if (property->read == nullptr || (part != nullptr && !(property->traits & OnParts))) continue;
        // A reader's null leaves the property unset, so a host can tell a missing value from an
        // empty one.
        if (ImProperty* const value = property->read(fetched, part != nullptr ? *part : *fetched[Media]))
            properties->SetProperty(property->name, value);
    }
    return properties;
}

}  // namespace NmToolkit
