// The errors of video coding and parsing and of audio coding. They let a catch site distinguish media failures from
// others, and audio from video. The audio errors also carry a code. Image operations throw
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
    CmCodedAudioError(const std::string& location, const std::string& message, std::uint32_t code, const CmError& cause)
        : CmAudioProcessingError(location, message, cause), mCode(code) {}
    CmError* Clone() const override { return new Derived(static_cast<const Derived&>(*this)); }
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    std::uint32_t mCode;
};

class CmAudioDecoderError : public CmCodedAudioError<CmAudioDecoderError> {
public:
    enum SmCode : std::uint32_t {
        Close = 0,          // A codec session could not be closed.
        InvalidInput = 1,   // The input is not an audio stream packet.
        Initialize = 2,     // The codec or format is not supported, or the codec could not be started or reset.
        NotEnoughData = 3,  // The payload ends within a frame, or the output has no room for one.
        Decode = 4,         // A frame is damaged.
    };
    using CmCodedAudioError::CmCodedAudioError;
};

class CmAudioEncoderError : public CmCodedAudioError<CmAudioEncoderError> {
public:
    enum SmCode : std::uint32_t {
        InvalidArgument = 0,  // The input is null, or the output is not an audio stream packet.
        Initialize = 1,       // The codec or format is not supported, or the codec could not be started.
        NotEnoughData = 2,    // The input does not fill one frame yet.
        Encode = 3,           // The codec failed on a frame.
    };
    using CmCodedAudioError::CmCodedAudioError;
};

class CmAudioResamplerError : public CmCodedAudioError<CmAudioResamplerError> {
public:
    enum SmCode : std::uint32_t {
        InvalidTarget = 0,     // The target format is not supported.
        InvalidInput = 1,      // The input format or the change of precision is not supported.
        Resample = 2,          // The rate filter failed.
        InitializeFilter = 3,  // There is no filter for this pair of rates.
    };
    using CmCodedAudioError::CmCodedAudioError;
};

// The code names the step that failed, and the cause is that step's own error.
class CmAudioTranscoderError : public CmCodedAudioError<CmAudioTranscoderError> {
public:
    enum SmCode : std::uint32_t { Decode = 0, Resample = 1, Encode = 2 };
    using CmCodedAudioError::CmCodedAudioError;
};

}  // namespace NmMediaProcessing
