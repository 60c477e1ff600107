// Compares errors, locks, counted pointers and text encodings with the standard library and ICU.
#include <strings.h>
#include <unicode/ustring.h>

#include <codecvt>
#include <locale>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "benchmarks/Compare.h"

using NmMeasure::Compare;
using NmMeasure::Keep;
using NmMeasure::Repeat;
using NmMeasure::Times;

namespace {

struct SmObject {
    virtual ~SmObject() = default;
};

[[gnu::noinline]] void ThrowOurs() {
    NM_THROW(NmError::CmIntegrityError, "Error doing something!", NmError::CmIntegrityErrorCode::InvalidState);
}
[[gnu::noinline]] void ThrowPeers(std::string& location, std::string& message) {
    location = "NmSpace::CmClass::Function (line Folder/File.cpp, 42)";
    message = "Error doing something!";
    throw std::runtime_error(message);
}

}  // namespace

int main() {
    // The standard library leaves out its atomic operations in a process that never had a second thread.
    std::thread([] {}).join();
    NmThread::CmCriticalSection section("Measure");
    std::recursive_mutex mutex;
    Compare("critical section, enter and leave", Times, Repeat([&] {
                section.Enter();
                section.Leave();
            }),
            "std::recursive_mutex", Repeat([&] {
                mutex.lock();
                mutex.unlock();
            }));

    const NmCountedPtr::CmCountedPtrTSFast<SmObject> ours(new SmObject);
    const std::shared_ptr<SmObject> peers(new SmObject);
    Compare("counted pointer, copy and release", Times, Repeat([&] {
                auto copy = ours;
                Keep(copy.Get());
            }),
            "std::shared_ptr", Repeat([&] {
                auto copy = peers;
                Keep(copy.get());
            }));

    Compare("error, construct, throw and catch", Times, Repeat([] {
                try {
                    ThrowOurs();
                } catch (const NmError::CmError& error) {
                    Keep(&error);
                }
            }),
            "std::runtime_error, two strings", Repeat([] {
                std::string location, message;
                try {
                    ThrowPeers(location, message);
                } catch (const std::exception& error) {
                    Keep(&error);
                }
            }));

    const std::string a = "RecordingServerName1", b = "recordingservername2";
    Compare("case-insensitive compare, 20 letters", Times, Repeat([&] { Keep(NmCommon::CompareStringsNoCase(a, b)); }),
            "strcasecmp", Repeat([&] { Keep(strcasecmp(a.c_str(), b.c_str())); }));

    std::string text;
    while (text.size() < 4000) text += "Überwachung am Gleis 7, Kamera 12: наблюдение; ";
    const std::wstring wide = NmCommon::Utf8ToWide(text);
    std::wstring_convert<std::codecvt_utf8<wchar_t>> convert;
    const double bytes = static_cast<double>(text.size());
    Compare(
        "UTF-8 to wide text, a byte", bytes, [&] { Keep(NmCommon::Utf8ToWide(text).data()); }, "std::wstring_convert",
        [&] { Keep(convert.from_bytes(text).data()); });
    Compare(
        "wide text to UTF-8, a byte", bytes, [&] { Keep(NmCommon::WideToUtf8(wide).data()); }, "std::wstring_convert",
        [&] { Keep(convert.to_bytes(wide).data()); });
    Compare(
        "UTF-8 to UTF-16, a byte", bytes, [&] { Keep(NmCommon::Utf8ToUtf16(text).data()); }, "u_strFromUTF8",
        [&] {
            UErrorCode error = U_ZERO_ERROR;
            std::u16string result(text.size(), 0);
            int32_t length = 0;
            u_strFromUTF8(result.data(), static_cast<int32_t>(result.size()), &length, text.data(),
                          static_cast<int32_t>(text.size()), &error);
            result.resize(static_cast<std::size_t>(length));
            Keep(result.data());
        });
}
