// The base interface of all toolkits, and the interfaces of toolkits that deliver media.
//
// CreateInstance returns an ImToolkit; use dynamic_cast to find its other interfaces. The order of the virtual methods
// is part of the binary interface between hosts and the library, so methods are never added, moved or removed.
//
// A host connects a source, reads live data, records or search results from it, and disconnects it. DeleteInstance is
// allowed in any state. A method that is called out of order throws ImNotConnectedError or ImInvalidOperationError, or
// delivers nothing. Methods that return a status return one of the Status constants below.
//
// Threads: use each toolkit from one thread at a time. The exception is Break, which any thread may call while another
// is blocked in the toolkit. No call may be in progress when the toolkit is deleted.
// Failures: methods throw a kind of ImToolkitError, and occasionally another std::exception.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/ToolkitError.h>

#include <cstdint>
#include <list>
#include <memory>
#include <set>
#include <string>
#include <utility>

// Strings, lists and sets cross the interfaces. With another layout a host would link, and then corrupt memory.
#if !defined(__GLIBCXX__) || !_GLIBCXX_USE_CXX11_ABI || defined(_GLIBCXX_DEBUG)
#error "Ostrakit needs libstdc++ with _GLIBCXX_USE_CXX11_ABI=1 and without _GLIBCXX_DEBUG"
#endif

namespace NmToolkit {

constexpr std::uint32_t StatusSuccess = 0;  // Data was delivered, or the position is on a record.
constexpr std::uint32_t StatusNone = 1;     // Timed out, no such record, or nothing was exported.
constexpr std::uint32_t StatusEnded = 2;    // An export ended early.

class ImToolkit {
public:
    virtual ~ImToolkit() = default;
    // Makes the current blocking call, or else the next one, throw ImBreakError. Break itself returns at once. A
    // pending request is discarded by connecting and by starting or stopping a live stream.
    virtual void Break() = 0;
};

// Pairs of setting name and value. They are applied in order.
using ConfigurationList = std::list<std::pair<std::string, std::string>>;

class ImSourceToolkit : public ImToolkit {
public:
    // `requested` names the properties that the caller wants (see PropertyKeys.h). Those that the data will carry are
    // added to `provided`, which must be empty. Data may also carry properties that were not requested. The timeout is
    // in milliseconds; a value with the top bit set means no limit. A second call keeps the existing connection.
    virtual void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                         std::uint64_t timeout) = 0;
    virtual void ConnectSimple(std::uint64_t timeout) = 0;
    // Also stops a live stream. Does nothing if the toolkit is not connected.
    virtual void Disconnect() = 0;
    // These change settings of an existing toolkit. The toolkit's page in doc/toolkits lists the settings that can be
    // changed; others are ignored or rejected with ImInvalidArgumentError. An invalid value also throws that error.
    virtual void UpdateConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateConfiguration(const std::string& name, const std::string& value) = 0;
};

// Selects one of a camera's live streams. Hosts pass an empty pointer, which leaves the choice to the source. Only
// toolkits that wrap a source create selections.
class ImLiveStreamSelection {
public:
    virtual ~ImLiveStreamSelection() = default;
    virtual ImLiveStreamSelection* Clone() const = 0;
};

class ImLiveSourceToolkit : public virtual ImSourceToolkit {
public:
    virtual void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) = 0;
    virtual void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) = 0;
    virtual void StopLiveStream() = 0;
    // Waits for the next data object. The timeout is in milliseconds; a negative value means no limit. A source that
    // paces its output may exceed the timeout, because it waits until its next picture is due.
    virtual std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) = 0;
};

// Selects the record that MoveTo moves to.
enum class MoveToMode : std::uint32_t {
    Time = 0,          // The record nearest to the time.
    TimeBefore = 1,    // The last record that begins before the time. The storage source skips one that outlasts it.
    TimeOrBefore = 2,  // The last record that begins at or before the time.
    TimeAfter = 3,     // The first record that begins after the time.
    // The first record that begins at or after the time. The image-server and storage sources stay on a record that
    // begins earlier if that record covers the time.
    TimeOrAfter = 4,
};

class ImPlaybackSourceToolkit : public virtual ImSourceToolkit {
public:
    virtual std::uint32_t MoveFirst() = 0;
    virtual std::uint32_t MoveLast() = 0;
    virtual std::uint32_t MoveNext() = 0;
    virtual std::uint32_t MovePrevious() = 0;
    // These move to the first record of the next or previous sequence. A sequence is a run of records without a gap.
    virtual std::uint32_t MoveNextSequence() = 0;
    virtual std::uint32_t MovePreviousSequence() = 0;
    virtual std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) = 0;
    // Delivers the record at the current position.
    virtual std::uint32_t GetData(ImData*& data) = 0;
};

// For a search source, Break is final: GetSearchResult throws from then on, even after reconnecting.
class ImSearchSourceToolkit : public virtual ImSourceToolkit {
public:
    // Starts a search between two times that yields at most `maximum` results.
    virtual void StartSearch(std::int64_t begin, std::int64_t end, std::uint32_t maximum) = 0;
    virtual void StopSearch() = 0;
    // Returns false when the search has ended. Otherwise returns true, and result is null if the timeout expired.
    virtual bool GetSearchResult(ImData*& result, std::int64_t timeout) = 0;
};

}  // namespace NmToolkit
