// Sends and receives UDP datagrams over IPv4 and IPv6 on one port, and joins multicast groups.
//
// The socket receives only the groups that it has joined itself, not those of other sockets on the host. A socket that
// is restricted to one source receives nothing from other senders, even in its groups.
//
// Threads: one thread may send while another receives; other methods need exclusive access. To wait for a datagram and
// an event together, pass the descriptors to NmThread::CmMultiWaitOS. Failures: CmSocketError.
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
    // Resolves a host to its first address, or optionally to the first one that datagrams can be sent to. The address
    // is all zero if there is none. Throws NmError::CmError if the name is unknown.
    struct SmHost {
        SmHost(std::uint16_t port, const std::string& host, int addressFamily, bool connectTest);
        sockaddr_storage address{};
    };

    CmDatagramSocket() = default;
    ~CmDatagramSocket() override;
    CmDatagramSocket(const CmDatagramSocket&) = delete;
    CmDatagramSocket& operator=(const CmDatagramSocket&) = delete;

    // Opens the socket and returns the port. If port is 0, the system chooses one. AF_UNSPEC opens both families. A
    // source host restricts the socket to that sender, and a nonzero source port to that port. A source port without a
    // host refers to the loopback address. On an open socket, this only adds the restriction, and only once.
    std::uint16_t Open(std::uint16_t port, const std::string& sourceHost = std::string(), std::uint16_t sourcePort = 0,
                       bool reuseAddress = false, int addressFamily = AF_UNSPEC);
    void Close();

    int GetDescriptor() const override { return mSockets.GetDescriptor(); }
    // The IPv4 descriptor comes first.
    void GetDescriptors(std::list<int>& descriptors) const override { mSockets.GetDescriptors(descriptors); }

    // The group must be a numeric address. If no adapter is given, the system chooses one.
    void JoinMulticastGroup(const std::string& group, const NmNetworkAdapter::CmNetworkAdapterInfo* adapter = nullptr);
    // The system may grant a smaller buffer.
    void SetReceiveBufferSize(std::uint32_t bytes);

    // Returns false if the call was interrupted.
    bool SendDatagram(const CmDatagram& datagram, const sockaddr_storage& to);
    // Blocks until a datagram arrives, unless the descriptors were made non-blocking. Returns false if there is none. A
    // datagram that exceeds the capacity is discarded and causes an error.
    bool ReceiveDatagram(CmDatagram& datagram, sockaddr_storage& from);
    // Returns the system error of the last send or receive that threw or returned false.
    std::uint32_t GetLastError() const { return mLastError; }

private:
    std::uint16_t CreateDatagramSocket(std::uint16_t port, bool reuseAddress, int addressFamily);
    void RestrictTo(const std::string& sourceHost, std::uint16_t sourcePort);
    // Works like recvfrom, but returns the full length of the datagram even if it was truncated.
    ssize_t Receive(CmDatagram& datagram, sockaddr_storage& from) const;

    bool mOpen = false;
    bool mFiltered = false;
    int mRequestedFamily = AF_UNSPEC;
    CmPortSockets mSockets;
    std::atomic<std::uint32_t> mLastError{0};
};

}  // namespace NmSocket
