// Conveniences for the example hosts: toolkits that delete themselves, and pieces of descriptions.
//
// Failures: std::runtime_error, and the toolkits' own errors.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <ctime>
#include <deque>
#include <exception>
#include <iostream>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

namespace NmExamples {

using DataPtr = std::unique_ptr<NmToolkit::ImData>;

inline constexpr std::int64_t Timeout = 60000;  // For connecting, in milliseconds.
inline const std::string Advice = "Set OSTRAKIT_DEBUG=/dev/stderr to see why.";

// Owns a toolkit and gives access to one of its interfaces.
template <class Interface = NmToolkit::ImToolkit>
class CmToolkit {
public:
    explicit CmToolkit(const std::string& description)
        : mToolkit(CreateInstance(description.c_str()), DeleteInstance),
          mInterface(dynamic_cast<Interface*>(mToolkit.get())) {
        // The description is not quoted, because it may hold a password.
        if (mInterface == nullptr)
            throw std::runtime_error("A description did not make the expected toolkit. " + Advice);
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

// For text that goes into a description, such as a path or the name of a camera.
inline std::string Escape(const std::string& text) {
    std::string escaped;
    for (const char c : text)
        escaped += c == '&' || c == '<' || c == '>' || c == '\'' || c == '"' ? "&#" + std::to_string(c) + ";"
                                                                             : std::string(1, c);
    return escaped;
}

// Keeps a toolkit in the dictionary for the life of this object, which must outlive all references to it. In a static
// object it may be gone before: when the process exits, the dictionary deletes what has no references.
class CmRegistration {
public:
    CmRegistration(std::string name, const std::string& description) : mName(std::move(name)) {
        mDictionary->Add(mName, description);
    }
    CmRegistration(const CmRegistration&) = delete;
    CmRegistration& operator=(const CmRegistration&) = delete;
    ~CmRegistration() {
        try {
            mDictionary->Remove(mName);
        } catch (const NmToolkit::ImInvalidOperationError& error) {
            std::cerr << error.GetDescription() << '\n';  // It stays, because it still has references.
        } catch (const std::exception&) {
            // It has been removed already. An exception must not leave a destructor.
        }
    }

    // The description of a reference to the toolkit.
    std::string Refer() const { return Describe("generic", "qtd", "<lookup name='" + Escape(mName) + "'/>"); }

private:
    const CmToolkit<NmToolkit::ImDictionaryToolkit> mDictionary{Describe("generic", "qtd", "")};
    const std::string mName;
};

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

inline std::string GetBytes(const NmToolkit::ImData& packet) {
    return {reinterpret_cast<const char*>(packet.GetDataPointer()), packet.GetDataSize()};
}

inline std::string DescribeBranch(const CmRegistration& fork, const std::string& settings = "") {
    return Describe("source", "zfork", "<get_branch>" + fork.Refer() + settings + "</get_branch>");
}

inline std::string DescribeTable(const CmRegistration& database, const std::string& table,
                                 const std::string& attributes = "") {
    return Describe("source", "qvks",
                    "<get_source>" + database.Refer() + "<table " + attributes + "><name>" + Escape(table) +
                        "</name></table></get_source>");
}

// Calls the function with each record of a playback source.
template <class Visit>
void Play(const std::string& description, Visit visit) {
    const CmToolkit<NmToolkit::ImPlaybackSourceToolkit> source(description);
    source->ConnectSimple(Timeout);
    for (auto status = source->MoveFirst(); status == NmToolkit::StatusSuccess; status = source->MoveNext())
        visit(*GetData(source));
}

// To verify a table by exporting it, require signatures. Otherwise the export of an unsigned table succeeds.
enum class SmSignatures { Optional, Required };

// Returns the exporter's text. Prints what the export lacks because it was deleted, damaged or on a disk that is away.
inline std::string Export(const std::string& provider, const std::string& config,
                          SmSignatures signatures = SmSignatures::Optional) {
    const CmToolkit<NmToolkit::ImExportToolkit> exporter(Describe("export", provider, config));
    std::string text;
    NmToolkit::ImData* data = nullptr;
    const std::uint32_t status = exporter->Export(data, &text);
    const DataPtr result(data);
    if (status != NmToolkit::StatusSuccess) throw std::runtime_error("There was nothing to export. " + Advice);
    if (signatures == SmSignatures::Required && result)
        for (const std::string key :
             {NmToolkit::PropertyKeys::SignaturesMissing, NmToolkit::PropertyKeys::SignatureKeyChanged})
            if (result->GetProperty(key) != nullptr) throw std::runtime_error("The export is not verified: " + key);
    for (const char* const key : {NmToolkit::PropertyKeys::RecordsMissing, NmToolkit::PropertyKeys::BanksMissing})
        if (const auto* const missing =
                result ? dynamic_cast<const NmToolkit::ImStringProperty*>(result->GetProperty(key)) : nullptr)
            std::cerr << key << ": " << missing->GetValue() << '\n';
    return text;
}

// A queue that a toolkit fills, and from which the host reads.
class CmPipe {
public:
    // It keeps the last `length` items in memory. A host that falls further behind loses items.
    CmPipe(std::string name, int length)
        : mPipe(std::move(name),
                Describe("source", "zfork",
                         "<pipe/><max_queue_length>" + std::to_string(length) + "</max_queue_length>")) {
        mBranch->ConnectSimple(Timeout);
        mBranch->StartLiveStream({});
    }
    std::string DescribeSink() const {
        return Describe("source", "zfork", "<get_sink>" + mPipe.Refer() + "</get_sink>");
    }
    DataPtr Read(std::int64_t timeout) const { return GetLiveData(mBranch, timeout); }

private:
    const CmRegistration mPipe;
    const CmToolkit<NmToolkit::ImLiveSourceToolkit> mBranch{DescribeBranch(mPipe)};
};

// A condition for CmGroupCollector. The source must deliver Has_Motion, as a processing chain with
// <stream_motion_detection> does.
inline const std::string OnMotion = "<conditional_recording><on_has_motion/></conditional_recording>";

// A recorder that collects the packets of a live source into groups, which the host takes and stores.
//
// Groups wait in memory until the host takes them, up to 64 MB: two minutes of video at 4 Mbit/s, or an hour of sound.
// So a disk or a network may stall for that long. After that, groups are lost, and the file of OSTRAKIT_DEBUG says so.
class CmGroupCollector {
public:
    // The recorder may hand out `length` groups at once, for example what it has kept from before a motion. The
    // condition is an element of doc/toolkits/recorder.md; without one, everything is recorded.
    CmGroupCollector(const std::string& name, const std::string& source, int length, const std::string& condition = "")
        : mGroups(name, length), mLog(name + " log", /*length=*/100) {
        mRecorder.emplace(Describe("generic", "chrec",
                                   "<source>" + source + "</source><sink>" + mGroups.DescribeSink() + "</sink>" +
                                       condition + "<log_sink>" + mLog.DescribeSink() + "</log_sink>"));
        mThread = std::thread([this] { Collect(); });
    }
    ~CmGroupCollector() { Stop(); }

    // Returns a group or an event, or null after the timeout.
    DataPtr Read(std::int64_t timeout) const {
        std::unique_lock lock(mWaiting.lock);
        mWaiting.change.wait_for(lock, std::chrono::milliseconds(timeout),
                                 [this] { return !mWaiting.groups.empty() || mWaiting.isStopped; });
        if (mWaiting.groups.empty()) return nullptr;
        DataPtr group = std::move(mWaiting.groups.front());
        mWaiting.groups.pop_front();
        mWaiting.bytes -= GetSize(*group);
        mWaiting.change.notify_all();
        return group;
    }
    // Returns the next entry of the recorder's log, or an empty string. It is XML, which doc/log-entries.md describes.
    std::string ReadLog() const {
        const DataPtr entry = mLog.Read(/*timeout=*/0);
        return entry ? dynamic_cast<const NmToolkit::ImEventData&>(*entry).GetEventText() : "";
    }
    // Deletes the recorder, which hands out its last group. Another thread may be in Read.
    void Stop() {
        mRecorder.reset();
        std::unique_lock lock(mWaiting.lock);
        mWaiting.isStopped = true;
        mWaiting.change.notify_all();
        lock.unlock();
        if (mThread.joinable()) mThread.join();
    }

private:
    static constexpr std::size_t MostBytes = 64'000'000;

    struct SmWaiting {
        std::mutex lock;
        std::condition_variable change;
        std::deque<DataPtr> groups;
        std::size_t bytes = 0;
        bool isStopped = false;
    };

    static std::size_t GetSize(const NmToolkit::ImData& data) {
        constexpr std::size_t overhead = 1000;  // Of the objects around a packet.
        std::size_t size = overhead;
        if (const auto* group = dynamic_cast<const NmToolkit::ImMediaDataVector*>(&data))
            for (const auto* packet : group->GetMediaDataVector()) size += overhead + packet->GetDataSize();
        return size;
    }
    // Empties the pipe at once, because that limits the number of groups, and a packet of sound is a group, too.
    void Collect() {
        for (bool isStopped = false;;) {
            DataPtr group = mGroups.Read(/*timeout=*/0);
            if (!group && isStopped) return;
            std::unique_lock lock(mWaiting.lock);
            mWaiting.change.wait(lock, [this] { return mWaiting.bytes < MostBytes || mWaiting.isStopped; });
            isStopped = mWaiting.isStopped;  // What the recorder has handed out last is still to be read.
            if (!group) {
                mWaiting.change.wait_for(lock, std::chrono::milliseconds(50), [this] { return mWaiting.isStopped; });
                continue;
            }
            mWaiting.bytes += GetSize(*group);
            mWaiting.groups.push_back(std::move(group));
            mWaiting.change.notify_all();
        }
    }

    const CmPipe mGroups, mLog;
    std::optional<CmToolkit<>> mRecorder;
    mutable SmWaiting mWaiting;
    std::thread mThread;
};

}  // namespace NmExamples
