/*
 * Replaces getaddrinfo for this program so that the lookup of one name blocks until the test
 * releases it, and counts such lookups. The test connects while the name is unresolved, expects
 * each attempt to give up with null, and then releases the lookup and expects both listeners to be
 * reached.
 */
#include "Primitives/Socket/HostLookup.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string_view>

#include "Primitives/Socket/ConnectedPairForTests.h"
#include "Primitives/Socket/SocketClient.h"

using namespace NmSocket;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

static std::atomic<int> lookups{0};
static std::atomic<bool> isSilent{true};

// This replaces the system's function. The name server that knows "recorder" is silent at first.
extern "C" int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
    // Calling getaddrinfo by name here would recurse. RTLD_NEXT finds the definition that follows
    // this one in the search order.
    static const auto next = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // The name is compared before hints is read, so other lookups may pass null hints.
    if (node == nullptr || std::string_view(node) != "recorder" || (hints->ai_flags & AI_NUMERICHOST) != 0)
        return next(node, service, hints, result);
    ++lookups;
    isSilent.wait(true);
    return next("127.0.0.1", service, hints, result);
}

TEST(HostLookup, IsSharedByAllWhoWaitForTheName) {
    const NmTesting::CmListener listeners[2];
    CmStreamSocketClient client;
    for (int i = 0; i < 20; ++i) {
        const auto soon = CmDeadline::After(CmTimeSpan::FromMilliseconds(1));
        EXPECT_EQ(client.Connect(listeners[i % 2].GetPort(), "recorder", soon), nullptr);
    }
    CmSocketCancelObject cancel;
    auto cancelled = std::async(std::launch::async, [&] {
        return CmStreamSocketClient().Connect(listeners[0].GetPort(), "recorder", CmDeadline::Never(), &cancel);
    });
    cancel.Cancel(/*throwOnCancel=*/false);
    EXPECT_EQ(cancelled.get(), nullptr);
    // The 20 timed attempts and the cancelled one, spread over two ports, may start one lookup at
    // most.
    EXPECT_LE(lookups, 1);

    // The value must change before the notification, because a woken wait that still sees true
    // blocks again.
    isSilent = false;
    isSilent.notify_all();
    for (const NmTesting::CmListener& listener : listeners) {
        ASSERT_NE(client.Connect(listener.GetPort(), "recorder", CmDeadline::Never()), nullptr);
        listener.Accept();
    }
}
