// What toolkits throw. Catch a kind (ImBreakError), all of them (ImToolkitError), or std::exception.
//
// The kind and GetErrorCode tell failures apart; texts are for people. An inner error is what caused this one and
// belongs to it; a clone belongs to whoever asked for it.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <vector>

namespace NmToolkit {

class ImToolkitError : public std::exception {
public:
    ~ImToolkitError() override = default;
    // The message; valid as long as the error.
    const char* what() const noexcept override = 0;
    // The name of the kind, as "NmToolkit::ImStreamError".
    virtual std::string GetTypeName() const = 0;
    virtual std::uint32_t GetErrorCode() const = 0;
    // What the message names: an argument, its value, a file.
    virtual std::vector<std::string> GetArguments() const = 0;
    virtual std::string GetMessage() const = 0;
    virtual std::string GetDetails() const = 0;
    // Message and details of this error and of all that caused it, a line each.
    virtual std::string GetDescription() const = 0;
    // Null when nothing caused it.
    virtual const ImToolkitError* GetInnerError() const = 0;
    virtual ImToolkitError* Clone() const = 0;
};

// The kinds, and what GetErrorCode tells within one; a kind without a list has one code, 0.
class ImBreakError : public ImToolkitError {};          // ended by a call of Break
class ImConfigurationError : public ImToolkitError {};  // a configuration that cannot be used
// Not possible: 0 in the present state, 1 in live mode, 2 in playback mode.
class ImInvalidOperationError : public ImToolkitError {};
// 0 connecting failed, 1 there is no connection, 2 connecting was cancelled.
class ImNotConnectedError : public ImToolkitError {};
// What failed: 0 reading, 1 positioning, 2 starting the live stream, 3 writing.
class ImStreamError : public ImToolkitError {};
// An argument or setting: 0 of the wrong type, 1 with a bad value, 2 without a value.
class ImInvalidArgumentError : public ImToolkitError {};
// Not supported: 0 an operation, 1 a setting, 2 a codec.
class ImNotSupportedError : public ImToolkitError {};
// 0 a method of logging in that is not supported, 1 wrong credentials, 3 exporting the data is not allowed.
class ImAuthorizationError : public ImToolkitError {};
// What could not be opened or made: 6 a file, or a toolkit inside this one, 17 a directory.
class ImFileError : public ImToolkitError {};
class ImToolkitIntegrityError : public ImToolkitError {};  // a broken internal precondition
class ImSigningError : public ImToolkitError {};           // signatures that do not verify

}  // namespace NmToolkit
