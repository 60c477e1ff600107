/*
 * Wraps a data object in a thin object of the same interface that forwards calls to it and holds a
 * share of its ownership. ShareDataWithProperties picks the wrapper by trying the interfaces one
 * after another, and the other creating functions end in it. Properties come from a second object,
 * the property source, which may be the data itself or a wrapped property set. FindImageData goes
 * the other way and unwraps.
 */
#include "Toolkits/Framework/Data/SharedData.h"

#include <vector>

#include "Toolkits/Framework/Data/ImageData.h"

namespace NmToolkit {
namespace {

// The base of all sharing objects. The typed pointer is the same data, seen through the object's own interface.
template <class Derived, class Interface>
class CmShared : public Interface {
public:
    // The typed pointer does not own anything. It must point to the object that the data pointer
    // owns, which keeps it alive.
    CmShared(std::shared_ptr<ImData> data, std::shared_ptr<ImData> propertySource, const Interface* typed)
        : mTyped(typed), mData(std::move(data)), mPropertySource(std::move(propertySource)) {}
    std::int64_t GetBeginTimeStamp() const override { return mData->GetBeginTimeStamp(); }
    std::int64_t GetEndTimeStamp() const override { return mData->GetEndTimeStamp(); }
    std::uint64_t GetDataSize() const override { return mData->GetDataSize(); }
    const std::uint8_t* GetDataPointer() const override { return mData->GetDataPointer(); }
    // The property source is used without a test, so it must not be null.
    const ImProperty* GetProperty(const std::string& name) const override { return mPropertySource->GetProperty(name); }
    // Makes one more owner instead of a copy: the clone returns the same data pointer. Derived
    // gives it the same type as this object.
    ImData* Clone() const override { return new Derived(mData, mPropertySource, mTyped); }
    // Lets FindImageData reach the wrapped object.
    ImData* GetSharedData() const { return mData.get(); }

protected:
    const Interface* const mTyped;

private:
    const std::shared_ptr<ImData> mData, mPropertySource;
};

// Adds the media body for the interfaces that have one. The member needs "this->" because the base
// depends on the template arguments, and its names are not looked up otherwise.
template <class Derived, class Interface>
class CmSharedMediaBody : public CmShared<Derived, Interface> {
public:
    using CmShared<Derived, Interface>::CmShared;
    std::uint64_t GetMediaBodySize() const override { return this->mTyped->GetMediaBodySize(); }
    const std::uint8_t* GetMediaBodyPointer() const override { return this->mTyped->GetMediaBodyPointer(); }
};

// The using line stands in a private section, but inherited constructors keep the public access
// they have in the base, so make_unique can call them.
class CmSharedData : public CmShared<CmSharedData, ImData> {
    using CmShared::CmShared;
};
class CmSharedOutOfBandData : public CmShared<CmSharedOutOfBandData, ImOutOfBandData> {
    using CmShared::CmShared;
};
class CmSharedMetaData : public CmShared<CmSharedMetaData, ImMetaData> {
    using CmShared::CmShared;
};
class CmSharedExportData : public CmShared<CmSharedExportData, ImExportData> {
    using CmShared::CmShared;
};
class CmSharedMediaData : public CmSharedMediaBody<CmSharedMediaData, ImMediaData> {
    using CmSharedMediaBody::CmSharedMediaBody;
};

// The returned elements belong to the shared vector and keep their own properties. The property
// source replaces those of the vector as a whole, not those of its elements.
class CmSharedMediaDataVector : public CmSharedMediaBody<CmSharedMediaDataVector, ImMediaDataVector> {
public:
    using CmSharedMediaBody::CmSharedMediaBody;
    std::vector<ImMediaData*> GetMediaDataVector() const override { return mTyped->GetMediaDataVector(); }
};

// The plane pointers lead into the shared image, so they are good only while some owner of it
// lives.
class CmSharedImage : public CmSharedMediaBody<CmSharedImage, ImImage> {
public:
    using CmSharedMediaBody::CmSharedMediaBody;
    std::uint32_t GetColorFormat() const override { return mTyped->GetColorFormat(); }
    std::uint32_t GetColorSpaceDetail() const override { return mTyped->GetColorSpaceDetail(); }
    double GetPixelAspectRatio() const override { return mTyped->GetPixelAspectRatio(); }
    std::uint64_t GetWidth() const override { return mTyped->GetWidth(); }
    std::uint64_t GetHeight() const override { return mTyped->GetHeight(); }
    std::uint64_t GetPlaneWidth(std::uint64_t plane) const override { return mTyped->GetPlaneWidth(plane); }
    std::uint64_t GetPlaneHeight(std::uint64_t plane) const override { return mTyped->GetPlaneHeight(plane); }
    std::uint64_t GetPlaneRowStride(std::uint64_t plane) const override { return mTyped->GetPlaneRowStride(plane); }
    const std::uint8_t* GetPlaneData(std::uint64_t plane) const override { return mTyped->GetPlaneData(plane); }
};

class CmSharedEventData : public CmShared<CmSharedEventData, ImEventData> {
public:
    using CmShared::CmShared;
    std::string GetEventText() const override { return mTyped->GetEventText(); }
};

class CmSharedSearchData : public CmShared<CmSharedSearchData, ImSearchData> {
public:
    using CmShared::CmShared;
    std::string GetText() const override { return mTyped->GetText(); }
};

// The result and the output argument of each status item both come unchanged from the wrapped
// object.
class CmSharedLiveStatusData : public CmShared<CmSharedLiveStatusData, ImLiveStatusData> {
public:
    using CmShared::CmShared;
    std::int64_t GetStatusTime() const override { return mTyped->GetStatusTime(); }
    bool GetStatusItem1(bool& on) const override { return mTyped->GetStatusItem1(on); }
    bool GetStatusItem2(bool& on) const override { return mTyped->GetStatusItem2(on); }
    bool GetStatusItem3(bool& on) const override { return mTyped->GetStatusItem3(on); }
    bool GetStatusItem4(bool& on) const override { return mTyped->GetStatusItem4(on); }
    bool GetStatusItem5(bool& on) const override { return mTyped->GetStatusItem5(on); }
    bool GetStatusItem6(bool& on) const override { return mTyped->GetStatusItem6(on); }
    bool GetStatusItem7(bool& on) const override { return mTyped->GetStatusItem7(on); }
    bool GetStatusItem100(bool& on) const override { return mTyped->GetStatusItem100(on); }
};

// Returns null if the data does not implement the interface.
template <class Shared, class Interface>
std::unique_ptr<ImData> TryAs(const std::shared_ptr<ImData>& data, const std::shared_ptr<ImData>& propertySource) {
    // The cast gives a pointer to const, so a wrapper can only read the data.
    const auto* typed = dynamic_cast<const Interface*>(data.get());
    return typed != nullptr ? std::make_unique<Shared>(data, propertySource, typed) : nullptr;
}

}  // namespace

std::unique_ptr<ImData> ShareDataWithProperties(const std::shared_ptr<ImData>& data,
                                                const std::shared_ptr<ImData>& propertySource) {
    // Only the data is tested. A null property source would be kept and would fail at the first
    // property query.
    if (!data) return nullptr;
    // The order matters: vectors and images are also media data, and events and live status are also out-of-band data.
    for (const auto tryAs : {TryAs<CmSharedMediaDataVector, ImMediaDataVector>, TryAs<CmSharedImage, ImImage>,
                             TryAs<CmSharedEventData, ImEventData>, TryAs<CmSharedSearchData, ImSearchData>,
                             TryAs<CmSharedMediaData, ImMediaData>, TryAs<CmSharedLiveStatusData, ImLiveStatusData>,
                             TryAs<CmSharedOutOfBandData, ImOutOfBandData>, TryAs<CmSharedMetaData, ImMetaData>,
                             TryAs<CmSharedExportData, ImExportData>, TryAs<CmSharedData, ImData>})
        if (auto shared = tryAs(data, propertySource)) return shared;
    // The last entry of the list accepts any ImData, so the loop has already returned for data
    // that is not null.
    return nullptr;
}

// The data is its own property source, so the new owner shows the same properties.
std::unique_ptr<ImData> ShareData(const std::shared_ptr<ImData>& data) { return ShareDataWithProperties(data, data); }

// A property source has to be an ImData, so the set is wrapped in one. A null set gives a result
// without properties.
std::unique_ptr<ImData> AddPropertiesToData(const std::shared_ptr<ImData>& data,
                                            std::shared_ptr<ImPropertySet> properties) {
    return ShareDataWithProperties(data, std::make_shared<CmDataWrappedProperties>(std::move(properties)));
}

// Sharing a shared image nests one wrapper in another, so the loop removes one layer per turn: an
// image shared twice takes two turns. A null argument ends the loop at once and gives null.
CmImageData* FindImageData(ImData* data) {
    while (const auto* shared = dynamic_cast<const CmSharedImage*>(data)) data = shared->GetSharedData();
    return dynamic_cast<CmImageData*>(data);
}

}  // namespace NmToolkit
