// Conveniences for the example hosts: toolkits that delete themselves, and pieces of descriptions.
//
// Failures: std::runtime_error, and the toolkits' own errors.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <cstdint>
#include <ctime>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

namespace NmExamples {

using DataPtr = std::unique_ptr<NmToolkit::ImData>;

// Owns a toolkit and gives access to one of its interfaces.
template <class Interface = NmToolkit::ImToolkit>
class CmToolkit {
public:
    explicit CmToolkit(const std::string& description)
        : mToolkit(CreateInstance(description.c_str()), DeleteInstance),
          mInterface(dynamic_cast<Interface*>(mToolkit.get())) {
        // The description is not quoted, because it may hold a password.
        if (mInterface == nullptr) throw std::runtime_error("A description did not make the expected toolkit");
    }

    Interface* operator->() const { return mInterface; }

private:
    std::unique_ptr<NmToolkit::ImToolkit, void (*)(NmToolkit::ImToolkit*)> mToolkit;
    Interface* mInterface;
};

inline std::string Describe(const std::string& type, const std::string& provider, const std::string& config) {
    return "<toolkit type='" + type + "'><provider>" + provider + "</provider><config>" + config +
           "</config></toolkit>";
}

// Keeps a toolkit in the dictionary for the life of this object, which must outlive all references to it.
class CmRegistration {
public:
    CmRegistration(std::string name, const std::string& description) : mName(std::move(name)) {
        mDictionary->Add(mName, description);
    }
    CmRegistration(const CmRegistration&) = delete;
    CmRegistration& operator=(const CmRegistration&) = delete;
    ~CmRegistration() { mDictionary->Remove(mName); }

    // The description of a reference to the toolkit.
    std::string Refer() const { return Describe("generic", "qtd", "<lookup name='" + mName + "'/>"); }

private:
    const CmToolkit<NmToolkit::ImDictionaryToolkit> mDictionary{Describe("generic", "qtd", "")};
    const std::string mName;
};

// For text that goes into a description, such as a path.
inline std::string Escape(const std::string& text) {
    std::string escaped;
    for (const char c : text)
        escaped += c == '&' || c == '<' || c == '>' || c == '\'' || c == '"' ? "&#" + std::to_string(c) + ";"
                                                                             : std::string(1, c);
    return escaped;
}

// The times are milliseconds since 1970.
inline std::string DescribeSpan(std::int64_t begin, std::int64_t end) {
    const auto format = [](std::int64_t time) {
        const std::time_t seconds = time / 1000;
        std::tm fields{};
        char text[32];
        std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S.", gmtime_r(&seconds, &fields));
        return text + std::to_string(1000 + time % 1000).substr(1) + "Z";
    };
    return "<span begin='" + format(begin) + "' end='" + format(end) + "'/>";
}

// Both return null if there is nothing.
inline DataPtr GetLiveData(const CmToolkit<NmToolkit::ImLiveSourceToolkit>& source, std::int64_t timeout) {
    NmToolkit::ImData* data = nullptr;
    source->GetLiveData(data, timeout);
    return DataPtr(data);
}

inline DataPtr GetData(const CmToolkit<NmToolkit::ImPlaybackSourceToolkit>& source) {
    NmToolkit::ImData* data = nullptr;
    source->GetData(data);
    return DataPtr(data);
}

inline bool HasMotion(const NmToolkit::ImData& data) {
    const auto* motion =
        dynamic_cast<const NmToolkit::ImBooleanProperty*>(data.GetProperty(NmToolkit::PropertyKeys::HasMotion));
    return motion != nullptr && motion->GetValue();
}

}  // namespace NmExamples
