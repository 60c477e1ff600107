// The simulated CUDA driver.
#include <algorithm>
#include <utility>

#include "Platform/Testing/Cards/TestNvidiaState.h"

namespace NmPlatform {
namespace {

using State = SmTestNvidiaState;
using Card = State::Card;
using enum SmCudaStatus;

// Simulates the cards in ordinary memory. The driver has no state of its own: streams, memory and
// textures live in the shared mState, and the stack of current contexts belongs to the calling
// thread. A context is just a pointer to its card. Copies and kernels on a stream are only
// recorded until SynchronizeStream runs them, so a caller that forgets to synchronize sees no
// result.
class CmTestCuda final : public ImCudaDriver {
public:
    SmCudaStatus InitializeCuda() override {
        return mState.Call("InitializeCuda", [&] {
            mState.cudaInitialized = true;
            return Success;
        });
    }
    SmCudaStatus GetDeviceByBusId(const std::string& busId, std::int32_t& device) override {
        return mState.Call("GetDeviceByBusId", [&] {
            if (!mState.cudaInitialized) return NotInitialized;
            const auto card = std::ranges::find(mState.cards, busId, &SmTestCard::busId);
            // The device number is the card's index. For an unknown bus ID it becomes the number
            // of cards, such as 2 with two cards, and must not be used.
            device = static_cast<std::int32_t>(card - mState.cards.begin());
            return card != mState.cards.end() ? Success : InvalidDevice;
        });
    }
    SmCudaStatus GetProperties(std::int32_t device, SmCardProperties& properties) override {
        return mState.Call("GetProperties", [&] {
            // The device must be an index from GetDeviceByBusId, since at() throws for any other
            // number.
            const SmTestCard& card = mState.cards.at(static_cast<std::size_t>(device));
            properties = {.luid = card.luid, .major = card.computeMajor};
            return Success;
        });
    }

    SmCudaStatus CreateContext(std::int32_t device, Context& context) override {
        return mState.Call("CreateContext", [&] {
            // The new context also becomes the current one of this thread, as in CUDA, so the
            // caller has to pop it if it should not stay current.
            context = State::GetContextsOfThread().emplace_back(&mState.cards.at(static_cast<std::size_t>(device)));
            return Success;
        });
    }
    SmCudaStatus DestroyContext(Context context) override {
        // Nothing is freed, and the context stays on the thread's stack until PopContext.
        return mState.Release("DestroyContext", [&] { return context != nullptr; });
    }
    SmCudaStatus PushContext(Context context) override {
        return mState.Call("PushContext", [&] {
            if (context == nullptr) return InvalidContext;
            // The same context may be pushed several times and then needs as many pops.
            State::GetContextsOfThread().push_back(static_cast<Card>(context));
            return Success;
        });
    }
    SmCudaStatus PopContext() override {
        return mState.Release("PopContext", [&] {
            if (State::GetContextsOfThread().empty()) return false;
            State::GetContextsOfThread().pop_back();
            return true;
        });
    }
    SmCudaStatus GetCurrentContext(Context& context) override {
        return mState.Call("GetCurrentContext", [&] {
            // Having no current context is not an error; the caller gets null.
            context = State::GetContextsOfThread().empty() ? nullptr : State::GetContextsOfThread().back();
            return Success;
        });
    }

    SmCudaStatus CreateStream(SmCudaStream& stream) override {
        return mState.CallOnCard("CreateStream", [&](Card card) {
            // Streams and texture resources draw from the same counter, so their numbers differ
            // from each other.
            stream = SmCudaStream{++mState.lastHandle};
            mState.streams[stream] = {card};
            return Success;
        });
    }
    SmCudaStatus DestroyStream(SmCudaStream stream) override {
        // Work that was not synchronized is dropped with the stream and never runs.
        return mState.Release("DestroyStream", [&] { return mState.streams.erase(stream) != 0; });
    }
    SmCudaStatus SynchronizeStream(SmCudaStream stream) override {
        std::vector<std::function<void()>> work;  // A failed stream loses its work.
        {
            // The work is taken out before the call can fail. The lock covers only this swap.
            const std::lock_guard lock(mState.mutex);
            if (const auto found = mState.streams.find(stream); found != mState.streams.end())
                work.swap(found->second.work);
        }
        const SmCudaStatus status = mState.CallOnCard("SynchronizeStream", [&](Card card) {
            // The default stream needs no entry, as Enqueue runs its work at once. Other streams
            // must belong to the current card.
            return stream == SmCudaStream::Default || State::Find(mState.streams, stream, card) ? Success
                                                                                                : InvalidHandle;
        });
        // The steps run in the order in which they were queued, so a copy can read what the kernel
        // before it has written.
        if (status == Success)
            for (const auto& step : work) step();
        return status;
    }

    SmCudaStatus AllocatePitched(std::uint32_t rowBytes, std::uint32_t rows, SmCardRows& memory) override {
        return mState.CallOnCard("AllocatePitched", [&](Card card) {
            if (rowBytes == 0 || rows == 0) return InvalidValue;
            memory = mState.Allocate(card, rowBytes, rows);
            return Success;
        });
    }
    SmCudaStatus Free(std::uint64_t address) override {
        return mState.Release("Free", [&] { return mState.Free(address); });
    }
    SmCudaStatus CopyOnCard(SmCardRows source, SmCardRows target, SmCudaStream stream) override {
        return mState.CallOnCard("CopyOnCard", [&](Card card) {
            // Rows are compared in bytes and must match exactly; nothing is cropped.
            if (source.width != target.width || source.height != target.height) return InvalidValue;
            return Enqueue(card, stream, NmPixels::Copy, source, mState.Access(card, target));
        });
    }
    SmCudaStatus CopyToHost(SmCardRows source, NmPixels::SmTarget target, SmCudaStream stream) override {
        return mState.CallOnCard("CopyToHost", [&](Card card) {
            if (source.width != target.width || source.height != target.height) return InvalidValue;
            // Host memory is unknown to mState, so it is wrapped without a lookup. On a stream
            // other than the default one it must stay valid until SynchronizeStream has run the
            // copy.
            return Enqueue(card, stream, NmPixels::Copy, source, State::SmAccess{target, nullptr});
        });
    }
    SmCudaStatus Launch(Kernel kernel, SmCardRows source, SmCardRows target, SmCudaStream stream) override {
        // The sizes are not compared here, because a kernel may write another shape than it reads.
        return mState.CallOnCard(
            "Launch", [&](Card card) { return Enqueue(card, stream, kernel, source, mState.Access(card, target)); });
    }

    SmCudaStatus RegisterTexture(GraphicsDevicePtr device, TexturePtr texture, SmCudaResource& resource) override {
        return mState.CallOnCard("RegisterTexture", [&](Card card) {
            if (!card->registersTextures) return InvalidDevice;
            resource = SmCudaResource{++mState.lastHandle};
            // The device is kept with the texture, since CopyToTexture needs it to map the
            // texture.
            mState.resources[resource] = {card, std::move(device), std::move(texture)};
            return Success;
        });
    }
    SmCudaStatus UnregisterTexture(SmCudaResource resource) override {
        return mState.Release("UnregisterTexture", [&] {
            const auto found = mState.resources.find(resource);
            // The erase comes last, so a resource that is still mapped stays registered and the
            // release fails.
            return found != mState.resources.end() && !found->second.mapped && mState.resources.erase(resource) != 0;
        });
    }
    SmCudaStatus MapResource(SmCudaResource resource) override {
        return mState.CallOnCard("MapResource", [&](Card card) {
            State::SmResource* const found = State::Find(mState.resources, resource, card);
            if (found == nullptr) return InvalidHandle;
            // Mapping twice reports AlreadyMapped and leaves the resource mapped, so one
            // UnmapResource is enough afterwards.
            return std::exchange(found->mapped, true) ? AlreadyMapped : Success;
        });
    }
    SmCudaStatus UnmapResource(SmCudaResource resource) override {
        return mState.Release("UnmapResource", [&] {
            const auto found = mState.resources.find(resource);
            // Clears the flag and fails if it was not set, so each unmap needs a map before it.
            return found != mState.resources.end() && std::exchange(found->second.mapped, false);
        });
    }
    // Takes no stream and copies at once. Work that is queued for the source must be synchronized
    // before, or the texture gets the old bytes.
    SmCudaStatus CopyToTexture(SmCardRows source, SmCudaResource resource) override {
        return mState.CallOnCard("CopyToTexture", [&](Card card) {
            const State::SmResource* const found = State::Find(mState.resources, resource, card);
            if (found == nullptr) return InvalidHandle;
            if (!found->mapped) return NotMapped;
            const auto access = mState.Access(card, source);
            return access ? Upload(access->rows, *found) : InvalidValue;
        });
    }

    std::optional<std::string> GetErrorText(SmCudaStatus status) override {
        // Codes above Unknown have no text, which lets callers meet a status that the driver
        // cannot explain.
        if (status > Unknown) return std::nullopt;
        return status == OutOfMemory ? "out of memory" : "simulated failure";
    }

private:
    // Runs the kernel now on the default stream and queues it on others. The target may be empty,
    // so that callers can pass on the result of Access unchecked. If a check fails, nothing is run
    // or queued.
    SmCudaStatus Enqueue(Card card, SmCudaStream stream, Kernel kernel, SmCardRows source,
                         const std::optional<State::SmAccess>& target) {
        const auto from = mState.Access(card, source);
        if (!from || !target) return InvalidValue;
        // Everything is captured by value, because a queued step outlives this call.
        const auto work = [kernel, from, target] { kernel(from->rows, target->rows); };
        if (stream == SmCudaStream::Default) {
            work();
            return Success;
        }
        State::SmStream* const found = State::Find(mState.streams, stream, card);
        if (found == nullptr) return InvalidHandle;
        found->work.emplace_back(work);
        return Success;
    }

    static SmCudaStatus Upload(const NmPixels::SmSource& source, const State::SmResource& resource) {
        const SmTextureDescription& texture = resource.texture->GetDescription();
        // A BGRA texture of 1920x1080 needs rows of 7680 bytes. As NV12 it needs rows of 1920
        // bytes, with 540 rows of chroma after the 1080 of luma, so the source must have 1620
        // rows.
        const std::uint32_t rowBytes = texture.width * (texture.format == SmTextureFormat::BGRA ? 4 : 1);
        const std::uint32_t chromaRows = texture.format == SmTextureFormat::NV12 ? texture.height / 2 : 0;
        if (source.width != rowBytes || source.height != texture.height + chromaRows) return InvalidValue;
        TexturePlanes planes;
        // The sizes are checked before mapping, and nothing returns between here and Unmap, so the
        // texture is not left mapped.
        if (Failed(resource.device->Map(*resource.texture, SmMapAccess::Overwrite, planes))) return Unknown;
        NmPixels::Copy({source.data, source.step, rowBytes, texture.height},
                       {planes[0].data, planes[0].step, rowBytes, texture.height});
        // In the source the chroma follows the last luma row with the same step. In the texture it
        // is a plane of its own, with its own step.
        if (chromaRows != 0)
            NmPixels::Copy({source.Row(texture.height), source.step, rowBytes, chromaRows},
                           {planes[1].data, planes[1].step, rowBytes, chromaRows});
        resource.device->Unmap(*resource.texture, SmMapOutcome::Written);
        return Success;
    }

    State& mState = State::Get();
};

}  // namespace

ImCudaDriver& GetTestCuda() {
    // Never deleted, so the reference stays valid until the process ends, even while other static
    // objects are destroyed.
    static auto* const driver = new CmTestCuda;
    return *driver;
}

}  // namespace NmPlatform
