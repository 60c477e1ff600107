// Errors: every failure of the library is thrown as a CmError or a class derived from it.
//
// An error holds a message, the location that threw it and, when another error caused it, a copy of that error, so
// that GetDescription reads from the outermost operation down to the system call at the bottom. Throw sites use
// NM_THROW, which fills in the location. Callers tell failures apart by class and code (FindCause), never by text.
//
// Threads: an error is a plain value of the thread that holds it. Failures: only memory exhaustion.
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
    // One line for each error of the chain, the outermost first.
    virtual std::string GetDescription() const;
    // The same lines on std::cerr.
    virtual void Print() const;

    std::string GetLocation() const { return mLocation; }
    std::string GetMessage() const { return mMessage; }
    // Null when nothing caused this error.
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

// The first error of type E in the chain, the given one included; null when there is none.
template <class E>
const E* FindCause(const CmError& error) {
    for (const CmError* each = &error; each != nullptr; each = each->GetNestedError())
        if (const auto* found = dynamic_cast<const E*>(each)) return found;
    return nullptr;
}

// Where a module's errors carry a code that no text shows.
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

// Sets the code that the thread's next CmSystemError takes, for failures that errno does not tell.
void SetSystemErrorCode(std::uint32_t code);

// A failed system call. Its code is errno, translated to the numbers that callers know where there is one
// (see linux/Error-OSD.cpp); the system's own text is appended to the message.
class CmSystemError : public CmError {
public:
    // The codes that replace an errno value. Every other errno value is its own code.
    enum SmCode : std::uint32_t {
        DirectoryNotEmpty = 145,    // ENOTEMPTY
        TimedOut = 258,             // ETIMEDOUT
        WouldBlock = 10035,         // EAGAIN
        ConnectionRefused = 10061,  // ECONNREFUSED
    };

    // Construct it right after the failing call; NM_THROW leaves errno alone until then.
    CmSystemError(const std::string& location, const std::string& message);
    CmError* Clone() const override { return new CmSystemError(*this); }
    std::string GetDescription() const override;
    std::uint32_t GetErrorCode() const { return mCode; }

private:
    CmSystemError(const std::string& location, const std::string& message, std::uint32_t code);

    std::uint32_t mCode;
};

// An error whose code belongs to the enumeration that the tag class Code names; its texts show the code.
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

// An error with a code of its own over a generic error whose code is always N.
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

// Remembers the last error that a component met, for one that reports failures later.
template <class E>
class CmLastError {
public:
    CmLastError() = default;
    CmLastError(const CmLastError&) = delete;
    CmLastError& operator=(const CmLastError&) = delete;
    virtual ~CmLastError() = default;
    void SetLastError(const E& error) { mError.reset(static_cast<E*>(error.Clone())); }
    void ResetLastError() { mError.reset(); }
    const E* GetLastError() const { return mError.get(); }  // null when there is none

private:
    std::unique_ptr<E> mError;
};

// "Ns::Class::Function" out of the compiler's whole signature of the function.
std::string QualifiedFunctionName(const char* signature);

// The location text of one site. It is built when first asked for and never freed, so that static objects may throw at
// any time. A static string would not do: threads that wait for its initialisation lose their errno.
class CmLocation {
public:
    // Leaves errno alone.
    const std::string& Get(const char* signature, const char* file, int line);

private:
    std::atomic<const std::string*> mText{nullptr};
};

// Keeps errno as it was while the texts of an error are built.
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

// The location text of this line: "Ns::Class::Function (line Folder/File.cpp, 42)".
#define NM_LOCATION                                         \
    [](const char* signature) -> const std::string& {       \
        static constinit ::NmError::CmLocation location;    \
        return location.Get(signature, __FILE__, __LINE__); \
    }(__PRETTY_FUNCTION__)

// NM_THROW(Class, message, code...) throws Class(location, message, code...). errno reaches a CmSystemError unharmed.
#define NM_THROW(Class, ...)                                                        \
    do {                                                                            \
        const ::NmError::CmErrnoKeeper nmErrnoKeeper;                               \
        throw ::NmError::MakeError<Class>(nmErrnoKeeper, NM_LOCATION, __VA_ARGS__); \
    } while (false)
