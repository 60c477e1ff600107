// What all operations on images share: flags, scratch memory, and each Execute written in terms of the other.
//
// An operation derives from CmBaseImageTransformation<interface> and overrides at least one Execute: the two defaults
// call each other. Its Clone makes a new object through the public constructor and ends with ReleaseClone:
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
    // At least that many bytes, aligned to 64, valid until the next call.
    std::uint8_t* GetScratchBuffer(std::uint64_t size) {
        if (mScratch.GetData() == nullptr || mScratch.GetSize() < size) {
            mScratch = NmPixels::CmPixelMemory();  // The old block may serve again.
            mScratch = NmPixels::CmPixelMemory(size, 64);
        }
        return mScratch.GetData();
    }

    // Gives the fresh copy this operation's flags.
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
