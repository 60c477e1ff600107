// Joins a multicast group and hands the frames and status packages of one RTP sender to the connection.
//
// The thread opens its own socket. If that fails, or the mask value is invalid, it reports a lost connection.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Primitives/Thread/Condition.h"
#include "Toolkits/ImageServerConnection/StopableThread.h"
#include "Toolkits/ImageServerProtocol/MessageReader.h"

namespace NmImageServer {

class CmMulticastCameraReadThread final : public CmStopableThread {
public:
    // `privacyMask` has the form of a "PrivacyMask:" value and stays in force for the life of the thread.
    CmMulticastCameraReadThread(std::string group, std::uint16_t port, std::optional<std::uint32_t> source,
                                std::string privacyMask, const SmReaderSettings& settings,
                                CmImageServerConnection& connection)
        : CmStopableThread(connection, "is multicast"),
          mGroup(std::move(group)),
          mPort(port),
          mSource(source),
          mPrivacyMask(std::move(privacyMask)),
          mSettings(settings) {}

    void Stop() override { mStop.Set(); }

private:
    void Work() override;
    CmPrivacyMaskState ReadPrivacyMask() const;

    const std::string mGroup;
    const std::uint16_t mPort;
    const std::optional<std::uint32_t> mSource;
    const std::string mPrivacyMask;
    const SmReaderSettings mSettings;
    NmThread::CmCondition mStop{/*initiallySet=*/false, /*autoReset=*/false};
};

}  // namespace NmImageServer
