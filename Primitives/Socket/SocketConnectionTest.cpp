#include "Primitives/Socket/SocketConnection.h"

#include <gtest/gtest.h>
#include <sys/time.h>

#include <chrono>
#include <csignal>
#include <future>
#include <memory>
#include <string>
#include <thread>

#include "Primitives/Socket/ConnectedPairForTests.h"
#include "Testing/Namespace.h"
#include "Testing/Threads.h"

using namespace NmSocket;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr auto Blocking = CmStreamSocketConnection::Blocking;
constexpr auto NonBlocking = CmStreamSocketConnection::NonBlocking;

void WriteText(CmStreamSocketConnection& to, const std::string& text) {
    EXPECT_EQ(to.Write(text.data(), text.size(), Blocking), text.size());
}

std::string ReadText(CmStreamSocketConnection& from, std::size_t count) {
    std::string text(count, ' ');
    for (std::size_t done = 0; done < count;) done += from.Read(text.data() + done, count - done, Blocking);
    return text;
}

std::size_t ReadByte(CmStreamSocketConnection& from, std::uint32_t mode) {
    char byte;
    return from.Read(&byte, 1, mode);
}

bool IsReadable(CmStreamSocketConnection& connection, CmTimeSpan timeout) {
    bool read = true, write = false, exception = false;
    const bool any = connection.Wait(read, write, exception, timeout);
    EXPECT_EQ(any, read);
    return read;
}

// Interrupts the process's only thread repeatedly.
class CmSignals {
public:
    explicit CmSignals(std::chrono::microseconds interval) {
        struct sigaction ignore {};
        ignore.sa_handler = [](int) {};
        sigaction(SIGALRM, &ignore, nullptr);
        const timeval pause{0, interval.count()};
        const itimerval timer{pause, pause};
        setitimer(ITIMER_REAL, &timer, nullptr);
    }
    ~CmSignals() {
        const itimerval none{};
        setitimer(ITIMER_REAL, &none, nullptr);
    }
};

// These tests run on both plain and TLS connections.
class CmConnection : public testing::TestWithParam<SmLink> {
protected:
    CmConnectedPair mPair{GetParam()};
    CmStreamSocketConnection& mNear = *mPair.near;
    CmStreamSocketConnection& mFar = mPair.far;
};
INSTANTIATE_TEST_SUITE_P(, CmConnection, testing::Values(SmLink::Plain, SmLink::Secure),
                         [](const auto& info) { return info.param == SmLink::Plain ? "Plain" : "Secure"; });

}  // namespace

TEST_P(CmConnection, ModeOfACallLeavesTheConnectionsOwn) {
    EXPECT_EQ(ReadByte(mNear, NonBlocking), 0u);
    mNear.SetMode(NonBlocking);
    auto answer = std::async(std::launch::async, [&] { return ReadText(mNear, 3); });  // Blocks in spite of the mode.
    WriteText(mFar, "abc");
    EXPECT_EQ(answer.get(), "abc");
    EXPECT_EQ(ReadByte(mNear, 0), 0u);
    EXPECT_EQ(CodesOf([&] { mNear.SetMode(3); }),
              (SmCodes{CmSocketError::SetMode, NmError::CmIntegrityErrorCode::InvalidState}));
    EXPECT_EQ(ReadByte(mNear, 0), 0u);
}

TEST_P(CmConnection, ClosedPeerIsCodeOneAfterAllItsData) {
    WriteText(mFar, "last words");
    mFar.Close();
    EXPECT_EQ(ReadText(mNear, 10), "last words");
    EXPECT_TRUE(IsReadable(mNear, CmTimeSpan::FromSeconds(20)));
    for (const std::uint32_t mode : {Blocking, NonBlocking})
        EXPECT_EQ(CodesOf([&] { ReadByte(mNear, mode); }), (SmCodes{CmSocketError::Read, CmSocketError::Disconnected}));
}

// For example, TLS 1.3 servers send session tickets even to a client that only writes.
TEST_P(CmConnection, UnreadInputDoesNotCutLingeringShort) {
    const std::string much(250'000, 'x');  // More than the peer can buffer.
    mNear.SetSendBufferSize(200'000);
    mNear.SetLingerValue(true, CmTimeSpan::FromSeconds(60));
    NmTesting::CmWaitingThread closing([&] {
        WriteText(mNear, much);
        mNear.Close();
    });
    closing.AwaitSleep();
    WriteText(mFar, "unasked");
    EXPECT_TRUE(ReadText(mFar, much.size()) == much);
    closing.Join();
}

TEST_P(CmConnection, WaitTellsWhatCanBeReadNow) {
    EXPECT_FALSE(IsReadable(mNear, CmTimeSpan()));
    EXPECT_FALSE(IsReadable(mNear, CmTimeSpan::FromMilliseconds(20)));
    WriteText(mFar, "abc");
    EXPECT_TRUE(IsReadable(mNear, CmTimeSpan::FromMilliseconds(-1)));
    EXPECT_EQ(ReadByte(mNear, Blocking), 1u);
    // The TLS session may have buffered the rest already, so that the socket is no longer readable.
    bool read = true, write = true, exception = true;
    EXPECT_TRUE(mNear.Wait(read, write, exception, CmTimeSpan::FromSeconds(20)));
    EXPECT_TRUE(read && write && !exception);
    EXPECT_EQ(ReadText(mNear, 2), "bc");
    EXPECT_FALSE(IsReadable(mNear, CmTimeSpan()));
}

TEST_P(CmConnection, TimeoutEndsABlockingReadAmongSignals) {
    const CmSignals signals(std::chrono::milliseconds(10));
    mNear.SetTimeout(CmTimeSpan::FromMilliseconds(50));
    for (const int mode : {Blocking, NonBlocking}) {
        mNear.SetMode(mode);
        try {
            ReadByte(mNear, Blocking);
            ADD_FAILURE();
        } catch (const CmSocketError& error) {
            EXPECT_EQ(error.GetErrorCode(), CmSocketError::Read);
            EXPECT_EQ(NmError::FindCause<NmError::CmSystemError>(error)->GetErrorCode(),
                      NmError::CmSystemError::TimedOut);
        }
    }
    mNear.SetTimeout(CmTimeSpan::FromTicks(1));
    EXPECT_EQ(CodesOf([&] { ReadByte(mNear, Blocking); }), SmCodes{CmSocketError::Read});
}

TEST_P(CmConnection, CloseEndsAReadAndAWriteOfOtherThreads) {
    const std::string much(64 * 1024, 'x');
    mNear.SetLingerValue(false, CmTimeSpan());  // Otherwise Close would wait until the peer has read everything.
    std::promise<void> full;
    auto reader = std::async(std::launch::async, [&] { return CodesOf([&] { ReadByte(mNear, Blocking); }); });
    auto writer = std::async(std::launch::async, [&] {
        // The peer does not read, so one of these writes blocks.
        bool told = false;
        return CodesOf([&] {
            for (;;) {
                bool read = false, write = true, exception = false;
                if (!told && !mNear.Wait(read, write, exception, CmTimeSpan())) {
                    full.set_value();
                    told = true;
                }
                WriteText(mNear, much);
            }
        });
    });
    full.get_future().wait();
    CmStreamSocketConnection copy(mNear);
    copy.Close();
    EXPECT_EQ(reader.get().front(), 12u);
    EXPECT_EQ(writer.get().front(), 13u);
    EXPECT_EQ(mNear.GetDescriptor(), InvalidDescriptor);
    EXPECT_EQ(CodesOf([&] { IsReadable(mNear, CmTimeSpan()); }), (SmCodes{CmSocketError::Wait}));
}

TEST_P(CmConnection, EndOfItsClientEndsAReadOfAnotherThread) {
    auto pair = std::make_unique<CmConnectedPair>(GetParam());
    NmTesting::CmWaitingThread reader(
        [&near = *pair->near] { EXPECT_EQ(CodesOf([&] { ReadByte(near, Blocking); }).front(), 12u); });
    reader.AwaitSleep();
    pair.reset();
    reader.Join();
}

// Both ends write before they read. This would deadlock if a write had to wait for a read, or the other way round.
TEST_P(CmConnection, BothDirectionsFlowAtOnce) {
    const std::size_t total = 20'000'000;
    const auto pattern = [](std::size_t position) { return static_cast<char>(position * 2654435761u >> 13); };
    const auto write = [&](CmStreamSocketConnection& to) {
        std::string block;
        for (std::size_t done = 0, size = 1; done < total; done += block.size(), size = size * 7 % 99991) {
            block.resize(std::min(size, total - done));
            for (std::size_t i = 0; i < block.size(); ++i) block[i] = pattern(done + i);
            WriteText(to, block);
        }
    };
    const auto read = [&](CmStreamSocketConnection& from) {
        std::vector<char> block(100'000);
        for (std::size_t done = 0, count; done < total; done += count) {
            count = from.Read(block.data(), block.size(), Blocking);
            for (std::size_t i = 0; i < count; ++i)
                if (block[i] != pattern(done + i)) return false;
        }
        return true;
    };
    std::thread nearWriter([&] { write(mNear); }), farWriter([&] { write(mFar); });
    auto nearReader = std::async(std::launch::async, [&] { return read(mNear); });
    EXPECT_TRUE(read(mFar));
    EXPECT_TRUE(nearReader.get());
    nearWriter.join();
    farWriter.join();
}

TEST(SocketConnection, NonBlockingWriteTakesWhatFits) {
    CmConnectedPair pair(SmLink::Plain);
    const std::string much(1 << 20, 'x');
    std::size_t sent = 0;
    for (std::size_t count; (count = pair.near->Write(much.data(), much.size(), NonBlocking)) > 0;) sent += count;
    EXPECT_EQ(ReadText(pair.far, sent), std::string(sent, 'x'));
}

// If the wait returned immediately without setting a flag, the caller would repeat it forever.
TEST(SocketConnection, BrokenConnectionIsAnException) {
    CmConnectedPair pair(SmLink::Plain);
    pair.far.SetLingerValue(true, CmTimeSpan());
    pair.far.Close();
    bool read = false, write = false, exception = true;
    EXPECT_TRUE(pair.near->Wait(read, write, exception, CmTimeSpan::FromSeconds(20)));
    EXPECT_TRUE(exception);
}

TEST(SocketConnection, EndsWhenThePeerHasVanished) {
    if (!NmTesting::IsInNamespace("-rn", "ip link set lo up")) return;
    CmConnectedPair silent(SmLink::Plain), asking(SmLink::Plain);
    for (const CmConnectedPair* each : {&silent, &asking})
        each->near->SetPeerTimeout(CmTimeSpan::FromSeconds(2), SmPeerMust::Read);
    ASSERT_EQ(std::system("ip link set lo down"), 0);
    WriteText(*asking.near, "still there?");
    for (const CmConnectedPair* each : {&silent, &asking})
        EXPECT_EQ(CodesOf([&] { ReadByte(*each->near, Blocking); }), SmCodes{CmSocketError::Read});
}

TEST(SocketConnection, OptionsReachTheSocket) {
    CmConnectedPair pair(SmLink::Plain);
    pair.near->SetLingerValue(true, CmTimeSpan::FromMilliseconds(5900));
    linger value{};
    socklen_t length = sizeof value;
    getsockopt(pair.near->GetDescriptor(), SOL_SOCKET, SO_LINGER, &value, &length);
    EXPECT_EQ(value.l_linger, 5);
    pair.near->SetTCPNoDelay(true);
    pair.near->SetReceiveBufferSize(65536);
    pair.near->SetSendBufferSize(65536);
    EXPECT_EQ(pair.near->GetRemoteAddress(), "127.0.0.1");
    EXPECT_FALSE(pair.near->GetRemoteHostname().empty());
}

TEST(SocketConnection, NeedsAnOpenSocketAndAnActivity) {
    CmStreamSocketConnection closed;
    EXPECT_EQ(CodesOf([&] { IsReadable(closed, CmTimeSpan()); }), (SmCodes{CmSocketError::Wait}));
    EXPECT_EQ(CodesOf([&] { ReadByte(closed, Blocking); }), (SmCodes{CmSocketError::Read}));
    EXPECT_EQ(CodesOf([&] { closed.SetTimeout(CmTimeSpan()); }), (SmCodes{CmSocketError::SetReceiveTimeout}));
    CmConnectedPair pair(SmLink::Plain);
    bool none = false;
    EXPECT_EQ(CodesOf([&] { pair.near->Wait(none, none, none, CmTimeSpan()); }),
              (SmCodes{CmSocketError::Wait, NmError::CmIntegrityErrorCode::OutOfRange}));
}
