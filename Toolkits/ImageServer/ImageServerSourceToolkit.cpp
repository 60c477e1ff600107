// Connecting and configuration updates. The other operations are in Live.cpp and Playback.cpp.
#include "Toolkits/ImageServer/ImageServerSourceToolkit.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Properties/SourcePropertySet.h"
#include "Toolkits/ImageServer/ErrorNames.h"
#include "Toolkits/ImageServerConnection/VideoDatabaseConnection.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

using namespace NmImageServer;
using namespace NmImageServerErrors;

// Only the video connection takes privacyMasks; for audio and metadata the argument has no effect.
// The throw after the switch is reached only by a value outside the three cases.
std::unique_ptr<CmImageServerDatabaseConnection> CreateConnection(SmImageServerMediaType type, bool privacyMasks) {
    switch (type) {
        case SmImageServerMediaType::Video:
            return std::make_unique<CmImageServerVideoDatabaseConnection>(privacyMasks);
        case SmImageServerMediaType::Audio:
            return std::make_unique<CmImageServerAudioDatabaseConnection>();
        case SmImageServerMediaType::MetaData:
            return std::make_unique<CmImageServerMetaDataDatabaseConnection>();
    }
    throw std::logic_error("Unsupported connection type value");
}

// Used for multicast only, where the connection gets no SmConnectTarget and the device is named in
// this XML instead.
std::string WriteCameraConfiguration(const std::string& deviceId) {
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("camera");
    document->GetDocumentElement()->SetAttributeValue("cameraid", deviceId);
    return document->ToString("UTF-8");
}

// UpdateConfigurationList calls this on a copy of the settings, so a throw leaves the current rate
// in force. Text such as 3x is refused rather than read as 3.
std::int32_t ReadCompressionRate(const std::string& text) {
    std::int64_t rate = 0;
    if (!NmCommon::FromString(rate, text))
        throw InvalidValue("/toolkit/config/compression_rate", text, "Compression rate must be an integer!");
    return static_cast<std::int32_t>(rate);
}

}  // namespace

ImToolkit* CreateImageServerSourceToolkit(const std::string& description) {
    return new CmImageServerSourceToolkit(description);
}

// Members are initialised in the order of their declaration, so mSettings must stay declared
// before mSignalling, which takes its queue size from it.
CmImageServerSourceToolkit::CmImageServerSourceToolkit(const std::string& description, const SmTimeouts& timeouts)
    : mTimeouts(timeouts), mSettings(ReadImageServerSettings(description)), mSignalling(mSettings.maximumQueueSize) {}

// At the edges, 0 gives a deadline that ends at once, 4294967295 is still converted, and
// 4294967296 or -1 means no limit. ConnectSimple relies on the negative case for large unsigned
// timeouts.
NmThread::CmDeadline CmImageServerSourceToolkit::GetDeadline(std::int64_t milliseconds) {
    // Larger values would wrap around in a time span.
    if (milliseconds < 0 || milliseconds > std::numeric_limits<std::uint32_t>::max())
        return NmThread::CmDeadline::Never();
    return NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds));
}

// Turns the requested names into flags before connecting, because OpenConnection configures the
// new connection from them. Unknown names are left out of provided, which is added to and not
// cleared. If the toolkit is connected already, ConnectSimple returns early, so new flags reach
// the data but not the open connection.
void CmImageServerSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                         std::uint64_t timeout) {
    {
        const Lock lock(mLock);
        mLastWantedProperties = 0;
        for (const std::string& name : requested) {
            const std::uint32_t flag = GetSourcePropertyFlag(name);
            if (flag != SmSourceProperty::None) provided.insert(name);
            mLastWantedProperties |= flag;
        }
        // The union only grows: a call for HasMotion followed by one for SequenceNumber leaves
        // both set here, while mLastWantedProperties holds just SequenceNumber.
        mWantedProperties |= mLastWantedProperties;
    }
    // Called outside the block above, because ConnectSimple takes the lock itself and must be able
    // to give it up while it waits.
    ConnectSimple(timeout);
}

// Opens the connection in a local variable and moves it to mConnection only once the server has
// accepted it. Until then Disconnect cannot destroy it, and a failure leaves the toolkit idle with
// mConnection still null.
void CmImageServerSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    // If the connect fails, this closes the connection after the lock has been released.
    std::unique_ptr<Connection> connection;
    const Lock lock(mLock);
    // Drops a Break made before this call, so that it does not end the new connect. This happens
    // even if the toolkit is connected already.
    mSignalling.TakeBreak();
    if (IsConnected()) return;
    // The configured connect timeout is the upper limit. A caller's 5000 ms wins over a configured
    // 30 s, while a huge unsigned value turns negative in the cast, counts as no limit, and so
    // leaves the 30 s.
    const NmThread::CmDeadline deadline =
        std::min(GetDeadline(static_cast<std::int64_t>(timeout)), NmThread::CmDeadline::After(mTimeouts.connect));
    connection = OpenConnection(deadline);

    SmWait result = SmWait::Done;
    // Must be set before the lock is released. A Disconnect during the wait puts the state back to
    // Idle, and that is how the check after the wait notices it.
    mState = SmState::Connecting;
    if (!mSettings.multicast.multicast) {
        // The lock is free until the end of this block, which lets Disconnect in. The connection
        // may be used here without it, since only this call holds the pointer.
        const Lock unlock(mLock, NmThread::SmInverse::Unlock);
        result = mSignalling.WaitForConnect(deadline);
        if (result == SmWait::TimedOut) connection->AwaitSocket();  // It gives up at the same time, and knows why.
    }
    // Both conditions are needed: the server may have accepted just as Disconnect ran, and then
    // the connection must not be installed.
    if (result == SmWait::Done && mState == SmState::Connecting) {
        mConnection = std::move(connection);
        mState = SmState::Playback;
        return;
    }
    // Reached after a refusal, a timeout, a break or a Disconnect. The state must return to Idle
    // here, or it would stay at Connecting after the throw.
    mState = SmState::Idle;
    if (result == SmWait::Broken)
        throw BreakRequested("Break was requesting while waiting for connect response from image server!");
    // The server's own refusal comes first as the inner error, and the reason for a lost
    // connection stands in when there is none.
    const std::string refusal = connection->GetErrorText();
    ThrowConnectFailed(deadline.IsOver()
                           ? "Connect timeout before a response was received from image server!"
                           : "Connection to image server could not be established. Check whether the correct "
                             "credentials where supplied!",
                       CutOutToken(refusal.empty() ? connection->GetLossText() : refusal));
}

// The target is built first, so unusable authorization settings throw before a connection exists.
// The options are set before the connect request goes out, and the caller still has to wait for
// the answer unless multicast is used.
std::unique_ptr<CmImageServerSourceToolkit::Connection> CmImageServerSourceToolkit::OpenConnection(
    const NmThread::CmDeadline& deadline) {
    const SmConnectTarget target{.host = mSettings.server.host,
                                 .port = mSettings.server.port,
                                 .useTls = mSettings.server.secure,
                                 .cameraId = mSettings.params.GetDeviceId(),
                                 .params = GetAuthorizedParams(),
                                 .deadline = deadline};
    const std::uint32_t wanted = mWantedProperties;
    auto connection = CreateConnection(mSettings.mediaType, (wanted & SmSourceProperty::PrivacyMask) != 0);
    connection->SetSignalling(&mSignalling);
    connection->SetTimeouts(mTimeouts);
    connection->SetIncludeHasMotionFlags((wanted & SmSourceProperty::HasMotion) != 0);
    connection->SetIncludeSequenceNumber((wanted & SmSourceProperty::SequenceNumber) != 0);
    connection->SetIncludeSignatures((wanted & SmSourceProperty::RecordedSignatures) != 0);
    if (mSettings.timeRestriction) connection->SetTimeRestriction(*mSettings.timeRestriction);

    // Must come before the request is sent, because the read thread can deliver the answer before
    // ConnectSimple starts to wait.
    mSignalling.StartConnect();
    // Multicast has no connect answer to wait for, so this thread reports the connection itself.
    // The stream is requested later, by StartMulticast in RequestLiveStream.
    if (const CmMulticastSettings& multicast = mSettings.multicast; multicast.multicast) {
        connection->PrepareMulticast(target.host, target.port, multicast.synchronizationSource,
                                     WriteCameraConfiguration(target.cameraId), multicast.privacyMask,
                                     multicast.privacyMaskVersion);
        mSignalling.OnConnected();
        return connection;
    }
    try {
        // A result of false and a CmError end in the same error below, and the unfinished
        // connection is destroyed on the way out.
        if (connection->Connect(target)) return connection;
    } catch (const NmError::CmError&) {
        // The description of a failed serialization could quote the token, so it is not passed on.
    }
    ThrowConnectFailed("Connect request could not be sent!");
}

// Only the token method sends the configured parameters, and only with a GUID as device id. A
// throw here leaves ConnectSimple before the state has changed.
CmConnectParams CmImageServerSourceToolkit::GetAuthorizedParams() const {
    const std::string& deviceId = mSettings.params.GetDeviceId();
    const bool isGuid = NmGUID::CmGUID().SetFromString(deviceId);
    switch (mSettings.authorizationMethod) {
        case SmAuthorizationMethod::Anonymous:
            throw CmAuthorizationError<ImAuthorizationError::UnsupportedMethod>("ANONYMOUS");
        case SmAuthorizationMethod::BasicSOAP:
            // This method ends in an error either way, but a malformed device id is reported
            // first.
            if (!isGuid) throw InvalidValue("/", deviceId);
            throw CmNotSupportedError<ImNotSupportedError::Setting>("Auto token authorization");
        case SmAuthorizationMethod::Token:
            if (!isGuid) throw InvalidValue("/toolkit/config/device_id", deviceId, "Device id must be a valid GUID!");
            return mSettings.params;
        // Other methods connect with empty parameters; the device is still named by cameraId in
        // the target.
        default:
            return {};
    }
}

void CmImageServerSourceToolkit::ThrowConnectFailed(const char* details, const std::string& reason) const {
    if (mSettings.error) throw ConnectFailed(details, *mSettings.error);
    throw reason.empty() ? ConnectFailed(details) : ConnectFailed(details, ConnectFailed(reason));
}

// The texts from GetErrorText and GetLossText come from the connection and may quote the token, so
// they pass through here before they enter an exception.
std::string CmImageServerSourceToolkit::CutOutToken(const std::string& text) const {
    return NmCommon::CutOut(text, {mSettings.params.GetConnectionToken()});
}

std::unique_ptr<ImToolkitError> CmImageServerSourceToolkit::GetLoss() const {
    const std::string reason = mConnection ? mConnection->GetLossText() : std::string();
    return reason.empty() ? nullptr : std::make_unique<NotConnected>(CutOutToken(reason));
}

// Settings, wanted properties and the selection survive, so a later connect uses a token that was
// updated in the meantime.
void CmImageServerSourceToolkit::Disconnect() {
    const Lock lock(mLock);
    mState = SmState::Idle;
    // The threads of an established connection end at once and never take this lock. They must be gone before the
    // signalling serves another connection. A connect that is under way closes its own connection.
    mConnection.reset();
    mSignalling.OnDisconnected();
    mPosition = {};
}

// Applies the whole list to a copy and swaps it in only when each value has been accepted, then
// tells the server. Later entries win over earlier ones, and names that match nothing are ignored.
// An error while sending comes after the swap, so the new settings stay.
void CmImageServerSourceToolkit::UpdateConfigurationList(const ConfigurationList& updates) {
    const Lock lock(mLock);
    SmImageServerSettings settings = mSettings;  // Nothing changes if a value is refused.
    bool changesCompression = false, changesFrameRate = false;
    for (const auto& [name, value] : updates) {
        // With another authorization method, a name equal to the token key is not taken as a token
        // and falls through to the comparisons below.
        if (settings.authorizationMethod == SmAuthorizationMethod::Token &&
            NmCommon::EqualsNoCase(name, settings.tokenUpdateKey)) {
            settings.params.SetConnectionToken(value);
        } else if (NmCommon::EqualsNoCase(name, settings.compressionRateUpdateKey)) {
            settings.compressionRate = ReadCompressionRate(value);
            changesCompression = true;
        } else if (settings.videoStreamAttributes.UpdateAttribute(name, value) ==
                   CmVideoStreamAttributes::SmChange::FrameRate) {
            changesFrameRate = true;
        }
    }
    std::swap(mSettings, settings);
    // After the swap, settings holds the old values. Comparing the final tokens means that naming
    // the same token twice sends one update, and repeating the current token sends none.
    const bool changesToken = mSettings.params.GetConnectionToken() != settings.params.GetConnectionToken();
    if (changesToken && IsConnected() && mConnection->SupportsConnectUpdate() &&
        !mConnection->ConnectUpdate(mSettings.params))
        throw ReadFailed("Could not send update connect request when attempting to update connection token!");
    if (mState != SmState::Live) return;
    // A new motion-only value waits for the next live request. A new frame rate sends one, and keeps a pending break.
    if (changesCompression) mConnection->ChangeCompressionRate(mSettings.compressionRate);
    if (changesFrameRate) RequestLiveStream();
}

void CmImageServerSourceToolkit::UpdateConfiguration(const std::string& name, const std::string& value) {
    UpdateConfigurationList({{name, value}});
}

}  // namespace NmToolkit
