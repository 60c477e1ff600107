// What the three simulated drivers share. Private to this module.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "Platform/Testing/Cards/TestNvdecParser.h"
#include "Platform/Testing/Cards/TestNvidia.h"

namespace NmPlatform {

struct SmTestNvidiaState {
    // The address of a card's description serves as its management handle and as its context.
    using Card = SmTestCard*;

    struct SmAllocation {
        Card card;
        SmCardRows rows;
        std::shared_ptr<std::vector<std::uint8_t>> bytes;  // Shared with work that waits on a stream.
    };
    struct SmAccess {
        NmPixels::SmTarget rows;
        std::shared_ptr<void> memory;
    };
    struct SmStream {
        Card card;
        std::vector<std::function<void()>> work = {};
    };
    struct SmResource {
        Card card;
        GraphicsDevicePtr device;
        TexturePtr texture;
        bool mapped = false;
    };
    struct SmDecoder {
        Card card;
        SmNvdecDecoderParameters parameters;
        std::vector<std::shared_ptr<SmTestFrame>> surfaces;
        std::uint64_t mappedAddress = 0;
    };

    static SmTestNvidiaState& Get();
    static std::vector<Card>& GetContextsOfThread();

    // Counts the call, and returns the scripted failure or the result of `work`, which runs under the lock.
    template <class Work>
    auto Call(const char* name, Work&& work) -> decltype(work()) {
        if (const auto failure = calls.Enter<decltype(work())>(name)) return *failure;
        const std::lock_guard lock(mutex);
        return work();
    }
    // Like Call, for work that needs the thread's context and gets its card.
    template <class Work>
    SmCudaStatus CallOnCard(const char* name, Work&& work) {
        return Call(name, [&] {
            return GetContextsOfThread().empty() ? SmCudaStatus::InvalidContext : work(GetContextsOfThread().back());
        });
    }
    // Like Call, but `work` runs also if a failure is scripted. It returns whether the handle was valid.
    template <class Work>
    SmCudaStatus Release(const char* name, Work&& work) {
        const auto failure = calls.Enter<SmCudaStatus>(name);
        const std::lock_guard lock(mutex);
        return failure.value_or(work() ? SmCudaStatus::Success : SmCudaStatus::InvalidHandle);
    }
    // Returns null if the handle is unknown or belongs to another card.
    template <class Map>
    static typename Map::mapped_type* Find(Map& objects, typename Map::key_type handle, Card card) {
        const auto found = objects.find(handle);
        return found != objects.end() && found->second.card == card ? &found->second : nullptr;
    }

    // These three expect the lock.
    SmCardRows Allocate(Card card, std::uint32_t rowBytes, std::uint32_t rows);
    bool Free(std::uint64_t address);
    // Returns nothing unless the rectangle lies within the rows of one allocation of the card, and has its pitch.
    std::optional<SmAccess> Access(Card card, SmCardRows rows);

    CmCallScript calls;
    std::mutex mutex;  // Guards everything below.
    std::vector<SmTestCard> cards;
    bool managementInitialized = false, cudaInitialized = false;
    std::uint64_t lastHandle = 0;
    std::map<std::uint64_t, SmAllocation> allocations;  // By address.
    std::map<SmCudaStream, SmStream> streams;
    std::map<SmCudaResource, SmResource> resources;
    std::map<SmNvdecDecoder, SmDecoder> decoders;
    std::map<SmNvdecParser, std::shared_ptr<CmTestNvdecParser>> parsers;
};

ImCudaDriver& GetTestCuda();
ImNvdecDriver& GetTestNvdec();

}  // namespace NmPlatform
