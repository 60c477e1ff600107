// The errors of video coding and parsing and of audio coding. They let a catch site distinguish media failures from
// others, and audio from video. The audio codec errors also carry a code. Image operations throw
// NmError::CmIntegrityError instead.
//
// Threads and failures: as NmError::CmError.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

class CmMediaProcessingError : public NmError::CmError {
public:
    using CmError::CmError;
    CmError* Clone() const override { return new CmMediaProcessingError(*this); }
};

class CmVideoProcessingError : public CmMediaProcessingError {
public:
    using CmMediaProcessingError::CmMediaProcessingError;
    CmError* Clone() const override { return new CmVideoProcessingError(*this); }
};

class CmAudioProcessingError : public CmMediaProcessingError {
public:
    using CmMediaProcessingError::CmMediaProcessingError;
    CmError* Clone() const override { return new CmAudioProcessingError(*this); }
};

// An audio error with a code that the class Derived defines. The code does not appear in the description.
template <class Derived>
class CmCodedAudioError : public CmAudioProcessingError {
public:
    CmCodedAudioError(const std::string& location, const std::string& message, std::uint32_t code)
        : CmAudioProcessingError(location, message), mCode(code) {}
    CmError* Clone() const override { return new Derived(static_cast<const Derived&>(*this)); }
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    std::uint32_t mCode;
};

class CmAudioDecoderError : public CmCodedAudioError<CmAudioDecoderError> {
    using CmCodedAudioError::CmCodedAudioError;
};
class CmAudioEncoderError : public CmCodedAudioError<CmAudioEncoderError> {
    using CmCodedAudioError::CmCodedAudioError;
};

}  // namespace NmMediaProcessing
