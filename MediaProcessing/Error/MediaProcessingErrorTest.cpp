/*
 * Checks that an error cloned through a base class keeps its class, code and cause. One half
 * clones a thrown audio error, the other a video error caused by an encoder error.
 */
#include "MediaProcessing/Error/MediaProcessingError.h"

#include <gtest/gtest.h>

using namespace NmMediaProcessing;

TEST(MediaProcessingError, ClonesKeepClassCodeAndCause) {
    try {
        NM_THROW(CmAudioDecoderError, "Error decoding frame!", CmAudioDecoderError::Decode);
    } catch (const CmMediaProcessingError& error) {
        const std::unique_ptr<NmError::CmError> copy(error.Clone());
        const auto* decoder = dynamic_cast<const CmAudioDecoderError*>(copy.get());
        ASSERT_NE(decoder, nullptr);
        EXPECT_EQ(decoder->GetErrorCode(), 4u);
        EXPECT_EQ(decoder->GetDescription(), error.GetDescription());
    }
    // The inner error is a temporary that ends with this statement, so finding it below needs a
    // copy held by the outer one.
    const CmVideoProcessingError video("Outer", "o",
                                       CmAudioEncoderError("Inner", "i", CmAudioEncoderError::NotEnoughData));
    const std::unique_ptr<NmError::CmError> copy(video.Clone());
    EXPECT_NE(dynamic_cast<const CmVideoProcessingError*>(copy.get()), nullptr);
    EXPECT_EQ(NmError::FindCause<CmAudioEncoderError>(*copy)->GetErrorCode(), 2u);
}
