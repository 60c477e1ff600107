/*
 * Simulates the card management interface and keeps the state that the simulated drivers share,
 * including the memory of the cards. Install stores the card descriptions and hands the drivers to
 * the library; a card handle is then the address of a description in that list. Management calls
 * pass through the shared state, which counts them, applies scripted failures and runs their work
 * under one mutex. Allocate, Access and Free expect that mutex to be held already.
 */
#include "Platform/Testing/Cards/TestNvidia.h"

#include <algorithm>
#include <utility>

#include "Platform/Testing/Cards/TestNvidiaState.h"

namespace NmPlatform {
namespace {

constexpr std::uint64_t MiB = 1 << 20;
constexpr std::uint8_t NeverWritten = 0xCD, Freed = 0xDD;

class CmTestCards final : public ImNvidiaCards {
public:
    // Goes to the shared state directly, because the private Call refuses work until this flag is
    // set. A scripted failure leaves the flag unset.
    SmNvmlStatus InitializeManagement() override {
        return mState.Call("InitializeManagement", [&] {
            mState.managementInitialized = true;
            return SmNvmlStatus::Success;
        });
    }
    SmNvmlStatus GetCardCount(std::uint32_t& count) override {
        return Call("GetCardCount", [&] { count = static_cast<std::uint32_t>(mState.cards.size()); });
    }
    SmNvmlStatus GetCard(std::uint32_t index, Card& card) override {
        return Call("GetCard", [&] { card = &mState.cards.at(index); });
    }
    SmNvmlStatus GetBusId(Card card, std::string& busId) override {
        return Call("GetBusId", [&] { busId = Describe(card).busId; });
    }
    SmNvmlStatus GetName(Card card, std::string& name) override {
        return Call("GetName", [&] { name = Describe(card).name; });
    }
    SmNvmlStatus GetMemory(Card card, SmCardMemory& memory) override {
        return Call("GetMemory", [&] { memory = {Describe(card).memory * MiB, Describe(card).load.usedMemory * MiB}; });
    }
    SmNvmlStatus GetDecoderUtilization(Card card, std::uint32_t& percent) override {
        return Call("GetDecoderUtilization", [&] { percent = Describe(card).load.decoder; });
    }
    // The third argument is ignored, so each call returns the card's whole list again. Kinds other
    // than Gpu succeed with an empty list.
    SmNvmlStatus GetSamples(Card card, SmSampleKind kind, std::int64_t, std::vector<double>& samples) override {
        return Call("GetSamples",
                    [&] { samples = kind == SmSampleKind::Gpu ? Describe(card).load.gpu : std::vector<double>(); });
    }
    std::string GetErrorText(SmNvmlStatus) override { return "simulated failure"; }

private:
    static const SmTestCard& Describe(Card card) { return *static_cast<const SmTestCard*>(card); }

    // A scripted failure takes precedence over Uninitialized. The work runs with the mutex held,
    // so it must not call anything that locks it again.
    SmNvmlStatus Call(const char* name, const std::function<void()>& work) {
        return mState.Call(name, [&] {
            if (!mState.managementInitialized) return SmNvmlStatus::Uninitialized;
            work();
            return SmNvmlStatus::Success;
        });
    }

    SmTestNvidiaState& mState = SmTestNvidiaState::Get();
};

}  // namespace

SmTestNvidiaState& SmTestNvidiaState::Get() {
    static auto* const state = new SmTestNvidiaState;
    return *state;
}

auto SmTestNvidiaState::GetContextsOfThread() -> std::vector<Card>& {
    thread_local std::vector<Card> contexts;
    return contexts;
}

// The pitch is larger than the row even for a multiple of 512: 1920 bytes get 2048, and 512 bytes
// get 1024. Code that passes the width as the pitch is therefore refused by Access.
SmCardRows SmTestNvidiaState::Allocate(Card card, std::uint32_t rowBytes, std::uint32_t rows) {
    constexpr std::uint64_t pitchStep = 512, addressStep = std::uint64_t{1} << 34;
    const SmCardRows memory{++lastHandle * addressStep, (rowBytes / pitchStep + 1) * pitchStep, rowBytes, rows};
    allocations[memory.address] = {card, memory,
                                   std::make_shared<std::vector<std::uint8_t>>(memory.pitch * rows, NeverWritten)};
    return memory;
}

bool SmTestNvidiaState::Free(std::uint64_t address) {
    const auto allocation = allocations.extract(address);
    // Work that waits on a stream may still share these bytes, and then reads this pattern instead
    // of the old pixels.
    if (allocation) std::ranges::fill(*allocation.mapped().bytes, Freed);
    return !allocation.empty();
}

auto SmTestNvidiaState::Access(Card card, SmCardRows rows) -> std::optional<SmAccess> {
    const auto after = allocations.upper_bound(rows.address);
    if (after == allocations.begin()) return std::nullopt;
    const SmAllocation& allocation = std::prev(after)->second;
    const std::uint64_t offset = rows.address - allocation.rows.address;
    // The pitch is compared before it divides, which also rules out a zero divisor. With pitch
    // 2048 and width 1920, offset 4196 is byte 100 of row 2, so at most 1820 bytes fit.
    if (allocation.card != card || rows.pitch != allocation.rows.pitch || rows.width == 0 || rows.height == 0 ||
        offset % rows.pitch + rows.width > allocation.rows.width ||
        offset / rows.pitch + rows.height > allocation.rows.height)
        return std::nullopt;
    return SmAccess{
        {allocation.bytes->data() + offset, static_cast<std::ptrdiff_t>(rows.pitch), rows.width, rows.height},
        allocation.bytes};
}

CmTestNvidia& CmTestNvidia::Install(std::vector<SmTestCard> cards) {
    static CmTestNvidia instance;
    static auto* const management = new CmTestCards;
    static const SmNvidiaDrivers drivers{*management, GetTestCuda(), GetTestNvdec()};
    // Handles point into this vector, so replacing or resizing it invalidates them. SetLoad
    // changes a card in place and keeps them valid.
    SmTestNvidiaState::Get().cards = std::move(cards);
    InstallNvidiaDrivers(drivers);
    return instance;
}

CmCallScript& CmTestNvidia::Calls() { return SmTestNvidiaState::Get().calls; }

void CmTestNvidia::SetLoad(std::size_t card, const SmTestCardLoad& load) {
    SmTestNvidiaState& state = SmTestNvidiaState::Get();
    const std::lock_guard lock(state.mutex);
    state.cards.at(card).load = load;
}

// Two streams and one parser give "2 streams; 1 parsers; ". An empty text means that nothing
// counted here is left.
std::string CmTestNvidia::DescribeWhatIsAlive() {
    SmTestNvidiaState& state = SmTestNvidiaState::Get();
    const std::lock_guard lock(state.mutex);
    std::string text;
    for (const auto& [name, count] :
         {std::pair("contexts", SmTestNvidiaState::GetContextsOfThread().size()),
          std::pair("allocations and mapped pictures", state.allocations.size()),
          std::pair("streams", state.streams.size()), std::pair("registered textures", state.resources.size()),
          std::pair("parsers", state.parsers.size())})
        if (count != 0) text += std::to_string(count) + " " + name + "; ";
    return text;
}

std::size_t CmTestNvidia::GetDecoderCount() {
    SmTestNvidiaState& state = SmTestNvidiaState::Get();
    const std::lock_guard lock(state.mutex);
    return state.decoders.size();
}

}  // namespace NmPlatform
