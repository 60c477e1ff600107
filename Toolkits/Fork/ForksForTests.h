// Descriptions and small helpers for the tests of forks and of the toolkits that use them. They need only the public
// interfaces and the program's CreateInstance.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

namespace NmTesting {

// A timeout in milliseconds for what must happen.
inline constexpr std::int64_t Patience = 120'000;

// The settings are inserted as they are, so they may hold markup, even another whole toolkit
// description.
inline std::string Describe(const std::string& type, const std::string& provider, const std::string& settings) {
    return "<toolkit type='" + type + "'><provider>" + provider + "</provider><config>" + settings +
           "</config></toolkit>";
}

inline std::string DescribeFork(const std::string& settings) { return Describe("source", "zfork", settings); }

template <class Interface>
std::shared_ptr<Interface> Create(const std::string& description) {
    const std::shared_ptr<NmToolkit::ImToolkit> toolkit(CreateInstance(description.c_str()), DeleteInstance);
    // The cast shares ownership with the first pointer, so DeleteInstance runs only when the last
    // holder of the interface lets go. A toolkit of another kind gives null here, which becomes
    // the exception below.
    auto result = std::dynamic_pointer_cast<Interface>(toolkit);
    if (!result) throw std::runtime_error("No such toolkit: " + description);
    return result;
}

inline std::shared_ptr<NmToolkit::ImDictionaryToolkit> CreateDictionary() {
    return Create<NmToolkit::ImDictionaryToolkit>(Describe("generic", "qtd", ""));
}

inline std::shared_ptr<NmToolkit::ImLiveSourceToolkit> StartSource(const std::string& description) {
    auto source = Create<NmToolkit::ImLiveSourceToolkit>(description);
    source->ConnectSimple(Patience);
    source->StartLiveStream(nullptr);
    return source;
}

// Returns null on timeout.
inline std::unique_ptr<NmToolkit::ImData> TryRead(NmToolkit::ImLiveSourceToolkit& source, std::int64_t timeout = 0) {
    // Stays null if the source hands over no item. The status is ignored, because the pointer
    // alone tells whether something arrived. The caller owns what did.
    NmToolkit::ImData* data = nullptr;
    source.GetLiveData(data, timeout);
    return std::unique_ptr<NmToolkit::ImData>(data);
}

// Turns a timeout into an exception, so a test can use the result without checking for null.
inline std::unique_ptr<NmToolkit::ImData> Read(NmToolkit::ImLiveSourceToolkit& source) {
    auto data = TryRead(source, Patience);
    if (!data) throw std::runtime_error("No data arrived");
    return data;
}

inline std::string DescribeLookup(const std::string& name) {
    return Describe("generic", "qtd", "<lookup name='" + name + "'/>");
}

// Registers a toolkit for its own lifetime.
class CmNamedFork {
public:
    // The entry is added through one dictionary object and removed through another, so it has to
    // outlast the object that added it. The body uses mName because name has been moved from.
    CmNamedFork(std::string name, const std::string& description) : mName(std::move(name)) {
        CreateDictionary()->Add(mName, description);
    }
    ~CmNamedFork() { CreateDictionary()->Remove(mName); }
    // The destructor of a copy would remove the name while the other object still relies on it.
    CmNamedFork(const CmNamedFork&) = delete;
    CmNamedFork& operator=(const CmNamedFork&) = delete;

    // The options are markup that follows the lookup inside the branch's settings.
    std::string DescribeBranch(const std::string& options = {}) const {
        return DescribeFork("<get_branch>" + DescribeLookup(mName) + options + "</get_branch>");
    }
    std::string DescribeSink() const { return DescribeFork("<get_sink>" + DescribeLookup(mName) + "</get_sink>"); }

    auto CreateBranch(const std::string& options = {}) const {
        return Create<NmToolkit::ImLiveSourceToolkit>(DescribeBranch(options));
    }
    auto StartBranch(const std::string& options = {}) const { return StartSource(DescribeBranch(options)); }
    auto ConnectSink() const {
        auto sink = Create<NmToolkit::ImSinkToolkit>(DescribeSink());
        sink->Connect(Patience);
        return sink;
    }

private:
    const std::string mName;
};

// Returns the text of the first element with that name in a log entry, or an empty string.
inline std::string GetLogField(const NmToolkit::ImData& entry, const std::string& name) {
    // Throws std::bad_cast if the entry is not an event.
    const std::string text = dynamic_cast<const NmToolkit::ImEventData&>(entry).GetEventText();
    // The 2 covers the angle brackets. If the text starts with an element a that holds xy, tag is
    // 0, begin is 3 and the next bracket is at 5, so two characters are returned. A missing tag
    // makes begin wrap around, but then it is not used.
    const std::size_t tag = text.find("<" + name + ">"), begin = tag + name.size() + 2;
    return tag != std::string::npos ? text.substr(begin, text.find('<', begin) - begin) : "";
}

}  // namespace NmTesting
