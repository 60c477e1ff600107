// What every toolkit is, and the toolkits that media comes from.
//
// CreateInstance answers an ImToolkit; dynamic_cast finds what else it is. The order of the operations is a contract
// between hosts and libraries built apart: none is added, moved or removed.
//
// A source is connected, then delivers live data, records or search results, then is disconnected; any state may end
// with DeleteInstance. What is called out of order throws an ImNotConnectedError or ImInvalidOperationError, or has
// nothing to deliver. Operations with a status answer one of the values below.
//
// Threads: one at a time for each toolkit, but for Break, which any thread may call while another waits inside; no
// thread may be inside when the toolkit is deleted. Failures: ImToolkitError by kind, now and then std::exception.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/ToolkitError.h>

#include <cstdint>
#include <list>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace NmToolkit {

constexpr std::uint32_t StatusSuccess = 0;  // a data object was delivered, the position stands on a record
constexpr std::uint32_t StatusNone = 1;     // no data in time, no record in that direction, nothing exported
constexpr std::uint32_t StatusEnded = 2;    // an export ended early

class ImToolkit {
public:
    virtual ~ImToolkit() = default;
    // Makes a wait that is under way, or else the next one, end with an ImBreakError. Returns at once. Connecting,
    // starting and stopping a live stream forget a request that no wait has met.
    virtual void Break() = 0;
};

// Setting names and values, applied in order.
using ConfigurationList = std::list<std::pair<std::string, std::string>>;

class ImSourceToolkit : public ImToolkit {
public:
    // Asks for properties by name (PropertyKeys.h); those that the data will carry are added to the second set, which
    // comes empty. Others may travel unasked. The time-out is in milliseconds; a value with the top bit set has no
    // limit. A second call keeps the connection.
    virtual void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                         std::uint64_t timeout) = 0;
    virtual void ConnectSimple(std::uint64_t timeout) = 0;
    // Stops a live stream, too. Does nothing when there is no connection.
    virtual void Disconnect() = 0;
    // Changes settings of a toolkit that lives already. Which ones it takes is told with the toolkit; it ignores others
    // or throws an ImInvalidArgumentError, as it does for a value that it cannot use.
    virtual void UpdateConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateConfiguration(const std::string& name, const std::string& value) = 0;
};

// Which of a camera's live streams is wanted. Hosts pass an empty pointer and leave it to the source; the toolkits that
// wrap a source make selections of their own.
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
    // Waits for the next data object, at most the time-out in milliseconds; a negative one has no limit. A source that
    // keeps a pace may take longer: it waits until the picture that it holds is due.
    virtual std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) = 0;
};

// Which record MoveTo reaches for a time.
enum class MoveToMode : std::uint32_t {
    Time = 0,          // the nearest
    TimeBefore = 1,    // the last that begins before it
    TimeOrBefore = 2,  // the one that begins at it, else the last before it
    TimeAfter = 3,     // the first that begins after it
    TimeOrAfter = 4,   // the one that begins at it, else the first after it
};

class ImPlaybackSourceToolkit : public virtual ImSourceToolkit {
public:
    virtual std::uint32_t MoveFirst() = 0;
    virtual std::uint32_t MoveLast() = 0;
    virtual std::uint32_t MoveNext() = 0;
    virtual std::uint32_t MovePrevious() = 0;
    // To the first record of the next or previous run without a gap.
    virtual std::uint32_t MoveNextSequence() = 0;
    virtual std::uint32_t MovePreviousSequence() = 0;
    virtual std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) = 0;
    // The current record.
    virtual std::uint32_t GetData(ImData*& data) = 0;
};

class ImSearchSourceToolkit : public virtual ImSourceToolkit {
public:
    // Searches what lies between two times, for at most so many results.
    virtual void StartSearch(std::int64_t begin, std::int64_t end, std::uint32_t maximum) = 0;
    virtual void StopSearch() = 0;
    // True with a result, true with null when the time-out passed, false when the search has ended.
    virtual bool GetSearchResult(ImData*& result, std::int64_t timeout) = 0;
};

}  // namespace NmToolkit
