// The source "is": the live stream and the recordings of one device of an image server
// (doc/toolkits/image-server.md).
//
// An operation takes the lock, queues its request on the connection, and releases the lock while it waits in the
// signalling, where the connection's read thread leaves the answer. With the lock taken again, it checks that no
// Disconnect ran in between, and then builds the data or moves the cursor. Break goes straight to the signalling.
//
// One thread at a time calls the toolkit. Break, Disconnect and UpdateLiveStreamSelection may also be called by other
// threads while it waits. Failures are thrown as ImToolkitError.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/ImageServer/Settings.h"
#include "Toolkits/ImageServer/StateSignalling.h"
#include "Toolkits/ImageServerConnection/DatabaseConnection.h"

namespace NmToolkit {

class CmImageServerSourceToolkit final : public ImPlaybackSourceToolkit, public ImLiveSourceToolkit {
public:
    // An invalid description does not throw. Its error becomes the inner error of a connect that fails.
    explicit CmImageServerSourceToolkit(const std::string& description, const NmImageServer::SmTimeouts& timeouts = {});

    void Break() override { mSignalling.Break(); }
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

    std::uint32_t MoveFirst() override;
    std::uint32_t MoveLast() override;
    std::uint32_t MoveNext() override;
    std::uint32_t MovePrevious() override;
    std::uint32_t MoveNextSequence() override;
    std::uint32_t MovePreviousSequence() override;
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override;
    std::uint32_t GetData(ImData*& data) override;

private:
    using Connection = NmImageServer::CmImageServerDatabaseConnection;
    using MediaResponse = NmImageServer::CmMediaResponse;
    using Lock = NmThread::CmScopedCriticalSectionLock;
    using SmWait = CmImageServerStateSignalling::SmWait;
    enum class SmState { Idle, Connecting, Playback, Live };
    struct SmMove;

    // A record and, once GetData or MoveTo has needed it, its data. Building the data empties the response's packets.
    struct SmPosition {
        std::unique_ptr<MediaResponse> response = {};
        std::unique_ptr<ImData> data = {};
        bool isBuilt = false;
        NmTimeStamp::CmTimeSlice span = {};  // Set when the data is built.
    };

    // A negative timeout has no limit.
    static NmThread::CmDeadline GetDeadline(std::int64_t milliseconds);
    bool IsConnected() const NM_REQUIRES(mLock) { return mState == SmState::Playback || mState == SmState::Live; }

    // --- ImageServerSourceToolkit.cpp ---
    std::unique_ptr<Connection> OpenConnection(const NmThread::CmDeadline& deadline) NM_REQUIRES(mLock);
    NmImageServer::CmConnectParams GetAuthorizedParams() const NM_REQUIRES(mLock);
    // The inner error is the first bad setting, or else the reason unless it is empty.
    [[noreturn]] void ThrowConnectFailed(const char* details, const std::string& reason = {}) const NM_REQUIRES(mLock);
    std::string CutOutToken(const std::string& text) const NM_REQUIRES(mLock);
    // Returns the reason as an inner error if the connection was lost, and otherwise null.
    std::unique_ptr<ImToolkitError> GetLoss() const NM_REQUIRES(mLock);

    // --- Live.cpp ---
    void RequestLiveStream() NM_REQUIRES(mLock);
    std::unique_ptr<ImData> BuildLiveData(const NmImageServer::CmResponseBase& response) NM_REQUIRES(mLock);

    // --- Playback.cpp ---
    void CheckPlayback(const char* operation) const NM_REQUIRES(mLock);
    std::uint32_t Move(const SmMove& move);
    std::unique_ptr<MediaResponse> ReceiveMoveResponse() NM_REQUIRES(mLock);
    std::unique_ptr<MediaResponse> Goto(std::int64_t time, const char* notSent) NM_REQUIRES(mLock);
    void MoveToCurrentPosition() NM_REQUIRES(mLock);
    void BuildMediaData(SmPosition& position, const std::string& operation) NM_REQUIRES(mLock);

    const NmImageServer::SmTimeouts mTimeouts;
    NmThread::CmCriticalSection mLock{"CmImageServerSourceToolkit"};
    SmImageServerSettings mSettings NM_GUARDED_BY(mLock);
    SmState mState NM_GUARDED_BY(mLock) = SmState::Idle;
    // Sets of SmSourceProperty flags. The server is asked for those of all Connect calls, and the data carries
    // those of the last one.
    std::uint32_t mWantedProperties NM_GUARDED_BY(mLock) = 0;
    std::uint32_t mLastWantedProperties NM_GUARDED_BY(mLock) = 0;
    std::shared_ptr<ImInternalLiveStreamSelection> mSelection NM_GUARDED_BY(mLock);
    SmPosition mPosition NM_GUARDED_BY(mLock);
    CmMediaDataFactory mFactory NM_GUARDED_BY(mLock);
    CmImageServerStateSignalling mSignalling;
    // Null unless connected. It is destroyed first, because its threads call the signalling.
    std::unique_ptr<Connection> mConnection NM_GUARDED_BY(mLock);
};

}  // namespace NmToolkit
