// Sends and receives UDP datagrams, over IPv4 and IPv6 on one port, and joins multicast groups.
//
// Only groups that this socket joined arrive here, whatever other sockets of the host have joined. A socket restricted
// to one source gets nothing from others, in its groups neither.
//
// Threads: one may send while another receives; everything else one at a time. To wait for a datagram and an event at
// once, give the descriptors to NmThread::CmMultiWaitOS. Failures: CmSocketError.
#pragma once

#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <string>

#include "Primitives/Socket/Datagram.h"
#include "Primitives/Socket/NetworkAdapter.h"
#include "Primitives/Socket/PortSockets.h"
#include "Primitives/Socket/Socket.h"

namespace NmSocket {

class CmDatagramSocket : public ImSocket {
public:
    // The address of a host: its first one that datagrams can be sent to, or, without the test, its first one. All
    // zero when it has none. Throws NmError::CmError when the name is unknown.
    struct SmHost {
        SmHost(std::uint16_t port, const std::string& host, int addressFamily, bool connectTest);
        sockaddr_storage address{};
    };

    CmDatagramSocket() = default;
    ~CmDatagramSocket() override;
    CmDatagramSocket(const CmDatagramSocket&) = delete;
    CmDatagramSocket& operator=(const CmDatagramSocket&) = delete;

    // Answers the port, which the system chooses for 0. AF_UNSPEC is both families. A source host restricts the
    // socket to what that one sends, from the source port unless that is 0; a source port alone is one of this host's
    // loopback. On an open socket only that restriction is added, once.
    std::uint16_t Open(std::uint16_t port, const std::string& sourceHost = std::string(), std::uint16_t sourcePort = 0,
                       bool reuseAddress = false, int addressFamily = AF_UNSPEC);
    void Close();

    int GetDescriptor() const override { return mSockets.GetDescriptor(); }
    // IPv4 first.
    void GetDescriptors(std::list<int>& descriptors) const override { mSockets.GetDescriptors(descriptors); }

    // The group is a numeric address. Without an adapter the system chooses one.
    void JoinMulticastGroup(const std::string& group, const NmNetworkAdapter::CmNetworkAdapterInfo* adapter = nullptr);
    // The system may allow less.
    void SetReceiveBufferSize(std::uint32_t bytes);

    // False when the system was interrupted.
    bool SendDatagram(const CmDatagram& datagram, const sockaddr_storage& to);
    // Waits for a datagram, unless its descriptors were made non-blocking. False when there is none after all.
    // One that is longer than the capacity is lost, and an error.
    bool ReceiveDatagram(CmDatagram& datagram, sockaddr_storage& from);
    // The system's error of the last send or receive that failed or answered false.
    std::uint32_t GetLastError() const { return mLastError; }

private:
    std::uint16_t CreateDatagramSocket(std::uint16_t port, bool reuseAddress, int addressFamily);
    void RestrictTo(const std::string& sourceHost, std::uint16_t sourcePort);
    // As recvfrom; the answer is the datagram's whole length.
    ssize_t Receive(CmDatagram& datagram, sockaddr_storage& from) const;

    bool mOpen = false;
    bool mFiltered = false;
    int mRequestedFamily = AF_UNSPEC;
    CmPortSockets mSockets;
    std::atomic<std::uint32_t> mLastError{0};
};

}  // namespace NmSocket
