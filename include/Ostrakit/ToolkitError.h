// The exceptions that toolkits throw. Catch one kind (such as ImBreakError), all kinds (ImToolkitError), or
// std::exception.
//
// Programs should distinguish failures by kind and by GetErrorCode; the messages are for people. An error owns its
// inner error. The caller of Clone owns the copy.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <vector>

namespace NmToolkit {

class ImToolkitError : public std::exception {
public:
    ~ImToolkitError() override = default;
    // Returns the message. The pointer is valid for as long as the error exists.
    const char* what() const noexcept override = 0;
    // Returns the name of the kind, for example "NmToolkit::ImStreamError".
    virtual std::string GetTypeName() const = 0;
    // Returns one of the kind's SmCode values.
    virtual std::uint32_t GetErrorCode() const = 0;
    // Returns the strings that were inserted into the message, such as an argument's name and value or a file name.
    virtual std::vector<std::string> GetArguments() const = 0;
    virtual std::string GetMessage() const = 0;
    virtual std::string GetDetails() const = 0;
    // Returns the message and details of this error and of each inner error, one line for each.
    virtual std::string GetDescription() const = 0;
    // Returns the error that caused this one, or null.
    virtual const ImToolkitError* GetInnerError() const = 0;
    virtual ImToolkitError* Clone() const = 0;
};

// The operation was interrupted by a call to Break.
class ImBreakError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { Requested = 0 };
};

// The toolkit's XML configuration cannot be used.
class ImConfigurationError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { Invalid = 0 };
};

// The operation is not possible in the toolkit's current state.
class ImInvalidOperationError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { WrongState = 0, InLiveMode = 1, InPlaybackMode = 2 };
};

// The toolkit has no connection.
class ImNotConnectedError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { ConnectFailed = 0, NotConnected = 1, Cancelled = 2 };
};

// An operation on a media stream failed.
class ImStreamError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { Read = 0, Position = 1, StartLive = 2, Write = 3 };
};

// An argument or a setting cannot be used.
class ImInvalidArgumentError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { InvalidType = 0, InvalidValue = 1, MissingValue = 2 };
};

// The toolkit does not support a method, a setting or a codec.
class ImNotSupportedError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { Method = 0, Setting = 1, Codec = 2 };
};

// Logging in failed, or the user lacks a right.
class ImAuthorizationError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { UnsupportedMethod = 0, InvalidCredentials = 1, ExportNotAllowed = 3 };
};

// A file or a directory could not be opened or created.
class ImFileError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t {
        OpenFile = 6,  // Also used when a nested toolkit could not be created.
        MakeDirectory = 17,
    };
};

// An internal precondition was violated.
class ImToolkitIntegrityError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { Unspecified = 0 };
};

// The signatures of the data could not be verified.
class ImSigningError : public ImToolkitError {
public:
    enum SmCode : std::uint32_t { VerificationFailed = 0 };
};

}  // namespace NmToolkit
