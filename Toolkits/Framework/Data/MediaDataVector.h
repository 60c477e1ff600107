// Two classes that combine several media data objects into one.
//
// CmMediaDataVector owns its elements, clones them deeply and has no serialized form. CmMediaDataVector_NEW shares its
// elements, and joins them into one video block when its serialized form is requested.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Data/MediaData.h"

namespace NmToolkit {

// Any number of threads may read it.
class CmMediaDataVector : public ImMediaDataVector {
public:
    CmMediaDataVector(std::vector<std::unique_ptr<ImMediaData>> elements, const NmTimeStamp::CmTimeStamp& begin,
                      const NmTimeStamp::CmTimeStamp& end, std::unique_ptr<ImPropertySet> properties);

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override;
    std::uint64_t GetMediaBodySize() const override { return 0; }
    const std::uint8_t* GetMediaBodyPointer() const override { return nullptr; }
    std::vector<ImMediaData*> GetMediaDataVector() const override;

private:
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
    std::unique_ptr<ImPropertySet> mProperties;
    std::vector<std::unique_ptr<ImMediaData>> mElements;
};

using CmSharedMediaElement = NmCountedPtr::CmCountedPtrTSFast<ImMediaData>;

// Any number of threads may read the serialized form and clone the object at the same time.
class CmMediaDataVector_NEW : public ImMediaDataVector {
public:
    // Only video can be joined.
    enum class SmJoin { Video, Never };

    CmMediaDataVector_NEW(CmSharedPropertySet properties, std::vector<CmSharedMediaElement> elements, SmJoin join,
                          const NmTimeStamp::CmTimeStamp& begin, const NmTimeStamp::CmTimeStamp& end);
    // Creates an empty vector with the time 1970-01-01.
    explicit CmMediaDataVector_NEW(CmSharedPropertySet properties);

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    std::uint64_t GetDataSize() const override;
    const std::uint8_t* GetDataPointer() const override;
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override;
    std::uint64_t GetMediaBodySize() const override;
    const std::uint8_t* GetMediaBodyPointer() const override;
    std::vector<ImMediaData*> GetMediaDataVector() const override;

private:
    CmMediaDataVector_NEW(const CmMediaDataVector_NEW& other, CmSharedPacket block, SmJoin join);
    // Returns null if the elements cannot be joined.
    const NmMediaProcessing::CmGenericByteData* GetBlock() const;

    const CmSharedPropertySet mProperties;
    const std::vector<CmSharedMediaElement> mElements;
    const NmTimeStamp::CmTimeStamp mBegin, mEnd;
    mutable NmThread::CmCriticalSection mSection{"CmMediaDataVector_NEW"};
    mutable CmSharedPacket mBlock NM_GUARDED_BY(mSection);  // Never changes once it is set.
    mutable SmJoin mJoin NM_GUARDED_BY(mSection);           // Becomes Never after a failed join.
};

}  // namespace NmToolkit
