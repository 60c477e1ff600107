// The errors of the mobile-server client. Each layer throws its own class with a code, and nests the error of the layer
// below. Only the message of a failed log-in contains a credential (the user name), so it must not be shown or logged.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmMobileServerCommunication {

enum class SmErrorType : std::uint32_t {
    Connection = 0,
    Channel = 1,
    RequestSerializer = 2,
    ResponseSerializer = 3,
    Stream = 4,
};

class CmMobileServerCommunicationError : public NmError::CmError {
public:
    virtual SmErrorType GetErrorType() const = 0;
    std::uint32_t GetErrorCode() const { return mCode; }

    CmMobileServerCommunicationError(const std::string& location, const std::string& message, std::uint32_t code)
        : CmError(location, message), mCode(code) {}
    CmMobileServerCommunicationError(const std::string& location, const std::string& message, std::uint32_t code,
                                     const CmError& cause)
        : CmError(location, message, cause), mCode(code) {}

private:
    std::uint32_t mCode;
};

template <class Derived, SmErrorType Type>
class CmTypedError : public CmMobileServerCommunicationError {
public:
    using CmMobileServerCommunicationError::CmMobileServerCommunicationError;
    SmErrorType GetErrorType() const override { return Type; }
    CmError* Clone() const override { return new Derived(static_cast<const Derived&>(*this)); }
};

class CmMobileServerConnectionError : public CmTypedError<CmMobileServerConnectionError, SmErrorType::Connection> {
public:
    enum SmCode : std::uint32_t { Connect = 0, Login = 1, OpenStream = 2 };
    using CmTypedError::CmTypedError;
};

class CmMobileServerChannelError : public CmTypedError<CmMobileServerChannelError, SmErrorType::Channel> {
public:
    enum SmCode : std::uint32_t {
        Open = 0,
        OpenSecure = 1,
        Send = 2,
        Receive = 3,
        StartPush = 4,
        Pull = 5,
        InputOutput = 6,  // Also a cancelled wait.
    };
    using CmTypedError::CmTypedError;
};

class CmMobileServerRequestSerializerError
    : public CmTypedError<CmMobileServerRequestSerializerError, SmErrorType::RequestSerializer> {
public:
    enum SmCode : std::uint32_t { WriteCommand = 0 };
    using CmTypedError::CmTypedError;
};

class CmMobileServerResponseSerializerError
    : public CmTypedError<CmMobileServerResponseSerializerError, SmErrorType::ResponseSerializer> {
public:
    // The even codes from 2 to 18 are reserved for writing the media headers, which cannot fail.
    enum SmCode : std::uint32_t {
        WriteCommand = 0,
        ReadCommand = 1,
        ReadMainHeader = 3,
        ReadSizesHeader = 5,
        ReadLiveEventsHeader = 7,
        ReadPlaybackHeader = 9,
        ReadNativeMainHeader = 11,
        ReadNativeSyncPointTimes = 13,
        ReadNativePlayback = 15,
        ReadPrivacyMask = 17,
        ReadSignature = 19,
    };
    using CmTypedError::CmTypedError;
};

class CmMobileServerStreamError : public CmTypedError<CmMobileServerStreamError, SmErrorType::Stream> {
public:
    enum SmCode : std::uint32_t {
        StartLivePush = 1,
        StartPlayback = 2,
        MoveFirst = 3,
        MoveLast = 4,
        MoveNext = 5,
        MovePrevious = 6,
        MoveNextSequence = 7,
        MovePrevSequence = 8,
        MoveTo = 9,
        GetData = 10,
    };
    using CmTypedError::CmTypedError;
};

// The innermost cause if the server answered that it will not do something. The reason is the server's own text. It may
// repeat anything that the server was sent, so callers must remove the secrets that they know before they throw this.
class CmRefusedError : public NmError::CmError {
public:
    CmRefusedError(const std::string& location, const std::string& message, const std::string& reason)
        : CmError(location, message), mReason(reason) {}
    CmError* Clone() const override { return new CmRefusedError(*this); }
    const std::string& GetReason() const { return mReason; }

private:
    std::string mReason;
};

class CmLoginRefusedError : public CmRefusedError {
public:
    using CmRefusedError::CmRefusedError;
    CmError* Clone() const override { return new CmLoginRefusedError(*this); }
};

}  // namespace NmMobileServerCommunication
