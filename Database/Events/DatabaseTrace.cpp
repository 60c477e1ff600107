/*
 * Writes database events, client calls, the opening and closing of tables, and connections to a
 * trace provider. Every trace event belongs to a class that has a level and a keyword. When a
 * session changes its filter, OnEnable works out one bit per class, and the trace functions test
 * that bit before they write anything, so disabled tracing costs little more than an atomic read.
 * Registration is counted: the first call obtains the provider's handle, and the last matching
 * call gives it back and clears the bits.
 */
#include "Database/Events/DatabaseTrace.h"

#include <atomic>
#include <cstring>
#include <iterator>
#include <type_traits>

#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

namespace {

// Events with the same level and keyword share one enable bit. The enumerator is the number of that bit.
enum SmEventClass : unsigned {
    // The order must match EventClasses, which is indexed by these values. The mask has 32 bits,
    // which limits the number of classes.
    FatalEvents,
    ErrorEvents,
    WarningEvents,
    InfoEvents,
    InternalEvents,
    ClientCalls,
    Tables,
    AuthenticationSuccesses,
    AuthenticationFailures,
    SocketWorkers,
};

// A lower number is more severe. EveryLevel is no level of an event here: as a session's filter,
// it lets all levels pass.
enum SmLevel : std::uint8_t { EveryLevel = 0, Critical = 1, Error = 2, Warning = 3, Information = 4, Verbose = 5 };
enum SmChannel : std::uint8_t { NoChannel = 0, Operational = 16, Debug = 17 };
// Start and Stop mark the two ends of a task, and Notice an event that stands alone.
enum SmOpcode : std::uint8_t { Notice = 0, Start = 1, Stop = 2 };
enum SmTask : std::uint16_t { Event = 1, Call = 3, OpenTable = 4, CloseTable = 5, Authenticate = 6, Serve = 7 };

// Two keyword bits are combined, so a session that asks for either of them through matchAny gets
// these events.
constexpr std::uint64_t OperationalEvents = SmTraceKeyword::Events | SmTraceKeyword::OperationalChannel;
constexpr std::uint64_t DebugEvents = SmTraceKeyword::Events | SmTraceKeyword::DebugChannel;

// Indexed by SmEventClass.
constexpr struct {
    SmLevel level;
    std::uint64_t keyword;
    SmChannel channel;
} EventClasses[] = {
    {Critical, OperationalEvents, Operational},
    {Error, OperationalEvents, Operational},
    {Warning, OperationalEvents, Operational},
    {Information, OperationalEvents, Operational},
    {Verbose, DebugEvents, Debug},
    {Verbose, SmTraceKeyword::ClientCalls, NoChannel},
    {Information, SmTraceKeyword::Tables, NoChannel},
    {Information, SmTraceKeyword::Authentication, NoChannel},
    {Error, SmTraceKeyword::Authentication, NoChannel},
    {Information, SmTraceKeyword::SocketWorkers, NoChannel},
};

// Level, keyword and channel are not repeated here but come from the class, so the bit that is
// tested agrees with what is written.
struct SmTraceEvent {
    std::uint16_t id;
    SmEventClass eventClass;
    SmTask task;
    SmOpcode opcode;
};

// Indexed by SmSeverity.
constexpr SmTraceEvent SeverityEvents[] = {{3, InfoEvents, Event, Notice},
                                           {2, WarningEvents, Event, Notice},
                                           {1, ErrorEvents, Event, Notice},
                                           {0, FatalEvents, Event, Notice},
                                           {4, InternalEvents, Event, Notice}};
// Both ends of an opening or closing share a class, so a session gets both or neither.
constexpr SmTraceEvent TableOpenStart{100, Tables, OpenTable, Start};
constexpr SmTraceEvent TableOpenStop{101, Tables, OpenTable, Stop};
constexpr SmTraceEvent TableCloseStart{102, Tables, CloseTable, Start};
constexpr SmTraceEvent TableCloseStop{103, Tables, CloseTable, Stop};
// Success and failure are in separate classes, because their levels differ: a session that asks
// only for errors gets the failures alone.
constexpr SmTraceEvent AuthenticationSucceeded{111, AuthenticationSuccesses, Authenticate, Stop};
constexpr SmTraceEvent AuthenticationFailed{112, AuthenticationFailures, Authenticate, Stop};
// Shares the bit of AuthenticationFailed.
constexpr SmTraceEvent UnsupportedMethod{114, AuthenticationFailures, Authenticate, Stop};
constexpr SmTraceEvent ServeStart{120, SocketWorkers, Serve, Start};
constexpr SmTraceEvent ServeEnd{121, SocketWorkers, Serve, Stop};
constexpr SmTraceEvent CallStart{200, ClientCalls, Call, Start};
constexpr SmTraceEvent CallStop{201, ClientCalls, Call, Stop};

// One bit per SmEventClass. All are zero until a session enables the provider, so tracing before
// registration does nothing.
constinit std::atomic<std::uint32_t> enableBits{0};
constinit std::atomic<std::uint64_t> providerHandle{0};

// The lock covers the count together with the call that registers or unregisters, so two threads
// cannot both act as the first or the last.
struct SmRegistration {
    NmThread::CmCriticalSection lock;
    std::uint32_t count NM_GUARDED_BY(lock) = 0;
};

// Never destroyed, because a server may be a static object of the host.
SmRegistration& GetRegistration() {
    static SmRegistration* const registration = new SmRegistration;
    return *registration;
}

void OnEnable(std::uint32_t control, std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll, void*) {
    // Disabling clears everything. Control codes other than enable and disable leave the mask as
    // it is.
    if (control == NmTrace::ControlDisable) enableBits = 0;
    if (control != NmTrace::ControlEnable) return;
    std::uint32_t bits = 0;
    for (unsigned bit = 0; bit < std::size(EventClasses); ++bit) {
        const auto& each = EventClasses[bit];
        const bool levelPasses = level == EveryLevel || each.level <= level;
        // A class needs a passing level, at least one keyword bit of matchAny and all bits of
        // matchAll; a matchAll of zero demands nothing. At level 3, with all keywords matching,
        // the classes 0, 1, 2 and 8 pass, and the mask becomes 1 + 2 + 4 + 256 = 263.
        if (levelPasses && (each.keyword & matchAny) != 0 && (each.keyword & matchAll) == matchAll) bits |= 1u << bit;
    }
    // Stored once when complete, so other threads never see a half-built mask.
    enableBits = bits;
}

bool IsEnabled(const SmTraceEvent& event) {
    // Relaxed order is enough: a thread that sees a change late merely traces or skips a few
    // events.
    return (enableBits.load(std::memory_order_relaxed) & (1u << event.eventClass)) != 0;
}

// A number or an object's address is traced as it lies in memory, and a string with its terminating NUL.
template <class T>
NmTrace::SmEventData ToField(const T& value) {
    // Rejects types whose bytes would mean nothing in a trace, such as a class object. The field
    // only points to the value, which must live until the event is written.
    static_assert(std::is_integral_v<T> || std::is_same_v<T, const void*>);
    return {&value, sizeof value};
}
NmTrace::SmEventData ToField(const char* text) {
    // A missing text still fills its field, so the fields after it keep their places.
    if (text == nullptr) text = "NULL";
    return {text, static_cast<std::uint32_t>(std::strlen(text) + 1)};
}
NmTrace::SmEventData ToField(const std::string& text) { return ToField(text.c_str()); }

template <class... Values>
void Write(const SmTraceEvent& event, const Values&... values) {
    // Does not test the enable bit; callers do that first.
    const auto& eventClass = EventClasses[event.eventClass];
    const NmTrace::SmEventDescriptor descriptor{.id = event.id,
                                                .level = eventClass.level,
                                                .task = event.task,
                                                .keyword = eventClass.keyword,
                                                .channel = eventClass.channel,
                                                .opcode = event.opcode};
    // The fields point into the arguments. Temporaries of the caller live until its full
    // expression ends, and thus until WriteEvent has returned.
    const NmTrace::SmEventData fields[] = {ToField(values)...};
    NmTrace::WriteEvent(providerHandle, descriptor, fields, sizeof...(values));
}

template <class... Values>
void Trace(const SmTraceEvent& event, const Values&... values) {
    // Suits arguments that cost nothing to prepare. Where preparing them takes work, the caller
    // tests IsEnabled itself and then uses Write.
    if (IsEnabled(event)) Write(event, values...);
}

// Traces the values followed by the fields of the connection.
template <class... Values>
void TraceConnection(const SmTraceEvent& event, const SmConnectionDescription* connection, const Values&... values) {
    if (!IsEnabled(event)) return;
    const char* const noText = nullptr;
    if (connection == nullptr) return Write(event, values..., std::uint32_t{0}, std::uint16_t{0}, noText, noText);
    Write(event, values..., std::uint32_t{connection->served}, connection->remotePort, connection->remoteAddress,
          connection->remoteHostName);
}

}  // namespace

void RegisterDatabaseTraceProvider() {
    RegisterPrimitivesTracing();
    SmRegistration& registration = GetRegistration();
    const NmThread::CmScopedCriticalSectionLock lock(registration.lock);
    // Only the step from 0 to 1 registers; later calls share the handle.
    if (++registration.count == 1) providerHandle = NmTrace::RegisterProvider(DatabaseProvider, OnEnable, nullptr);
}

void UnregisterDatabaseTraceProvider() {
    {
        // The block releases the lock before UnregisterPrimitivesTracing, just as the registration
        // calls its counterpart before taking it.
        SmRegistration& registration = GetRegistration();
        const NmThread::CmScopedCriticalSectionLock lock(registration.lock);
        // A call without a matching registration changes nothing, and it leaves the tracing of the
        // primitives alone too.
        if (registration.count == 0) return;
        if (--registration.count == 0) {
            NmTrace::UnregisterProvider(providerHandle.exchange(0));
            // No session can clear the mask through OnEnable once the provider is unregistered.
            enableBits = 0;
        }
    }
    UnregisterPrimitivesTracing();
}

void TraceDatabaseEvent(const void* queue, const CmDatabaseEvent& event) {
    // Keeps an unknown severity from indexing past the table. A severity of 7 is traced as an
    // internal event, while the severity field below still shows 7.
    const SmSeverity severity = event.GetSeverity() < SmSeverity::Internal ? event.GetSeverity() : SmSeverity::Internal;
    const SmTraceEvent& traceEvent = SeverityEvents[static_cast<std::size_t>(severity)];
    if (!IsEnabled(traceEvent)) return;
    // The two addresses only identify the queue and the event. The order of the fields is the
    // layout that a reader of the trace relies on.
    Write(traceEvent, queue, static_cast<const void*>(&event), event.GetTime().GetTicks(),
          static_cast<std::uint32_t>(event.GetId()), static_cast<std::uint32_t>(event.GetSeverity()),
          event.GetBankDirectory().GetPath(), event.GetBankText(), event.GetTableName(), event.GetTableText(),
          event.GetSubjectText(), event.GetMessage());
}

void TraceServerClientCallStart(const void* client, const char* operation, const SmCallDescription& call) {
    if (!IsEnabled(CallStart)) return;
    // Declared outside the condition, because lastText may point into it until the event has been
    // written.
    std::string path;
    const char* lastText = call.texts[2];
    // The third text and the directory share one field, and the text wins if both are given.
    if (lastText == nullptr && call.directory != nullptr) {
        path = call.directory->GetPath();
        lastText = path.c_str();
    }
    Write(CallStart, client, operation, call.identifiers[0], call.identifiers[1], call.identifiers[2], call.texts[0],
          call.texts[1], lastText);
}

void TraceServerClientCallStop(const void* client, const char* operation, const SmCallDescription& call) {
    // Repeats the client, the operation and the identifiers, by which a stop can be matched to its
    // start, but not the texts.
    Trace(CallStop, client, operation, call.identifiers[0], call.identifiers[1], call.identifiers[2]);
}

// The table's address links the four table events; only the two starts carry the name.
void TraceTableOpenStart(const void* table, const char* tableName) { Trace(TableOpenStart, table, tableName); }
void TraceTableOpenStop(const void* table) { Trace(TableOpenStop, table); }
void TraceTableCloseStart(const void* table, const char* tableName) { Trace(TableCloseStart, table, tableName); }
void TraceTableCloseStop(const void* table) { Trace(TableCloseStop, table); }

bool AreConnectionsTraced() {
    // Three tests cover all five events that describe a connection: UnsupportedMethod shares its
    // bit with AuthenticationFailed, and ServeEnd with ServeStart.
    return IsEnabled(AuthenticationSucceeded) || IsEnabled(AuthenticationFailed) || IsEnabled(ServeStart);
}

void TraceAuthenticationSucceeded(const void* handler, const SmConnectionDescription* connection) {
    TraceConnection(AuthenticationSucceeded, connection, handler);
}

void TraceAuthenticationFailed(const void* handler, const SmConnectionDescription* connection) {
    TraceConnection(AuthenticationFailed, connection, handler);
}

void TraceUnsupportedAuthenticationMethod(const void* handler, std::uint16_t requestedMethods,
                                          std::uint16_t supportedMethods, const SmConnectionDescription* connection) {
    // The handler and both method masks come before the connection's fields, although the
    // connection is passed first.
    TraceConnection(UnsupportedMethod, connection, handler, requestedMethods, supportedMethods);
}

void TraceSocketWorkerServeStart(const void* worker, const SmConnectionDescription* connection) {
    TraceConnection(ServeStart, connection, worker);
}

void TraceSocketWorkerServeEnd(const void* worker, const SmConnectionDescription* connection) {
    TraceConnection(ServeEnd, connection, worker);
}

}  // namespace NmDatabase
