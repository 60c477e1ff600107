// Calls of a source toolkit in a form that tests can compare.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <functional>
#include <future>
#include <memory>
#include <string>

namespace NmToolkit {

constexpr std::int64_t Patience = 60'000;  // milliseconds; no passing test waits this long
constexpr std::int64_t NoData = -1;

// Returns the kind, code and details of the toolkit error that the call throws, such as "Stream 0: details".
inline std::string ErrorOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const ImToolkitError& error) {
        const std::string name = error.GetTypeName().substr(std::size("NmToolkit::Im") - 1);
        return name.substr(0, name.rfind("Error")) + " " + std::to_string(error.GetErrorCode()) + ": " +
               error.GetDetails();
    }
    return "no error";
}

inline std::future<std::string> ErrorInBackground(const std::function<void()>& call) {
    return std::async(std::launch::async, ErrorOf, call);
}

inline std::unique_ptr<ImData> TakeLiveData(ImLiveSourceToolkit& source, std::int64_t timeout = Patience) {
    ImData* data = nullptr;
    source.GetLiveData(data, timeout);
    return std::unique_ptr<ImData>(data);
}

inline std::unique_ptr<ImData> TakeRecord(ImPlaybackSourceToolkit& source) {
    ImData* data = nullptr;
    source.GetData(data);
    return std::unique_ptr<ImData>(data);
}

inline std::int64_t TimeOf(const std::unique_ptr<ImData>& data) { return data ? data->GetBeginTimeStamp() : NoData; }

// Returns the time of the record that a move reached.
inline std::int64_t TimeAfter(std::uint32_t status, ImPlaybackSourceToolkit& source) {
    return status == StatusSuccess ? TimeOf(TakeRecord(source)) : NoData;
}

}  // namespace NmToolkit
