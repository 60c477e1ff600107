/*
 * Tests that the adapter finds the library's own image through several wrappers, and that it
 * builds a view for pictures of a foreign class. CmForeignImage plays the foreign class by
 * forwarding the picture's properties to a real image. Equal addresses of images or planes prove
 * that nothing was copied.
 */
#include "Toolkits/Framework/Playback/ImageAdapter.h"

#include <gtest/gtest.h>

#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/SharedData.h"

using namespace NmToolkit;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

// The library must treat this as a class of the host's, whose CmImage it cannot reach.
class CmForeignImage : public ImImage {
public:
    // Keeps only a reference, so the wrapped image must outlive this object and its clones.
    explicit CmForeignImage(const ImImage& image) : mImage(image) {}
    std::int64_t GetBeginTimeStamp() const override { return mImage.GetBeginTimeStamp(); }
    std::int64_t GetEndTimeStamp() const override { return mImage.GetEndTimeStamp(); }
    // Size 0 here and the null pointers below leave the planes as the only way to the pixels.
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
    ImData* Clone() const override { return new CmForeignImage(mImage); }
    std::uint64_t GetMediaBodySize() const override { return 0; }
    const std::uint8_t* GetMediaBodyPointer() const override { return nullptr; }
    std::uint32_t GetColorFormat() const override { return mImage.GetColorFormat(); }
    std::uint32_t GetColorSpaceDetail() const override { return mImage.GetColorSpaceDetail(); }
    double GetPixelAspectRatio() const override { return mImage.GetPixelAspectRatio(); }
    std::uint64_t GetWidth() const override { return mImage.GetWidth(); }
    std::uint64_t GetHeight() const override { return mImage.GetHeight(); }
    std::uint64_t GetPlaneWidth(std::uint64_t i) const override { return mImage.GetPlaneWidth(i); }
    std::uint64_t GetPlaneHeight(std::uint64_t i) const override { return mImage.GetPlaneHeight(i); }
    std::uint64_t GetPlaneRowStride(std::uint64_t i) const override { return mImage.GetPlaneRowStride(i); }
    const std::uint8_t* GetPlaneData(std::uint64_t i) const override { return mImage.GetPlaneData(i); }

private:
    const ImImage& mImage;
};

// The image lies under three layers: added properties, sharing and a clone. The adapter must
// return the very CmImage of the innermost object, not a view or a copy.
TEST(ImageAdapter, ReachesTheImageInsideSharedData) {
    CmImage image;
    image.Allocate(64, 48, SmColorFormat::Gray);
    const auto own = std::make_shared<CmImageData>(image, CmPropertySet());
    const auto shared = ShareData(AddPropertiesToData(own, std::make_shared<CmPropertySet>()));
    const std::unique_ptr<ImData> clone(shared->Clone());
    // Only the image itself has the orientation and the interlacing.
    EXPECT_EQ(CmImageAdapter(clone.get()).GetImage(), own->GetImage());
}

// Covers both ways through the adapter: the library's own data, which yields its image itself, and
// a foreign picture, which yields another CmImage over the same pixels.
TEST(ImageAdapter, ShowsPicturesOfAnyKindWithoutCopying) {
    for (const SmColorFormat format : {SmColorFormat::BGRA, SmColorFormat::YCbCr420_Planar, SmColorFormat::NV12}) {
        CmImage image;
        image.Allocate(64, 48, format);
        image.GetAttributes().timeStamp = CmTimeStamp(7);
        CmImageData own(image, {});
        CmImageAdapter direct(&own);
        EXPECT_EQ(direct.GetImage(), own.GetImage());
        // The foreign picture refers to own, which is declared earlier in the loop body and so is
        // destroyed later.
        const auto foreign = ShareData(std::make_shared<CmForeignImage>(own));
        CmImageAdapter reader(foreign.get());
        const CmImage& seen = *reader.GetImage();
        // Without a valid image there would be no planes to compare, so the test ends here on
        // failure.
        ASSERT_TRUE(seen.IsValid());
        EXPECT_EQ(seen.GetColorFormat(), format);
        EXPECT_EQ(seen.GetAttributes().timeStamp, CmTimeStamp(7));
        const CmImage& original = *own.GetImage();
        // The view is a different object from the original image, so only the addresses of the
        // planes can show that the pixels are shared.
        for (std::uint64_t i = 0; i < original.Allocator().GetPlaneCount(); ++i)
            EXPECT_EQ(seen.Allocator().GetPlane(i).GetData(), original.Allocator().GetPlane(i).GetData());
    }
    CmEventData event("text", CmTimeStamp(1), nullptr);
    // Data that is no picture, and no data at all, must both give an empty image that can be asked
    // safely for its state.
    EXPECT_FALSE(CmImageAdapter(&event).GetImage()->IsValid());
    EXPECT_FALSE(CmImageAdapter(nullptr).GetImage()->IsValid());
}
