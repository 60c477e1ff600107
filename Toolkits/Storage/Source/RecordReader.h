// Turns the records under a table read cursor into data objects with the requested properties.
//
// The moves follow the primary column. Read fetches its record, and in the same call those records of other columns
// that the properties are made from, so the position stays.
//
// Not thread-safe. Failures: NmError::CmError, and the toolkit errors named at Read.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Database/Table/ImTableReadCursor.h"
#include "Toolkits/Framework/Properties/PropertySets.h"
#include "Toolkits/Storage/Source/SourceSettings.h"

namespace NmToolkit {

// An ImUTCTimeProperty for exports, with the start of the record. Its packets can have other times.
inline constexpr char RecordBeginTime[] = "Record_Begin_Time";

struct SmStorageProperty;
struct SmFetchedRecords;

class CmRecordReader {
public:
    using CmCursor = NmDatabase::NmInterface::ImTableReadCursor;

    // A requested property is supported if the cursor has the column that it is read from.
    CmRecordReader(std::shared_ptr<CmCursor> cursor, const SmStorageSourceSettings& settings,
                   const std::set<std::string>& requested);

    std::set<std::string> GetSupportedProperties() const;
    CmCursor& GetCursor() { return *mCursor; }
    NmDatabase::CmColumnId GetPrimaryColumnId() const { return mColumnIds.front(); }
    // Returns the time of the record at the position, as far as it can be found out without reading the record. The
    // slice is invalid if there is none, because the record has been thinned out or deleted.
    NmTimeStamp::CmTimeSlice GetCurrentSlice();
    // Fails if the table has lost that column. The others can still be played.
    NmDatabase::CmColumnId GetSequenceColumnId() const;

    // Never returns null. Throws ImToolkitIntegrityError for a malformed motion level grid.
    std::unique_ptr<ImData> Read();

private:
    void Support(const SmStorageProperty& property);
    std::unique_ptr<ImData> MakeMedia(SmFetchedRecords& fetched);
    // Describes the whole media record if the part is null.
    std::unique_ptr<ImPropertySet> MakeProperties(const SmFetchedRecords& fetched,
                                                  const NmDatabase::CmRecord* part) const;

    const std::shared_ptr<CmCursor> mCursor;
    // The columns that Read fetches, the primary one first, and their ids in the cursor.
    std::vector<SmStorageColumn> mColumns;
    std::vector<NmDatabase::CmColumnId> mColumnIds;
    std::vector<const SmStorageProperty*> mProperties;
    bool mNeedsNeighbours = false;
    bool mHasPartProperties = false;
    bool mIsExported = false;  // The caller has requested a property that only exports need.
};

}  // namespace NmToolkit
