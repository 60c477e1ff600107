// What the tests of the image-server source share.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/PropertyKeys.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <optional>

#include "Testing/ImageServer/Messages.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/SourceCalls.h"
#include "Toolkits/ImageServer/ImageServerSourceToolkit.h"

namespace NmToolkit {

using Source = CmImageServerSourceToolkit;

// Four records at 1000, 2000, 3000 and 4000 in the sequences 1, 1, 2 and 3. Each has three packets and ends 200 later.
inline NmTesting::SmServedDevice MakeDevice(NmTesting::SmServedMedia media = NmTesting::SmServedMedia::Video) {
    using namespace NmTesting;
    SmServedDevice device{.media = media};
    for (const std::int64_t begin : {1000, 2000, 3000, 4000}) {
        // The lower bound puts the first two records in one sequence: 1000 gives max(0, 1) = 1,
        // 2000 gives 1, 3000 gives 2 and 4000 gives 3.
        SmServedRecord record{.time = begin, .sequence = std::max<std::int64_t>(begin / 1000 - 1, 1)};
        // Audio offsets shrink to 0, 75 and 150, because each audio packet lasts 50: the last one
        // of the first record runs from 1150 to 1200, which keeps the end at 200 after the begin.
        for (const std::int64_t offset : {0, 100, 200})
            record.packets.push_back(media == SmServedMedia::Video ? MakeFakeVideoPacket(begin + offset, begin)
                                     : media == SmServedMedia::Metadata
                                         ? MakeFakeMetadataPacket(begin + offset)
                                         : MakeFakeAudioPacket(begin + offset * 3 / 4, 50));
        device.records.push_back(record);
    }
    return device;
}

// A stand-in with one camera, and a source for it.
class CmSourceTest : public testing::Test {
protected:
    using Peer = NmTesting::ImServerConnection;
    using Request = NmTesting::SmServerRequest;

    explicit CmSourceTest(NmTesting::SmStandInOptions options = {}) : server(std::move(options)) {}

    void Connect(const std::string& settings = {}, const NmImageServer::SmTimeouts& timeouts = Patient()) {
        // A second call destroys the earlier source before it connects a new one.
        source.emplace(server.GetDescription(device, settings), timeouts);
        source->ConnectSimple(Patience);
    }
    static NmImageServer::SmTimeouts Patient() {
        const auto span = NmTimeStamp::CmTimeSpan::FromMilliseconds(Patience);
        return {.connect = span, .response = span, .body = span};
    }
    // Runs the script for requests of one method, and answers all others normally.
    void On(const std::string& method, const NmTesting::CmStandInImageServer::Script& script) {
        // The captures are copies because the server keeps the script after this method has
        // returned, when its reference parameters may be gone.
        server.SetScript([=](const Request& request, const std::string& answer, Peer& peer) {
            if (request.method == method)
                script(request, answer, peer);
            else
                peer.Send(answer);
        });
    }
    static void AnswerAfterResume(const Request&, const std::string& answer, Peer& peer) {
        // The signature is that of a script, so a test can pass this function to On. The answer is
        // sent only once the stall has ended.
        peer.Stall();
        peer.Send(answer);
    }

    // The order of these members matters: the device is registered with the server during
    // construction, and the source, declared last, is destroyed while the server still exists.
    NmTesting::CmStandInImageServer server;
    const std::string device = server.AddDevice(MakeDevice());
    std::optional<Source> source;
};

}  // namespace NmToolkit
