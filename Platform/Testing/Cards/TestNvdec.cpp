// The simulated NVDEC driver.
#include <utility>

#include "Platform/Testing/Cards/TestNvidiaState.h"

namespace NmPlatform {
namespace {

using State = SmTestNvidiaState;
using Card = State::Card;
using enum SmCudaStatus;

constexpr std::uint32_t MostDecodeSurfaces = 20;

class CmTestNvdec final : public ImNvdecDriver {
public:
    SmCudaStatus GetCapabilities(SmNvdecCodec, SmNvdecCapabilities& capabilities) override {
        return mState.CallOnCard("GetCapabilities", [&](Card card) {
            capabilities = {true, card->longestSide, card->longestSide};
            return Success;
        });
    }

    SmCudaStatus CreateParser(SmNvdecCodec codec, std::uint32_t decodeSurfaces, ImNvdecListener& listener,
                              SmNvdecParser& parser) override {
        return mState.Call("CreateParser", [&] {
            if (decodeSurfaces == 0 || decodeSurfaces > MostDecodeSurfaces) return InvalidValue;
            parser = SmNvdecParser{++mState.lastHandle};
            mState.parsers[parser] = std::make_shared<CmTestNvdecParser>(codec, decodeSurfaces, listener);
            return Success;
        });
    }
    SmCudaStatus DestroyParser(SmNvdecParser parser) override {
        return mState.Release("DestroyParser", [&] { return mState.parsers.erase(parser) != 0; });
    }
    SmCudaStatus Parse(SmNvdecParser parser, std::span<const std::uint8_t> bytes, std::int64_t timeStamp) override {
        return RunParser("Parse", parser, [&](CmTestNvdecParser& self) { return self.Parse(bytes, timeStamp); });
    }
    SmCudaStatus EndStream(SmNvdecParser parser) override {
        return RunParser("EndStream", parser, [](CmTestNvdecParser& self) { return self.EndStream(); });
    }

    SmCudaStatus CreateDecoder(const SmNvdecDecoderParameters& parameters, SmNvdecDecoder& decoder) override {
        return mState.CallOnCard("CreateDecoder", [&](Card card) {
            if (parameters.decodeSurfaces == 0 || parameters.decodeSurfaces > MostDecodeSurfaces) return InvalidValue;
            if (parameters.width > card->longestSide || parameters.height > card->longestSide ||
                (parameters.codec != SmNvdecCodec::JPEG && parameters.chroma != SmChroma::Planar420))
                return NotSupported;
            decoder = SmNvdecDecoder{++mState.lastHandle};
            mState.decoders[decoder] = {card, parameters,
                                        std::vector<std::shared_ptr<SmTestFrame>>(parameters.decodeSurfaces)};
            return Success;
        });
    }
    SmCudaStatus DestroyDecoder(SmNvdecDecoder decoder) override {
        return mState.Release("DestroyDecoder", [&] {
            const auto removed = mState.decoders.extract(decoder);
            if (removed) mState.Free(removed.mapped().mappedAddress);
            return !removed.empty();
        });
    }
    SmCudaStatus DecodePicture(SmNvdecDecoder decoder, const SmNvdecPicture& picture) override {
        return mState.CallOnCard("DecodePicture", [&](Card card) {
            State::SmDecoder* const found = State::Find(mState.decoders, decoder, card);
            if (found == nullptr) return InvalidHandle;
            const auto frame = std::static_pointer_cast<SmTestFrame>(picture.data);
            if (picture.surface >= found->surfaces.size() || frame->width != found->parameters.width ||
                frame->height != found->parameters.height)
                return InvalidValue;
            found->surfaces[picture.surface] = frame;
            return Success;
        });
    }
    SmCudaStatus MapPicture(SmNvdecDecoder decoder, std::uint32_t surface, SmCardRows& rows) override {
        return mState.CallOnCard("MapPicture", [&](Card card) {
            State::SmDecoder* const found = State::Find(mState.decoders, decoder, card);
            if (found == nullptr) return InvalidHandle;
            if (found->mappedAddress != 0) return AlreadyMapped;
            if (surface >= found->surfaces.size() || !found->surfaces[surface]) return InvalidValue;
            const NmPixels::SmSource pixels = found->surfaces[surface]->GetRows();
            if (pixels.data == nullptr) return InvalidValue;
            rows = mState.Allocate(card, pixels.width, pixels.height);
            NmPixels::Copy(pixels, mState.Access(card, rows)->rows);
            found->mappedAddress = rows.address;
            return Success;
        });
    }
    SmCudaStatus UnmapPicture(SmNvdecDecoder decoder) override {
        return mState.Release("UnmapPicture", [&] {
            const auto found = mState.decoders.find(decoder);
            return found != mState.decoders.end() && mState.Free(std::exchange(found->second.mappedAddress, 0));
        });
    }

private:
    // The parser runs outside the lock, because its callbacks call the driver.
    SmCudaStatus RunParser(const char* name, SmNvdecParser handle,
                           const std::function<SmCudaStatus(CmTestNvdecParser&)>& work) {
        std::shared_ptr<CmTestNvdecParser> parser;
        const SmCudaStatus status = mState.Call(name, [&] {
            if (const auto found = mState.parsers.find(handle); found != mState.parsers.end()) parser = found->second;
            return parser ? Success : InvalidHandle;
        });
        return status == Success ? work(*parser) : status;
    }

    State& mState = State::Get();
};

}  // namespace

ImNvdecDriver& GetTestNvdec() {
    static auto* const driver = new CmTestNvdec;
    return *driver;
}

}  // namespace NmPlatform
