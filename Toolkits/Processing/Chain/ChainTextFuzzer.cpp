// The input is the content of <config>, with "@" in place of a small source. The chain is built, connected, updated,
// walked and pulled. It may fail only with the errors that its page lists.
#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoderWrapper.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;

// A picture of 30000 x 30000 pixels is valid, but it only finds the fuzzer's own memory limit.
bool AsksForLargePictures(const std::string& text) {
    if (text.find('&') != std::string::npos) return true;  // A character reference can hide a digit.
    for (const char* name : {"width", "height", "alignment", "aspect_ratio"}) {
        for (std::size_t at = text.find(name); at != std::string::npos; at = text.find(name, at + 1)) {
            const std::size_t quote = text.find_first_of("'\"", at);
            const double number = quote != std::string::npos ? std::strtod(text.c_str() + quote + 1, nullptr) : 0;
            if (number > 1000 && number < 70000) return true;
        }
    }
    return false;
}

CmClip MakePackets() {
    CmImage image;
    image.Allocate(32, 24, SmColorFormat::Gray);
    image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    CmClip clip;
    for (int i = 0; i < 3; ++i) {
        const auto& plane = image.Allocator().GetWriteablePlane(0);
        for (std::uint64_t y = 0; y < plane.height; ++y) std::fill_n(plane.GetData() + y * plane.rowStride, 32, 90 * i);
        CmSimpleJPEGEncoderWrapper::PacketPtr jpeg;
        CmSimpleJPEGEncoderWrapper().DoEncode(image, jpeg, 75, false, true);
        const std::span payload(jpeg->GetPayload(), jpeg->GetPayloadLength());
        clip.push_back(MakeVideoPacket(SmVideoCodec::JPEG, payload, TimeOf(10 * i), TimeOf(10 * i)));
    }
    clip.push_back(MakeMetadataPacket("<MetadataStream/>", TimeOf(30)));
    clip.push_back(MakeAudioClip({.milliseconds = 40, .beginTime = TimeOf(40)}).front());
    return clip;
}

template <class Call>
void Try(Call call) {
    try {
        call();
    } catch (const NmToolkit::ImToolkitError&) {
    } catch (const std::invalid_argument&) {  // The text of a mask.
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    if (size > 1000 || AsksForLargePictures(text)) return 0;
    static const CmClip packets = MakePackets();
    CmSourceScript camera;
    camera.AddRecords(packets);
    camera.PushLive(packets);
    CmTestChain chain(camera, text);
    try {
        Try([&] { chain.Connect({"Has_Motion", "Next_Begin_Time", "Original_Width"}); });
    } catch (const NmError::CmError&) {  // A setting that an operation refuses.
        return 0;
    }
    Try([&] { chain.Walk(); });
    for (const char* value : {"-1", "1e300", "1x1;1", "7"}) {
        Try([&] { chain->UpdateConfiguration("k", value); });
        Try([&] { chain->MovePrevious(); });
        Try([&] { chain.Get(); });
    }
    Try([&] { chain.Start(); });
    for (std::size_t i = 0; i < packets.size(); ++i) Try([&] { chain.Pull(i == 0 ? 1 : 0); });
    return 0;
}
