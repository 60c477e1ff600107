// What toolkits throw. Catch a kind (ImBreakError), all of them (ImToolkitError), or std::exception.
//
// The kind and GetErrorCode tell failures apart; texts are for people. An inner error is what caused this one; it
// belongs to this one.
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

class ImBreakError : public ImToolkitError {};             // ended by a call of Break
class ImConfigurationError : public ImToolkitError {};     // a configuration that cannot be used
class ImInvalidOperationError : public ImToolkitError {};  // not possible in the present state or mode
class ImNotConnectedError : public ImToolkitError {};      // connecting failed, no connection, cancelled
class ImStreamError : public ImToolkitError {};            // reading, positioning, starting or writing failed
class ImInvalidArgumentError : public ImToolkitError {};   // an argument of wrong type, bad value or missing value
class ImNotSupportedError : public ImToolkitError {};      // a method, setting or codec that is not supported
class ImAuthorizationError : public ImToolkitError {};     // credentials or permission
class ImFileError : public ImToolkitError {};              // a file or directory that could not be opened or made
class ImToolkitIntegrityError : public ImToolkitError {};  // a broken internal precondition
class ImSigningError : public ImToolkitError {};           // signatures that do not verify

}  // namespace NmToolkit
