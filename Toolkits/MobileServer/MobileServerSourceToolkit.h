// The source "tav": the live stream and the recordings of one camera of a mobile server
// (doc/toolkits/mobile-server.md).
//
// All network work except keep-alives and live reception happens on the caller's thread. Break has two targets. It
// cancels the canceller in mOptions, which every connection of this toolkit shares; a connect, start or move resets
// that first, and reports a failure as a break if it finds it cancelled. Break also ends a wait in the live handler.
// mLock only protects the pointer to that handler, and is never held during a wait.
//
// One thread at a time calls the toolkit, except for Break. Failures are thrown as ImToolkitError.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MobileServer/ConfigurationParser.h"
#include "Toolkits/MobileServer/LiveMediaResponseHandler.h"
#include "Toolkits/MobileServer/MediaDataBuilder.h"
#include "Toolkits/MobileServerClient/MobileServerClientConnection.h"

namespace NmToolkit {

class CmMobileServerSourceToolkit final : public ImPlaybackSourceToolkit, public ImLiveSourceToolkit {
public:
    // The description is read at each connect, so an invalid one does not throw here.
    explicit CmMobileServerSourceToolkit(const std::string& description,
                                         const NmMobileServerCommunication::SmClientOptions& options = {})
        : mDescription(description), mOptions(options) {}
    ~CmMobileServerSourceToolkit() override { CloseConnection(); }

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList&) override {}
    void UpdateConfiguration(const std::string&, const std::string&) override {}

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {}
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
    using Lock = NmThread::CmScopedCriticalSectionLock;
    using Response = NmMobileServerCommunication::CmMediaResponse;
    using StartResult = NmMobileServerCommunication::SmStreamRequestResult;
    enum class SmState { Disconnected, Connected, Playback, Live };
    enum class SmOrigin { Absolute, Cursor };  // What the result of a move depends on.

    // Replaces the connection by one to mServer, on which `logIn` gets a session. A failure leaves us disconnected.
    void OpenConnection(const std::function<void()>& logIn);
    void CloseConnection();
    void Join(NmTimeStamp::CmTimeSpan timeout);
    void CreateSession(NmTimeStamp::CmTimeSpan timeout);
    void Reconnect(const StartResult& redirection);
    // Calls `start` until the server does not redirect it.
    void StartFollowingRedirections(const std::function<void(StartResult&)>& start);
    void ThrowIfBroken() const;
    void CheckConnected() const;

    void CheckPlayback(const char* operation) const;
    void StartPlaybackStream();
    // Starts the playback stream if there is none, and replaces one that is in doubt.
    void PreparePlayback(SmOrigin origin);
    // Moves the server's cursor and returns the record there.
    std::unique_ptr<Response> Fetch(const std::function<void()>& move);
    std::uint32_t Move(const char* operation, const std::string& where, SmOrigin origin,
                       const std::function<void()>& move);
    void DropRecord();

    void StopStream();
    CmLiveMediaResponseHandler& GetHandler();
    // Returns null if the response has neither a picture nor events.
    std::unique_ptr<ImData> HandleLiveMediadata(const Response& response);

    const std::string mDescription;
    const NmMobileServerCommunication::SmClientOptions mOptions;
    SmConfiguration mConfiguration;
    NmMobileServerCommunication::SmServerAddress mServer;  // A redirection changes it until the next connect.
    SmState mState = SmState::Disconnected;
    std::uint32_t mRequestedProperties = 0;  // A set of SmSourceProperty flags.
    std::optional<NmMobileServerCommunication::CmMobileServerClientConnection> mConnection;
    NmMobileServerCommunication::ImClientNativeStream* mStream = nullptr;  // Owned by mConnection.

    CmMediaDataBuilder mBuilder;
    std::unique_ptr<Response> mCurrentResponse;  // The current record, until GetData has built mCurrentData from it.
    std::unique_ptr<ImData> mCurrentData;
    std::optional<NmTimeStamp::CmTimeStamp> mRecordTime;  // When the current record begins.
    // The last move on the current playback stream has failed. The server may carry it out after our next one, and the
    // lost answer may have had a change of the mask, which it sends only once.
    bool mIsStreamInDoubt = false;
    bool mIsCursorLost = false;  // The playback stream is newer than the current record and has not been moved to it.
    std::unique_ptr<ImData> mPendingLiveData;  // A picture whose status package has just been delivered.

    NmThread::CmCriticalSection mLock{"CmMobileServerSourceToolkit"};
    std::unique_ptr<CmLiveMediaResponseHandler> mHandler NM_GUARDED_BY(mLock);  // Exists while the state is Live.
};

}  // namespace NmToolkit
