// What the benchmarks of the two server sources share: the servers' process, the queue of a bare receiver, and the
// measurement of many streams.
#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <type_traits>

#include "Testing/Network.h"
#include "benchmarks/Usage.h"

namespace NmMeasure {

// A paced stream has 25 pictures a second for four seconds.
constexpr std::uint32_t PacedSize = 20'000, PacedCount = 100;

// Runs `serve` in a child process, so that the servers' time and memory do not count, and returns what it reports, for
// example the servers' ports. `serve` gets a function to report with, after which its servers run until this process
// ends.
template <class Report, class Serve>
Report StartServerProcess(Serve&& serve) {
    static_assert(std::is_trivially_copyable_v<Report>);
    Report report{};
    int channel[2];
    NmTesting::Checked(pipe(channel));
    if (NmTesting::Checked(fork()) > 0) {
        NmTesting::Checked(static_cast<int>(read(channel[0], &report, sizeof report)));
        return report;
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    serve([&](const Report& made) {
        NmTesting::Checked(static_cast<int>(write(channel[1], &made, sizeof made)));
        for (;;) pause();
    });
    std::abort();
}

// Passes messages from a receiver's thread to the thread that plays the host.
class CmMessageQueue {
public:
    void Put(std::unique_ptr<char[]> message) {
        std::unique_lock lock(mMutex);
        mMessages.push_back(std::move(message));
        lock.unlock();
        mArrived.notify_one();
    }
    // Waits for the messages and frees them.
    void Take(std::uint32_t count) {
        while (count-- > 0) {
            std::unique_ptr<char[]> message;
            std::unique_lock lock(mMutex);
            mArrived.wait(lock, [&] { return !mMessages.empty(); });
            message = std::move(mMessages.front());
            mMessages.pop_front();
        }
    }

private:
    std::mutex mMutex;
    std::condition_variable mArrived;
    std::deque<std::unique_ptr<char[]>> mMessages;
};

// Returns the processor time, in seconds, that all receivers need for their paced pictures.
template <class Receiver>
double ReceivePaced(std::list<Receiver>& receivers) {
    const double start = GetProcessorSeconds();
    std::list<std::jthread> hosts;
    for (Receiver& receiver : receivers) hosts.emplace_back([&] { receiver.ReceivePaced(); });
    hosts.clear();
    return GetProcessorSeconds() - start;
}

// Prints what silent streams cost, and then the processor time of paced streams beside the peer's. `addSource` and
// `addReceiver` each add one stream to a list.
template <class Source, class Receiver, class AddSource, class AddReceiver>
void MeasureManyStreams(AddSource&& addSource, const char* peer, AddReceiver&& addReceiver) {
    constexpr std::size_t streams = 300;
    const double memory = GetResidentKibibytes(), descriptors = CountDescriptors();
    std::list<Source> sources;
    while (sources.size() < streams) addSource(sources);
    std::this_thread::sleep_for(std::chrono::seconds(1));
    const long sleeps = GetUsage().ru_nvcsw + 1;  // This thread's own sleep counts too.
    std::this_thread::sleep_for(std::chrono::seconds(2));
    std::printf("%zu silent streams: %ld wake-ups in 2 s; %.0f KiB resident and %.1f descriptors each\n", streams,
                GetUsage().ru_nvcsw - sleeps, (GetResidentKibibytes() - memory) / streams,
                (CountDescriptors() - descriptors) / streams);

    const double ours = ReceivePaced(sources);
    sources.clear();
    std::list<Receiver> receivers;
    while (receivers.size() < streams) addReceiver(receivers);
    std::this_thread::sleep_for(std::chrono::seconds(2));  // Connecting does not count.
    const double peers = ReceivePaced(receivers);
    std::printf("%zu masked streams for 4 s: %.2f s of processor time, %s %.2f s, ratio %.2f\n", streams, ours, peer,
                peers, ours / peers);
}

}  // namespace NmMeasure
