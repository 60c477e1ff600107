/*
 * Feeds a packet to the inherited DecodeSurface until nothing of it is pending, and hands each
 * picture to the consumer that is set at that moment.
 */
#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"

#include "MediaProcessing/DxSurface/DxSurface.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

void CmSequentialVideoDecoder::Decode(const CmGenericByteData& packet) {
    // If a decoder asks for the same packet again and again, this limit turns the endless loop into an error.
    constexpr int mostRoundsWithoutPicture = 1000;
    if (mConsumer == nullptr)
        NM_THROW(CmIntegrityError, "No consumer has been set", CmIntegrityErrorCode::InvalidState);

    int roundsWithoutPicture = 0;
    for (bool pending = true; pending && mConsumer != nullptr;) {
        // Only rounds in a row count: a picture sets the count back to 0, so a packet with 5000
        // pictures passes.
        if (roundsWithoutPicture == mostRoundsWithoutPicture)
            NM_THROW(CmIntegrityError, "Decoding sanity limit reached", CmIntegrityErrorCode::InvalidState);
        // Asked again in each round, because the last callback may have set a consumer of the
        // other type.
        SetSurfaceOutput(mConsumer->GetConsumerType() == SmConsumerType::Surface);
        DxSurfacePtr surface;
        bool taken;
        if (!DecodeSurface(packet, surface, pending, taken)) return mConsumer->OnDecodingFailed();
        roundsWithoutPicture = taken ? 0 : roundsWithoutPicture + 1;
        if (!taken) continue;
        Deliver(surface);
        // Not asked once nothing is pending, so a packet whose pictures are all delivered ends
        // normally.
        if (pending && mIsInterrupted && mIsInterrupted())
            NM_THROW(CmIntegrityError, "Decoding was interrupted", CmIntegrityErrorCode::InvalidState);
    }
}

void CmSequentialVideoDecoder::Deliver(const DxSurfacePtr& surface) {
    if (auto* const surfaces = dynamic_cast<ImSurfaceConsumer*>(mConsumer)) {
        surfaces->OnSurface(surface);
    } else if (auto* const images = dynamic_cast<ImImageConsumer*>(mConsumer)) {
        CmImage image;
        surface->GetImage(image, true);
        images->OnImage(image);
    }
}

}  // namespace NmMediaProcessing
