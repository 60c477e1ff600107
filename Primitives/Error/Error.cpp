#include "Primitives/Error/Error.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <string_view>

#include "Primitives/Error/Print.h"

namespace NmError {

CmError::CmError(const std::string& location, const std::string& message) {
    TraceErrorCreated(this, location, message, nullptr);
    mLocation = location;
    mMessage = message;
}

CmError::CmError(const std::string& location, const std::string& message, const CmError& cause) {
    TraceErrorCreated(this, location, message, &cause);
    mLocation = location;
    mMessage = message;
    mNested.reset(cause.Clone());
}

CmError::CmError(const CmError& other)
    : std::exception(other),
      mLocation(other.mLocation),
      mMessage(other.mMessage),
      mNested(other.mNested ? other.mNested->Clone() : nullptr) {}

CmError& CmError::operator=(const CmError& other) {
    if (this == &other) return *this;
    std::unique_ptr<CmError> nested(other.mNested ? other.mNested->Clone() : nullptr);
    mLocation = other.mLocation;
    mMessage = other.mMessage;
    mNested = std::move(nested);
    return *this;
}

CmError::~CmError() = default;

std::string CmError::WithNestedDescription(std::string line) const {
    if (mNested) line += "\n" + mNested->GetDescription();
    return line;
}

std::string CmError::GetDescription() const { return WithNestedDescription(mLocation + ": " + mMessage); }

void CmError::PrintLine(const std::string& line) const {
    PrintToError(line);
    if (mNested) mNested->Print();
}

void CmError::Print() const { PrintLine(mLocation + ": " + mMessage); }

std::string CmSystemError::GetDescription() const {
    return WithNestedDescription(GetLocation() + what() +
                                 ": GetLastError() : " + std::to_string(static_cast<std::int32_t>(mCode)));
}

CmErrnoKeeper::CmErrnoKeeper() : mErrno(errno) {}
void CmErrnoKeeper::Restore() const { errno = mErrno; }

namespace {

bool IsWordCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0 || c == '_'; }

// Returns the position of the last space outside all brackets, or npos.
std::size_t LastOuterBlank(std::string_view text) {
    int depth = 0;
    for (std::size_t i = text.size(); i-- > 0;) {
        const char c = text[i];
        if (c == ')' || c == '>' || c == '}') ++depth;
        if (c == '(' || c == '<' || c == '{') --depth;
        if (c == ' ' && depth == 0) return i;
    }
    return std::string_view::npos;
}

// Replaces the template parameters in a name with their arguments, which the compiler lists as "T = int; U = char".
std::string WithArguments(std::string_view name, std::string_view list) {
    std::string result(name);
    while (!list.empty()) {
        const std::size_t end = std::min(list.find("; "), list.size());
        const std::string_view entry = list.substr(0, end);
        list.remove_prefix(std::min(end + 2, list.size()));
        const std::size_t equals = entry.find(" = ");
        if (equals == std::string_view::npos) continue;
        const std::string_view argument = entry.substr(equals + 3);
        std::string_view parameter = entry.substr(0, equals);
        parameter.remove_prefix(parameter.rfind(' ') + 1);  // Skips the type in "int N = 3".
        for (std::size_t at = result.find('<'); (at = result.find(parameter, at)) != std::string::npos;) {
            const std::size_t after = at + parameter.size();
            const bool whole = (at == 0 || !IsWordCharacter(result[at - 1])) &&
                               (after == result.size() || !IsWordCharacter(result[after]));
            if (whole) result.replace(at, parameter.size(), argument);
            at += whole ? argument.size() : 1;
        }
    }
    return result;
}

}  // namespace

std::string QualifiedFunctionName(const char* signature) {
    std::string_view text(signature);
    std::string_view arguments;
    for (const std::string_view mark : {std::string_view(" [with "), std::string_view(" [")}) {
        const std::size_t list = text.find(mark);
        if (list == std::string_view::npos || text.back() != ']') continue;
        arguments = text.substr(list + mark.size(), text.size() - list - mark.size() - 1);
        text = text.substr(0, list);
        break;
    }
    // For an error thrown in a lambda, name the enclosing function.
    for (const std::string_view lambda : {"::<lambda", "::(anonymous class)", "::(lambda at "})
        text = text.substr(0, text.find(lambda));
    // The parameter list is the last group of round brackets.
    std::size_t end = text.rfind(')');
    if (end != std::string_view::npos) {
        for (int depth = 0;; --end) {
            if (text[end] == ')') ++depth;
            if (text[end] == '(' && --depth == 0) break;
            if (end == 0) break;
        }
        text = text.substr(0, end);
    }
    // The name follows the return type. The name of an operator may itself contain spaces and brackets.
    const std::size_t operatorName = text.rfind("operator");
    const std::size_t blank = LastOuterBlank(text.substr(0, operatorName));
    if (blank != std::string_view::npos) text.remove_prefix(blank + 1);
    while (!text.empty() && (text.front() == '*' || text.front() == '&')) text.remove_prefix(1);
    return WithArguments(text, arguments);
}

const std::string& CmLocation::Get(const char* signature, const char* file, int line) {
    const std::string* text = mText.load(std::memory_order_acquire);
    if (text != nullptr) return *text;
    const CmErrnoKeeper keeper;
    const auto* const built =
        new std::string(QualifiedFunctionName(signature) + " (line " + file + ", " + std::to_string(line) + ")");
    if (mText.compare_exchange_strong(text, built))
        text = built;
    else
        delete built;  // Another thread was faster.
    keeper.Restore();
    return *text;
}

}  // namespace NmError
