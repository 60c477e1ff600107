// Peers for tests of network code. They all use loopback and ports that the system chooses.
//
//     NmTesting::CmListener listener;                                   // Call Accept() for each connection.
//     NmTesting::CmRelay relay(listener.GetPort(), {.pieceSize = 1});   // Forwards one byte at a time.
//
// Failures: std::system_error.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace NmTesting {

inline int Checked(int result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

// Owns a descriptor and closes it in the destructor.
class CmDescriptor {
public:
    explicit CmDescriptor(int descriptor = -1) : mDescriptor(descriptor) {}
    CmDescriptor(CmDescriptor&& other) noexcept : mDescriptor(std::exchange(other.mDescriptor, -1)) {}
    CmDescriptor& operator=(CmDescriptor&& other) noexcept {
        std::swap(mDescriptor, other.mDescriptor);
        return *this;
    }
    ~CmDescriptor() {
        if (mDescriptor >= 0) close(mDescriptor);
    }
    int Get() const { return mDescriptor; }
    int Release() { return std::exchange(mDescriptor, -1); }

private:
    int mDescriptor;
};

inline sockaddr_in Loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

inline CmDescriptor ConnectTo(std::uint16_t port) {
    CmDescriptor made(Checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)));
    const sockaddr_in address = Loopback(port);
    Checked(connect(made.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address));
    return made;
}

// Returns the port, which the system chooses if it is 0.
inline std::uint16_t Bind(const CmDescriptor& socket, std::uint16_t port) {
    sockaddr_in address = Loopback(port);
    socklen_t length = sizeof address;
    Checked(bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), length));
    Checked(getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&address), &length));
    return ntohs(address.sin_port);
}

// Keeps the system from handing out a port, so that a server can be started on it again and again. Connections are
// refused while no server listens.
class CmReservedPort {
public:
    CmReservedPort() {
        const int on = 1;
        Checked(setsockopt(mSocket.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on));
        mPort = Bind(mSocket, 0);
    }
    std::uint16_t Get() const { return mPort; }

private:
    const CmDescriptor mSocket{Checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))};
    std::uint16_t mPort = 0;
};

class CmListener {
public:
    // A port other than 0 must come from a CmReservedPort.
    explicit CmListener(int backlog = 128, std::uint16_t port = 0)
        : mSocket(Checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))) {
        const int reuse = port != 0;
        Checked(setsockopt(mSocket.Get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse));
        mPort = Bind(mSocket, port);
        Checked(listen(mSocket.Get(), backlog));
    }
    std::uint16_t GetPort() const { return mPort; }
    CmDescriptor Accept() const {
        return CmDescriptor(Checked(accept4(mSocket.Get(), nullptr, nullptr, SOCK_CLOEXEC)));
    }
    // Makes a blocked Accept throw.
    void Stop() const { shutdown(mSocket.Get(), SHUT_RDWR); }

private:
    CmDescriptor mSocket;
    std::uint16_t mPort = 0;
};

struct SmRelayRules {
    std::size_t pieceSize = 64 * 1024;   // The most bytes that are forwarded at a time.
    std::chrono::microseconds pause{0};  // The pause after each piece.
};

// Forwards one connection to a port, and delays or fragments the replies.
class CmRelay {
public:
    explicit CmRelay(std::uint16_t port, SmRelayRules fromServer, SmRelayRules fromClient = {})
        : mThread([this, port, fromServer, fromClient] { Run(port, fromServer, fromClient); }) {}
    ~CmRelay() {
        mStop = true;
        mListener.Stop();
        mThread.join();
    }
    std::uint16_t GetPort() const { return mListener.GetPort(); }

private:
    void Run(std::uint16_t port, const SmRelayRules& fromServer, const SmRelayRules& fromClient) try {
        const CmDescriptor client = mListener.Accept();
        const CmDescriptor server = ConnectTo(port);
        std::thread back([&] { HandOn(server.Get(), client.Get(), fromServer); });
        HandOn(client.Get(), server.Get(), fromClient);
        back.join();
    } catch (const std::system_error&) {  // It was stopped before a client connected.
    }

    void HandOn(int from, int to, const SmRelayRules& rules) const {
        const int on = 1;
        setsockopt(to, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::vector<char> piece(rules.pieceSize);
        while (!mStop) {
            pollfd wanted{from, POLLIN, 0};
            if (poll(&wanted, 1, 50) == 0) continue;
            const ssize_t count = recv(from, piece.data(), piece.size(), 0);
            if (count <= 0) break;
            if (send(to, piece.data(), static_cast<std::size_t>(count), MSG_NOSIGNAL) != count) break;
            if (rules.pause.count() > 0) std::this_thread::sleep_for(rules.pause);
        }
        shutdown(to, SHUT_WR);
    }

    CmListener mListener;
    std::atomic<bool> mStop{false};
    std::thread mThread;
};

}  // namespace NmTesting
