// Trace events, through which the primitives report errors and critical sections to a tracing session.
//
// A provider emits several classes of events. A session (see TraceSession.h) selects a level and keywords and receives
// the events that match. Without a session, an event costs one test of a constant-initialized flag, so events can be
// written before and after main. They are also static probes of the provider "ostrakit", for external tracing tools.
//
// Thread-safe. Failures are never reported, so tracing cannot disturb the traced code.
#pragma once

#include <sys/sdt.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace NmTrace {

struct SmProviderId {
    std::uint32_t data1;
    std::uint16_t data2, data3;
    std::uint8_t data4[8];
    bool operator==(const SmProviderId&) const = default;
};

struct SmEventDescriptor {
    std::uint16_t id;
    std::uint8_t level;
    std::uint16_t task;
    std::uint64_t keyword;
    std::uint8_t channel = 0;
    std::uint8_t opcode = 0;
};

// One field of an event's payload.
struct SmEventData {
    const void* data;
    std::uint32_t size;
};

// The two control codes of an enable callback.
constexpr std::uint32_t ControlDisable = 0, ControlEnable = 1;
using EnableCallback = void (*)(std::uint32_t control, std::uint8_t level, std::uint64_t matchAny,
                                std::uint64_t matchAll, void* context);

// Returns a handle, which is never 0. The callback is called immediately if a session is already listening, and again
// at each change.
std::uint64_t RegisterProvider(const SmProviderId& provider, EnableCallback callback, void* context);
void UnregisterProvider(std::uint64_t handle);
// Does nothing if the handle is 0.
void WriteEvent(std::uint64_t handle, const SmEventDescriptor& event, const SmEventData* fields, std::uint32_t count);

constexpr SmProviderId PrimitivesProvider{0x673D9F12, 0x07BD, 0x4C32, {0x99, 0x95, 0xC0, 0x63, 0xA7, 0x00, 0xC9, 0xC4}};
constexpr std::uint64_t KeywordCriticalSections = 0x1, KeywordErrors = 0x2;

// One bit for each event class of the primitives' provider. Only its enable callback writes them.
enum : std::uint8_t { BitErrors = 1, BitSectionUse = 2, BitSectionLife = 4 };
inline constinit std::atomic<std::uint8_t> primitivesEnableBits{0};

[[nodiscard]] inline bool IsEnabled(std::uint8_t bit) {
    return __builtin_expect(primitivesEnableBits.load(std::memory_order_relaxed) & bit, 0) != 0;
}

void WriteErrorCreated(const void* error, const char* location, const char* message, const void* nested);
void WriteSectionEvent(std::uint16_t id, const void* section);
void WriteNamedSectionEvent(std::uint16_t id, const void* section, const char* name);

}  // namespace NmTrace

// These calls are counted. The provider is registered from the first request until the last one is withdrawn.
void RegisterPrimitivesTracing();
void UnregisterPrimitivesTracing();

inline void TraceErrorCreated(const void* error, const std::string& location, const std::string& message,
                              const void* nested) {
    DTRACE_PROBE4(ostrakit, error_created, error, location.c_str(), message.c_str(), nested);
    if (NmTrace::IsEnabled(NmTrace::BitErrors))
        NmTrace::WriteErrorCreated(error, location.c_str(), message.c_str(), nested);
}
inline void TraceCriticalSectionCreated(const void* section, const char* name) {
    DTRACE_PROBE2(ostrakit, section_created, section, name);
    if (NmTrace::IsEnabled(NmTrace::BitSectionLife)) NmTrace::WriteNamedSectionEvent(100, section, name);
}
inline void TraceCriticalSectionDestroyed(const void* section, const char* name) {
    DTRACE_PROBE2(ostrakit, section_destroyed, section, name);
    if (NmTrace::IsEnabled(NmTrace::BitSectionLife)) NmTrace::WriteNamedSectionEvent(101, section, name);
}
inline void TraceCriticalSectionEntering(const void* section) {
    DTRACE_PROBE1(ostrakit, section_entering, section);
    if (NmTrace::IsEnabled(NmTrace::BitSectionUse)) NmTrace::WriteSectionEvent(102, section);
}
inline void TraceCriticalSectionEntered(const void* section, const char* name) {
    DTRACE_PROBE2(ostrakit, section_entered, section, name);
    if (NmTrace::IsEnabled(NmTrace::BitSectionUse)) NmTrace::WriteNamedSectionEvent(103, section, name);
}
inline void TraceCriticalSectionTryEnter(const void* section) {
    DTRACE_PROBE1(ostrakit, section_try_enter, section);
    if (NmTrace::IsEnabled(NmTrace::BitSectionUse)) NmTrace::WriteSectionEvent(104, section);
}
inline void TraceCriticalSectionLeft(const void* section) {
    DTRACE_PROBE1(ostrakit, section_left, section);
    if (NmTrace::IsEnabled(NmTrace::BitSectionUse)) NmTrace::WriteSectionEvent(105, section);
}
inline void TraceCriticalSectionTryFailed(const void* section, const char* name) {
    DTRACE_PROBE2(ostrakit, section_try_failed, section, name);
    if (NmTrace::IsEnabled(NmTrace::BitSectionUse)) NmTrace::WriteNamedSectionEvent(106, section, name);
}
