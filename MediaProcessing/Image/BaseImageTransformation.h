// The base class of image operations. It provides flags, scratch memory, and each Execute in terms of the other.
//
// An operation derives from CmBaseImageTransformation<interface> and must override at least one Execute, because the
// two defaults call each other. Its Clone uses the public constructor and passes the result to ReleaseClone:
//
//     std::unique_ptr<ImImageTransformation> CmImageCrop::Clone() const {
//         return ReleaseClone(std::make_unique<CmImageCrop>(mX, mY, mWidth, mHeight));
//     }
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/Image/ImageTransformation.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {

template <class I>
class CmBaseImageTransformation : public I {
public:
    CmBaseImageTransformation() = default;
    CmBaseImageTransformation(const CmBaseImageTransformation&) = delete;
    CmBaseImageTransformation& operator=(const CmBaseImageTransformation&) = delete;

    void Execute(CmImage& image) override {
        CmImage result;
        this->Execute(image, result);
        image = result;
    }
    void Execute(const CmImage& input, CmImage& output) override {
        if (&input != &output) output = input;
        this->Execute(output);
    }
    void AddFlags(std::uint32_t flags) override { mFlags |= flags; }
    std::uint32_t GetFlags() const { return mFlags; }

protected:
    // Returns at least size bytes, aligned to 64. They are valid until the next call.
    std::uint8_t* GetScratchBuffer(std::uint64_t size) {
        if (mScratch.GetData() == nullptr || mScratch.GetSize() < size) {
            mScratch = NmPixels::CmPixelMemory();  // Free the old block first, so it can be reused.
            mScratch = NmPixels::CmPixelMemory(size, 64);
        }
        return mScratch.GetData();
    }

    // Copies this operation's flags to the clone.
    template <class Operation>
    std::unique_ptr<Operation> ReleaseClone(std::unique_ptr<Operation> copy) const {
        copy->AddFlags(mFlags);
        return copy;
    }

private:
    std::uint32_t mFlags = 0;
    NmPixels::CmPixelMemory mScratch;
};

}  // namespace NmMediaProcessing
