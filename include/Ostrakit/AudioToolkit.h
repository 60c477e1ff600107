// The toolkit that hands a source's live or recorded audio to the host at its real pace. See doc/toolkits/audio.md.
//
// The host sets its handlers, calls Connect, and calls DoLive or DoPlayback once the state is Connected. It must ask
// again after every reconnection. The methods only queue a request and return, unless a comment says otherwise.
//
// Threads: any thread may call the methods, also from within a handler. The handlers run one at a time on the
// toolkit's own thread. A handler must not delete the toolkit.
// Failures are reported to the state handler, except for those named below.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>
#include <string>

namespace NmToolkit {

enum class AudioState : std::int32_t {
    Disconnected = 0,
    Connecting = 1,
    Connected = 2,
    Refused = 3,       // Connecting failed, and the toolkit does not try again.
    StreamFailed = 4,  // The toolkit has disconnected, and connects again after 5 seconds.
    Unreachable = 5,   // Connecting failed, and the toolkit tries again after 5 seconds.
};

enum class AudioStateReason : std::int32_t {
    None = 0,
    NoLiveSource = 1,      // DoLive was called, but the source has no live stream. The state is unchanged.
    NoPlaybackSource = 2,  // DoPlayback was called, but the source has no recordings. The state is unchanged.
    NotAuthorized = 4,     // Comes with AudioState::Refused.
};

class ImAudioHandler;
class ImAudioOutOfBandHandler;
class ImAudioStateHandler;

// Unlike that of other toolkits, Break is final and blocks: it interrupts the source and waits for a running handler,
// and the toolkit does nothing afterwards. Within a handler, Break does not wait for that handler.
class ImAudioToolkit : public ImToolkit {
public:
    // One package of audio, as the source coded it. It stays valid for as long as the host keeps it, but is not
    // thread-safe. The methods throw std::exception if the package is not audio.
    class ImAudioInformation {
    public:
        virtual ~ImAudioInformation() = default;
        virtual const std::uint8_t* GetData() const = 0;
        virtual std::uint64_t GetChannels() const = 0;
        virtual std::uint64_t GetSamplingRate() const = 0;
        virtual std::uint64_t GetBitsPerSample() const = 0;
        virtual std::uint64_t GetDataSize() const = 0;
        // Returns a name such as "PCM", "G.711" or "MPEG-4 AAC".
        virtual std::string GetCodecName() const = 0;
    };

    // The update key of the pre-buffer time throws ImInvalidArgumentError unless the value is an integer. Any other key
    // goes to the source; the call then waits for the source and throws its errors.
    virtual void UpdateConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateConfiguration(const std::string& key, const std::string& value) = 0;

    virtual void Connect() = 0;
    // Also cancels a pending retry. Throws std::exception after Break.
    virtual void Disconnect() = 0;
    // Plays from a time in milliseconds since 1970-01-01 UTC. A speed of 0 stops the playback, and any other speed
    // plays at the normal pace. A request within 200 milliseconds of the running playback does not disturb it.
    virtual void DoPlayback(std::uint64_t position, double speed) = 0;
    // Throws ImNotConnectedError unless Connect has been called.
    virtual void DoLive() = 0;
    // Stops the delivery of live audio. The source's stream keeps running.
    virtual void StopLive() = 0;

    // A new audio or out-of-band handler takes effect the next time that live audio or playback begins.
    virtual void SetAudioHandler(std::shared_ptr<ImAudioHandler> handler) = 0;
    virtual void SetOutOfBandHandler(std::shared_ptr<ImAudioOutOfBandHandler> handler) = 0;
    virtual void SetStateHandler(std::shared_ptr<ImAudioStateHandler> handler) = 0;
};

class ImAudioHandler {
public:
    virtual ~ImAudioHandler() = default;
    virtual void OnAudioData(const std::shared_ptr<ImAudioToolkit::ImAudioInformation>& audio) = 0;
};

class ImAudioOutOfBandHandler {
public:
    virtual ~ImAudioOutOfBandHandler() = default;
    // The data is valid only during the call.
    virtual void OnOutOfBandData(ImOutOfBandData* data) = 0;
};

class ImAudioStateHandler {
public:
    virtual ~ImAudioStateHandler() = default;
    virtual void OnStateChanged(AudioState state, AudioStateReason reason) = 0;
};

}  // namespace NmToolkit
