// A serialized motion level grid as a data object. The bytes are not validated until the first query, which throws if
// they are invalid. Thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// The time, size, pointer and property getters read constant members without a lock. The grid
// getters go through the one query object, which changes while it parses, so they hold mSection.
class CmMotionLevelGridData : public ImMotionLevelGridData {
public:
    // The query gets the address of mBytes, not of the parameter, which has been moved from by
    // then. This works because mBytes is declared before mQuery, and members are initialized in
    // the order of their declaration.
    CmMotionLevelGridData(std::vector<std::uint8_t> bytes, const NmTimeStamp::CmTimeStamp& begin,
                          const NmTimeStamp::CmTimeStamp& end, std::unique_ptr<ImPropertySet> properties)
        : mBytes(std::move(bytes)),
          mBegin(begin),
          mEnd(end),
          mProperties(std::move(properties)),
          mQuery(mBytes.data(), mBytes.size()) {}
    CmMotionLevelGridData(const CmMotionLevelGridData&) = delete;  // The query object points into this object.
    CmMotionLevelGridData& operator=(const CmMotionLevelGridData&) = delete;

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    std::uint64_t GetDataSize() const override { return mBytes.size(); }
    const std::uint8_t* GetDataPointer() const override { return mBytes.data(); }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    // Copies the bytes and builds a new query over the copy, so the clone parses again at its own
    // first use. No lock is needed, as mQuery is not touched.
    ImData* Clone() const override {
        return new CmMotionLevelGridData(mBytes, mBegin, mEnd,
                                         std::unique_ptr<ImPropertySet>(mProperties ? mProperties->Clone() : nullptr));
    }

    // Even this read needs the lock, because the first query on any of the grid getters does the
    // parsing.
    std::uint64_t GetGridWidth() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetGridWidth();
    }
    std::uint64_t GetGridHeight() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetGridHeight();
    }
    std::uint64_t GetImageWidth() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetImageWidth();
    }
    std::uint64_t GetImageHeight() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetImageHeight();
    }
    double GetSensitivity() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetSensitivity();
    }
    // The lock covers the parse but not the caller's later use of the reference, so the cell
    // values must not change once they are parsed.
    const std::vector<std::uint32_t>& GetMotionLevels() const override {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mQuery.GetCellValues();
    }

private:
    // Constant, so that the buffer under the query's pointer is never reallocated. Keep it
    // declared ahead of mQuery.
    const std::vector<std::uint8_t> mBytes;
    const NmTimeStamp::CmTimeStamp mBegin, mEnd;
    const std::unique_ptr<ImPropertySet> mProperties;
    mutable NmThread::CmCriticalSection mSection{"CmMotionLevelGridData"};
    mutable NmMediaProcessing::CmMlgQueryDetails mQuery NM_GUARDED_BY(mSection);  // Parses the bytes at first use.
};

}  // namespace NmToolkit
