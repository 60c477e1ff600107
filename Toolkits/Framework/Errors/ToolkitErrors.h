// The errors that toolkits throw. There is one class for each kind and code, and each has a fixed message:
//
//     throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>("speed", text, "Expected a number.");
//
// A constructor takes the arguments that its message needs (see the list at the end), then optional details, then an
// optional inner error. The details are the thrower's own explanation. The inner error is the cause; pass it as a
// reference to be copied, or as an owning pointer.
//
// Threads: not thread-safe; use Clone to pass an error to another thread. Failures: only std::bad_alloc, and what()
// never throws.
#pragma once

#include <Ostrakit/ToolkitError.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace NmToolkit {

// Substitutes the arguments for "%1%", "%2%" and so on. If the format does not match the arguments, the result is the
// format followed by the reason; nothing is thrown.
std::string FormatToolkitMessage(const std::string& format, const std::vector<std::string>& arguments);

// GetTypeName makes a std::string from this, which null does not allow, so every kind that is
// thrown needs a specialization from NM_TOOLKIT_ERROR_KIND.
template <class Kind>
inline constexpr const char* ToolkitErrorTypeName = nullptr;

// Implements the public interface `Kind` except for Clone, which needs the final type. As it
// derives from `Kind`, a handler can catch one kind, such as ImStreamError, or all of them as
// ImToolkitError.
template <class Kind>
class CmToolkitExceptionBase : public Kind {
public:
    // The format is kept as a pointer, so it must outlive the error and all its copies. String
    // literals do.
    CmToolkitExceptionBase(std::uint32_t code, const char* format, std::vector<std::string> arguments,
                           std::string details, std::unique_ptr<ImToolkitError> inner)
        : mCode(code),
          mFormat(format),
          mDetails(std::move(details)),
          mInner(std::move(inner)),
          mArguments(std::move(arguments)) {}
    // The owning pointer rules out a default copy. Cloning the inner error runs this constructor
    // for it in turn, so a chain of three errors is copied as three new objects, and neither chain
    // depends on the life of the other.
    CmToolkitExceptionBase(const CmToolkitExceptionBase& other)
        : Kind(other),
          mCode(other.mCode),
          mFormat(other.mFormat),
          mDetails(other.mDetails),
          mInner(other.mInner ? other.mInner->Clone() : nullptr),
          mMessage(other.mMessage),
          mArguments(other.mArguments) {}
    CmToolkitExceptionBase& operator=(const CmToolkitExceptionBase&) = delete;

    // Writes to mMessage although it is const, and takes no lock, so two threads must not call it
    // on the same object. The text lives in the error, and the returned pointer is valid no longer
    // than that.
    const char* what() const noexcept override {
        try {
            std::string message = GetMessage();
            if (message != mMessage) mMessage = std::move(message);  // Keeps earlier pointers valid.
            return mMessage.c_str();
        } catch (...) {
            // Formatting needs memory. If there is none, the bare format is returned, with
            // placeholders such as '%1%' still in it, because that needs no allocation.
            return mFormat;
        }
    }
    std::string GetTypeName() const override { return ToolkitErrorTypeName<Kind>; }
    std::uint32_t GetErrorCode() const override { return mCode; }
    std::vector<std::string> GetArguments() const override { return mArguments; }
    std::string GetMessage() const override { return FormatToolkitMessage(mFormat, mArguments); }
    std::string GetDetails() const override { return mDetails; }
    // The separator is written even if the details are empty, as in "Not connected to toolkit! :
    // ". Inner errors follow by recursion, one line each. Their text is not indented again, so all
    // of them stand two spaces in, whatever their depth.
    std::string GetDescription() const override {
        std::string text = GetMessage() + " : " + mDetails;
        if (mInner) text += "\n  " + mInner->GetDescription();
        return text;
    }
    // The error keeps ownership. The result is null at the end of the chain.
    const ImToolkitError* GetInnerError() const override { return mInner.get(); }

private:
    std::uint32_t mCode;
    const char* mFormat;
    std::string mDetails;
    std::unique_ptr<ImToolkitError> mInner;
    // Holds the text that what() hands out, and is empty until its first call.
    mutable std::string mMessage;
    std::vector<std::string> mArguments;
};

// The message for a kind and code, and the number of arguments that it takes.
template <class Kind, std::uint32_t N>
struct SmToolkitErrorText;

// Binds a kind and a code to their message at compile time. A pair without an NM_TOOLKIT_ERROR
// entry has no complete `Text` and does not compile. The requires clauses leave only the
// constructors for the right number of arguments; without them, two strings could mean an argument
// with details or two arguments, and the call would be ambiguous.
template <class Kind, std::uint32_t N>
class CmNumberedToolkitError : public CmToolkitExceptionBase<Kind> {
    using Text = SmToolkitErrorText<Kind, N>;
    using Inner = std::unique_ptr<ImToolkitError>;
    using Base = CmToolkitExceptionBase<Kind>;

public:
    // For a message without arguments, the first string is already the details:
    // CmStreamError<ImStreamError::Read>("outer") has the details "outer".
    explicit CmNumberedToolkitError(const std::string& details = {},
                                    Inner inner = nullptr) requires(Text::Arguments == 0)
        : Base(N, Text::Format, {}, details, std::move(inner)) {}
    // Here the first string fills '%1%' and the second is the details. With "/x" and "Disk full.",
    // OpenFile gives the message "Could not open file '/x'!".
    explicit CmNumberedToolkitError(const std::string& argument, const std::string& details = {},
                                    Inner inner = nullptr) requires(Text::Arguments == 1)
        : Base(N, Text::Format, {argument}, details, std::move(inner)) {}
    CmNumberedToolkitError(const std::string& argument, const std::string& value, const std::string& details = {},
                           Inner inner = nullptr) requires(Text::Arguments == 2)
        : Base(N, Text::Format, {argument, value}, details, std::move(inner)) {}
    // These overloads copy the inner error.
    CmNumberedToolkitError(const std::string& details, const ImToolkitError& inner) requires(Text::Arguments == 0)
        : CmNumberedToolkitError(details, Inner(inner.Clone())) {}
    // The details have no default here, because the inner error follows them. Pass an empty string
    // if there are none.
    CmNumberedToolkitError(const std::string& argument, const std::string& details,
                           const ImToolkitError& inner) requires(Text::Arguments == 1)
        : CmNumberedToolkitError(argument, details, Inner(inner.Clone())) {}
    CmNumberedToolkitError(const std::string& argument, const std::string& value, const std::string& details,
                           const ImToolkitError& inner) requires(Text::Arguments == 2)
        : CmNumberedToolkitError(argument, value, details, Inner(inner.Clone())) {}

    // Copies the final type, so that code which knows only ImToolkitError still gets the full
    // error with its inner chain. The caller owns the result.
    ImToolkitError* Clone() const override { return new CmNumberedToolkitError(*this); }
};

// For StreamError, this defines the type name "NmToolkit::ImStreamError" and the alias
// CmStreamError<N>, which takes the code as its parameter.
#define NM_TOOLKIT_ERROR_KIND(Name)                                                      \
    template <>                                                                          \
    inline constexpr const char* ToolkitErrorTypeName<Im##Name> = "NmToolkit::Im" #Name; \
    template <std::uint32_t N>                                                           \
    using Cm##Name = CmNumberedToolkitError<Im##Name, N>;

// The count must match the placeholders in the message. It decides which constructors exist, and a
// mismatch would turn every message of that error into the format followed by a reason.
#define NM_TOOLKIT_ERROR(Name, Code, Count, Message)      \
    template <>                                           \
    struct SmToolkitErrorText<Im##Name, Im##Name::Code> { \
        static constexpr int Arguments = Count;           \
        static constexpr const char* Format = Message;    \
    };

// The codes are the values that the Im classes declare, such as 1 for InvalidValue and 17 for
// MakeDirectory, and do not follow from the order here. A kind, or a pair of kind and code, can be
// listed only once, as a second specialization does not compile.
NM_TOOLKIT_ERROR_KIND(BreakError)
NM_TOOLKIT_ERROR_KIND(ConfigurationError)
NM_TOOLKIT_ERROR_KIND(InvalidOperationError)
NM_TOOLKIT_ERROR_KIND(NotConnectedError)
NM_TOOLKIT_ERROR_KIND(StreamError)
NM_TOOLKIT_ERROR_KIND(InvalidArgumentError)
NM_TOOLKIT_ERROR_KIND(NotSupportedError)
NM_TOOLKIT_ERROR_KIND(AuthorizationError)
NM_TOOLKIT_ERROR_KIND(FileError)
NM_TOOLKIT_ERROR_KIND(ToolkitIntegrityError)
NM_TOOLKIT_ERROR_KIND(SigningError)

NM_TOOLKIT_ERROR(BreakError, Requested, 0, "The operation received a break request!")
NM_TOOLKIT_ERROR(ConfigurationError, Invalid, 0, "Could not parse toolkit configuration xml!")
NM_TOOLKIT_ERROR(InvalidOperationError, WrongState, 1, "Operation '%1%' could not be performed!")
NM_TOOLKIT_ERROR(InvalidOperationError, InLiveMode, 1, "Operation '%1%' is not allowed in live mode!")
NM_TOOLKIT_ERROR(InvalidOperationError, InPlaybackMode, 1, "Operation '%1%' is not allowed in playback mode!")
NM_TOOLKIT_ERROR(NotConnectedError, ConnectFailed, 0, "Unable to connect to toolkit!")
NM_TOOLKIT_ERROR(NotConnectedError, NotConnected, 0, "Not connected to toolkit!")
NM_TOOLKIT_ERROR(NotConnectedError, Cancelled, 0, "Operation was cancelled!")
NM_TOOLKIT_ERROR(StreamError, Read, 0, "Error reading from stream!")
NM_TOOLKIT_ERROR(StreamError, Position, 0, "Error positioning cursor in stream!")
NM_TOOLKIT_ERROR(StreamError, StartLive, 0, "Error initializing live stream!")
NM_TOOLKIT_ERROR(StreamError, Write, 0, "Error writing to stream!")
NM_TOOLKIT_ERROR(InvalidArgumentError, InvalidType, 1, "Argument '%1%' has invalid type!")
NM_TOOLKIT_ERROR(InvalidArgumentError, InvalidValue, 2, "Argument '%1%' has invalid value '%2%' specified!")
NM_TOOLKIT_ERROR(InvalidArgumentError, MissingValue, 1, "Expected a value for argument '%1%'!")
NM_TOOLKIT_ERROR(NotSupportedError, Method, 1, "Method '%1%' is not implemented!")
NM_TOOLKIT_ERROR(NotSupportedError, Setting, 1, "Setting '%1%' is not supported!")
NM_TOOLKIT_ERROR(NotSupportedError, Codec, 1, "Codec '%1%' not supported!")
NM_TOOLKIT_ERROR(AuthorizationError, UnsupportedMethod, 1, "Authorization method '%1%' is not supported!")
NM_TOOLKIT_ERROR(AuthorizationError, InvalidCredentials, 0, "The supplied credentials are invalid!")
NM_TOOLKIT_ERROR(AuthorizationError, ExportNotAllowed, 0, "Export of data was not allowed!")
NM_TOOLKIT_ERROR(FileError, OpenFile, 1, "Could not open file '%1%'!")
NM_TOOLKIT_ERROR(FileError, MakeDirectory, 1, "Could not create directory '%1%'!")
NM_TOOLKIT_ERROR(ToolkitIntegrityError, Unspecified, 0, "Unspecified integrity error occurred!")
NM_TOOLKIT_ERROR(SigningError, VerificationFailed, 0, "Verification of signatures failed!")

#undef NM_TOOLKIT_ERROR_KIND
#undef NM_TOOLKIT_ERROR

}  // namespace NmToolkit
