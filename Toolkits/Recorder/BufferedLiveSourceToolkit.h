// Reads a live source ahead on a worker thread, so that a slow consumer does not stall it until the queue is full.
//
// An error of the source ends the worker. GetLiveData throws it once, before the items that are still queued. Queued
// items survive a stop and are delivered after the next start. GetLiveData throws ImBreakError while no stream is
// started, and after Break until Connect or StartLiveStream.
//
// Threads: one at a time, except for Break. The source receives updates while the worker is reading it.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstddef>
#include <exception>
#include <memory>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Thread.h"
#include "Primitives/Thread/ThreadQueue.h"

namespace NmToolkit {

class CmBufferedLiveSourceToolkit : public ImLiveSourceToolkit, private NmThread::CmThread {
public:
    // The source must outlive this object. The destructor disconnects it.
    CmBufferedLiveSourceToolkit(std::size_t maximumSize, ImLiveSourceToolkit& source)
        : mSource(source), mQueue(maximumSize) {}
    ~CmBufferedLiveSourceToolkit() override;

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override {
        mSource.UpdateConfigurationList(settings);
    }
    void UpdateConfiguration(const std::string& name, const std::string& value) override {
        mSource.UpdateConfiguration(name, value);
    }

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override {
        mSource.UpdateLiveStreamSelection(std::move(selection));
    }
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

    // Stops reading ahead, as Break does, and returns the oldest queued item, or null if there is none.
    std::unique_ptr<ImData> TakeLeftover();

private:
    bool ThreadFunction(void*) override;
    void RequestStop();
    void ClearStopRequest();
    void ThrowUnlessRunning();

    ImLiveSourceToolkit& mSource;
    NmThread::CmThreadQueue<ImData*> mQueue;  // It owns the items.
    bool mIsStarted = false;

    // The queue's blocking is cancelled exactly while one of these two is set.
    NmThread::CmCriticalSection mSection{"CmBufferedLiveSourceToolkit"};
    bool mIsStopRequested NM_GUARDED_BY(mSection) = false;
    std::exception_ptr mError NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
