/*
 * Keeps one decoder together with the codec and implementation it was made for, so that Update
 * makes a new one only if either differs.
 */
#include "MediaProcessing/GenericVideo/SmartVideoDecoderPointer.h"

#include "MediaProcessing/GenericVideo/VideoFactory.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

ImVideoDecoder* CmSmartVideoDecoderPointer::operator->() const {
    if (!mDecoder) NM_THROW(CmIntegrityError, "No codec pointer has been set", CmIntegrityErrorCode::InvalidState);
    return mDecoder.get();
}

bool CmSmartVideoDecoderPointer::NeedsCodecUpdate(std::uint32_t codec, SmDecoderImplementation implementation) const {
    // Since None is refused here and mImplementation starts as None, the first Update finds a
    // difference for any codec.
    if (codec == SmVideoCodec::None) NM_THROW(CmIntegrityError, "Unknown codec type", CmIntegrityErrorCode::OutOfRange);
    if (implementation == SmDecoderImplementation::None)
        NM_THROW(CmIntegrityError, "Unknown decoder implementation", CmIntegrityErrorCode::OutOfRange);
    return codec != mCodec || implementation != mImplementation;
}

void CmSmartVideoDecoderPointer::Update(std::uint32_t codec, SmDecoderImplementation implementation) {
    if (NeedsCodecUpdate(codec, implementation)) Recreate(codec, implementation);
}

void CmSmartVideoDecoderPointer::Recreate(std::uint32_t codec, SmDecoderImplementation implementation) {
    // The new decoder is made before any member changes. If that throws, the old decoder stays,
    // still matching mCodec and mImplementation.
    mDecoder =
        mMaker ? mMaker(codec, implementation) : CmVideoFactory::CreateFromCodec(codec)->CreateDecoder(implementation);
    mCodec = codec;
    mImplementation = implementation;
}

}  // namespace NmMediaProcessing
