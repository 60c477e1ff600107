#include "Toolkits/ImageServerConnection/MulticastCameraReadThread.h"

#include <fcntl.h>

#include <list>
#include <vector>

#include "Primitives/Socket/DatagramSocket.h"
#include "Primitives/Thread/MultiWait.h"
#include "Toolkits/ImageServerConnection/ImageServerConnection.h"
#include "Toolkits/ImageServerProtocol/RtpReassembler.h"

namespace NmImageServer {
namespace {

using NmThread::CmMultiWaitOS;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

constexpr std::uint32_t ReceiveBufferSize = 1'000'000;
constexpr std::size_t MaxDatagramSize = 65535;

// Makes the socket's descriptors, one for each address family, non-blocking and adds them to a wait.
void Watch(const NmSocket::CmDatagramSocket& socket, std::vector<CmMultiWaitOS::SmSource>& sources) {
    std::list<int> descriptors;
    socket.GetDescriptors(descriptors);
    for (const int descriptor : descriptors) {
        if (fcntl(descriptor, F_SETFL, O_NONBLOCK) != 0) NM_THROW(NmError::CmSystemError, "Missing socket event!");
        sources.emplace_back(descriptor, POLLIN);
    }
}

}  // namespace

CmPrivacyMaskState CmMulticastCameraReadThread::ReadPrivacyMask() const {
    CmPrivacyMaskState mask;
    if (!mSettings.privacyMasks) return mask;
    mask.SetEmpty(CmTimeStamp(SmStampKind::Minimum));
    if (!UpdatePrivacyMask(mPrivacyMask, mask, CmTimeStamp(SmStampKind::Now), mConnection.GetPrivacyMaskVersion()))
        throw CmProtocolError("The privacy mask of the multicast stream is invalid.");
    return mask;
}

void CmMulticastCameraReadThread::Work() {
    CmRtpReassembler reassembler(mSource, ReadPrivacyMask());
    NmSocket::CmDatagramSocket socket;
    socket.Open(mPort, {}, 0, /*reuseAddress=*/true);
    socket.SetReceiveBufferSize(ReceiveBufferSize);
    socket.JoinMulticastGroup(mGroup);
    std::vector<CmMultiWaitOS::SmSource> sources{mStop};
    Watch(socket, sources);

    NmSocket::CmDatagram datagram(MaxDatagramSize);
    sockaddr_storage sender{};
    while (!mStop.IsSet()) {
        if (socket.ReceiveDatagram(datagram, sender)) {
            auto result = reassembler.Feed({datagram.GetData(), datagram.GetLength()});
            if (result.frame) mConnection.OnMediaResponse(std::move(result.frame));
            if (result.liveStatus) mConnection.OnLiveStatus(std::move(result.liveStatus));
            if (result.notice) mConnection.OnReaderNotice(result.notice->first, result.notice->second);
            continue;
        }
        const SmTimeouts& timeouts = mSettings.timeouts;
        const auto timeout = reassembler.HasStarted() ? timeouts.multicastSilence : timeouts.multicastStart;
        if (!CmMultiWaitOS::WaitAny(sources, NmThread::CmDeadline::After(timeout))) {
            const SmMulticastNotice notice = reassembler.GetSilenceNotice();
            mConnection.OnReaderNotice(notice.first, notice.second);
        }
    }
}

}  // namespace NmImageServer
