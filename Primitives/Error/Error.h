// Every failure inside the library is thrown as a CmError or a class derived from it.
//
// An error holds a message, the location that threw it, and a copy of the error that caused it, if any. GetDescription
// therefore reads from the outermost operation down to the failed system call. Throw with NM_THROW, which fills in the
// location. Distinguish failures by class and code (see FindCause), never by message.
//
// Errors are value types and are not thread-safe. Their methods can only fail with std::bad_alloc.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <utility>

#include "Primitives/Lock/Trace.h"

namespace NmError {

class CmError : public std::exception {
public:
    CmError(const std::string& location, const std::string& message);
    CmError(const std::string& location, const std::string& message, const CmError& cause);
    CmError(const CmError& other);
    CmError& operator=(const CmError& other);
    ~CmError() override;

    const char* what() const noexcept override { return mMessage.c_str(); }
    virtual CmError* Clone() const { return new CmError(*this); }
    // Returns one line for each error in the chain, the outermost first.
    virtual std::string GetDescription() const;
    // Writes the description to the standard error (see Print.h).
    virtual void Print() const;

    std::string GetLocation() const { return mLocation; }
    std::string GetMessage() const { return mMessage; }
    // Returns the cause of this error, or null.
    const CmError* GetNestedError() const { return mNested.get(); }

protected:
    void SetNestedError(const CmError& cause) { mNested.reset(cause.Clone()); }
    void AppendToMessage(const std::string& text) { mMessage += text; }
    std::string WithNestedDescription(std::string line) const;
    void PrintLine(const std::string& line) const;

private:
    std::string mLocation;
    std::string mMessage;
    std::unique_ptr<CmError> mNested;
};

// Returns the first error of type E in the chain, starting with the given one, or null if there is none.
template <class E>
const E* FindCause(const CmError& error) {
    for (const CmError* each = &error; each != nullptr; each = each->GetNestedError())
        if (const auto* found = dynamic_cast<const E*>(each)) return found;
    return nullptr;
}

// The base of errors that carry a code which does not appear in their description.
template <class Derived>
class CmCodedError : public CmError {
public:
    CmCodedError(const std::string& location, const std::string& message, std::uint32_t code)
        : CmError(location, message), mCode(code) {}
    CmCodedError(const std::string& location, const std::string& message, std::uint32_t code, const CmError& cause)
        : CmError(location, message, cause), mCode(code) {}
    CmError* Clone() const override { return new Derived(static_cast<const Derived&>(*this)); }
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    std::uint32_t mCode;
};

// Sets the code of this thread's next CmSystemError, for failures that do not set errno.
void SetSystemErrorCode(std::uint32_t code);

// A failed system call. Its code is errno, except for the values listed in SmCode. The system's description of the
// error is appended to the message.
class CmSystemError : public CmError {
public:
    // The codes that replace an errno value. Every other errno value is its own code.
    enum SmCode : std::uint32_t {
        DirectoryNotEmpty = 145,    // ENOTEMPTY
        TimedOut = 258,             // ETIMEDOUT
        WouldBlock = 10035,         // EAGAIN
        ConnectionRefused = 10061,  // ECONNREFUSED
    };

    // Construct it right after the failing call. NM_THROW preserves errno until then.
    CmSystemError(const std::string& location, const std::string& message);
    CmError* Clone() const override { return new CmSystemError(*this); }
    std::string GetDescription() const override;
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    CmSystemError(const std::string& location, const std::string& message, std::uint32_t code);

    std::uint32_t mCode;
};

// An error whose code comes from the enum in the tag class Code. The description includes the code.
template <class Code, class Base>
class CmGenericError : public Base {
public:
    CmGenericError(const std::string& location, const std::string& message, std::uint32_t code)
        : Base(location, message), mCode(code) {}
    CmGenericError(const std::string& location, const std::string& message, std::uint32_t code, const CmError& cause)
        : Base(location, message), mCode(code) {
        this->SetNestedError(cause);  // Base may have no constructor that takes a cause.
    }
    CmError* Clone() const override { return new CmGenericError(*this); }
    std::string GetDescription() const override { return this->WithNestedDescription(Line()); }
    void Print() const override { this->PrintLine(Line()); }
    std::uint32_t GetErrorCode() const { return mCode; }

protected:
    std::string Line() const {
        return this->GetLocation() + ": " + this->what() + ": error code " +
               std::to_string(static_cast<std::int32_t>(mCode));
    }

private:
    std::uint32_t mCode;
};

// An error with its own code, derived from a generic error whose code is always N.
template <class Code, class Base, std::uint32_t N>
class CmGenericErrorWithBaseErrorCode : public Base {
public:
    CmGenericErrorWithBaseErrorCode(const std::string& location, const std::string& message, std::uint32_t code)
        : Base(location, message, N), mCode(code) {}
    CmError* Clone() const override { return new CmGenericErrorWithBaseErrorCode(*this); }
    std::string GetDescription() const override { return this->WithNestedDescription(Line()); }
    void Print() const override { this->PrintLine(Line()); }
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    std::string Line() const {
        return this->GetLocation() + ": " + this->what() + ": error code " +
               std::to_string(static_cast<std::int32_t>(mCode)) + ": base error code " +
               std::to_string(static_cast<std::int32_t>(N));
    }

    std::uint32_t mCode;
};

// CmIntegrityError reports a violated precondition.
struct CmIntegrityErrorCode {
    enum : std::uint32_t {
        Unexpected = 0,    // An unexpected situation.
        InvalidState = 1,  // The object is in the wrong state, or another precondition does not hold.
        OutOfRange = 2,    // An argument is outside its allowed range.
        InvalidInput = 3,  // Input data is missing or does not fit.
    };
};
using CmIntegrityError = CmGenericError<CmIntegrityErrorCode, CmError>;

// Stores the most recent error of a component that reports its failures later.
template <class E>
class CmLastError {
public:
    CmLastError() = default;
    CmLastError(const CmLastError&) = delete;
    CmLastError& operator=(const CmLastError&) = delete;
    virtual ~CmLastError() = default;
    void SetLastError(const E& error) { mError.reset(static_cast<E*>(error.Clone())); }
    void ResetLastError() { mError.reset(); }
    const E* GetLastError() const { return mError.get(); }  // Null if there is none.

private:
    std::unique_ptr<E> mError;
};

// Extracts "Ns::Class::Function" from the compiler's full function signature.
std::string QualifiedFunctionName(const char* signature);

// The location string of one throw site. It is built on first use and never freed, so static objects can throw at any
// time. A function-local static string would not work, because threads that wait for its initialization lose errno.
class CmLocation {
public:
    // Preserves errno.
    const std::string& Get(const char* signature, const char* file, int line);

private:
    std::atomic<const std::string*> mText{nullptr};
};

// Saves errno while the strings of an error are built.
class CmErrnoKeeper {
public:
    CmErrnoKeeper();
    void Restore() const;

private:
    int mErrno;
};

template <class E, class Message, class... Arguments>
E MakeError(const CmErrnoKeeper& keeper, const std::string& location, Message&& message, Arguments&&... arguments) {
    const std::string text(std::forward<Message>(message));
    keeper.Restore();
    return E(location, text, std::forward<Arguments>(arguments)...);
}

}  // namespace NmError

// The location string of the current line: "Ns::Class::Function (line Folder/File.cpp, 42)".
#define NM_LOCATION                                         \
    [](const char* signature) -> const std::string& {       \
        static constinit ::NmError::CmLocation location;    \
        return location.Get(signature, __FILE__, __LINE__); \
    }(__PRETTY_FUNCTION__)

// NM_THROW(Class, message, code...) throws Class(location, message, code...) and preserves errno for a CmSystemError.
#define NM_THROW(Class, ...)                                                        \
    do {                                                                            \
        const ::NmError::CmErrnoKeeper nmErrnoKeeper;                               \
        throw ::NmError::MakeError<Class>(nmErrnoKeeper, NM_LOCATION, __VA_ARGS__); \
    } while (false)
