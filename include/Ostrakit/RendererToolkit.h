// The renderer: it decodes many video sources and delivers their current pictures at the pace of a display. See
// doc/toolkits/renderer.md for the order of calls and a complete example.
//
// Times are milliseconds since 1970-01-01 00:00 UTC.
//
// Threads: call the toolkit from one thread at a time, and never from a handler. No call waits for a source, except
// that RemoveSources and Stop give each a second to let go of what it uses. The rendering and diagnostics handlers run
// on the render thread; the other two run on the sources' threads, several at once. Exceptions from handlers are
// ignored. Failures: ImInvalidArgumentError for an unknown source id or for parameters of another type, and
// ImInvalidOperationError before Start. What goes wrong with a source is reported as a change of its state.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/PresentSurface.h>
#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace NmToolkit {

// Steers a flat view into a fisheye picture. Points are fractions of the view, from (0, 0) at the top left to (1, 1).
// Until the first picture has been drawn through it, only SetViewState has an effect. Thread-safe.
class ImDigitalZoomController {
public:
    enum SmDirection : std::int32_t {
        Up = 0,
        UpRight = 1,
        Right = 2,
        DownRight = 3,
        Down = 4,
        DownLeft = 5,
        Left = 6,
        UpLeft = 7,
        Home = 8,
        ZoomIn = 9,
        ZoomOut = 10,
    };

    // Takes a string from GetViewState. An invalid string, or one of a camera with another mount, is ignored.
    virtual void SetViewState(const std::string& state) = 0;
    virtual std::string GetViewState() = 0;
    virtual void CenterOn(double x, double y) = 0;
    virtual void ZoomToArea(double left, double top, double right, double bottom) = 0;
    // Takes one of SmDirection, and ignores other values.
    virtual void Move(std::int32_t direction) = 0;
    // Returns a value from 0.1 for the narrowest view to 1 for the widest.
    virtual double GetZoomFactor() = 0;

protected:
    ~ImDigitalZoomController() = default;
};

class ImRendererToolkit : public ImToolkit {
public:
    struct SourceState {
        enum : int {
            Disconnected = 0,
            Connecting = 1,
            Connected = 2,
            ConnectionFailed = 3,
            ConnectionLost = 4,
            Reconnecting = 5,
        };
    };
    struct SourceFlag {
        enum : std::uint32_t {
            NoLive = 0x1,
            NoPlayback = 0x2,
            NotAuthorized = 0x4,    // The last attempt to connect was refused.
            ZoomNotApplied = 0x20,  // The digital zoom is on, but the latest picture was not drawn through it.
        };
    };
    struct ImageStatus {
        enum : std::uint32_t {
            Ordinary = 0,
            First = 1,
            Last = 2,
            NextToGap = 3,
            LiveOrBlank = 4,  // A live picture. In pause and playback, a blank because nothing was recorded.
            NoPictureYet = 5,
            EndOfData = 6,  // A blank because the video could not be decoded.
        };
    };
    // What a host asks for. Decoding falls back to software if the hardware is missing.
    struct DecodingHardware {
        enum : std::uint32_t { Software = 0, Intel = 1, Nvidia = 2, Automatic = 4 };
    };
    // What decoded a picture.
    struct DecodingHardwareKind {
        enum : std::uint32_t { Nvidia = 0, Intel = 1, Other = 2 };
    };
    struct DeinterlacingMode {
        enum : std::uint32_t { Weave = 0, FirstField = 1, SecondField = 2, Adaptive = 3 };
    };
    // Special frame rates for DoLive.
    static constexpr int LiveOff = 0, UnlimitedFrameRate = -1;

    class ImRenderingParameters {
    public:
        virtual ~ImRenderingParameters() = default;
    };

    struct SmImageRenderingParameters : ImRenderingParameters {
        std::uint32_t deinterlacingMode = DeinterlacingMode::Weave;
        // Shows what removable privacy masks hide. Set it only for operators who have that right.
        bool removableMasksLifted = false;
        std::uint32_t decodingHardware = DecodingHardware::Software;
        std::int32_t numberOfThreads = 0;  // For the decoder. A negative value lets it choose.
        bool keepAspectRatio = false;
        // While a side is 0 the source does not even connect. If one is negative, pictures keep their own size.
        std::int32_t windowWidth = 0;
        std::int32_t windowHeight = 0;
        std::int64_t latency = 0;        // How many milliseconds of video are buffered.
        bool adaptiveStreaming = false;  // Lets the server choose a live stream that suits the window.
    };

    class ImRenderingInformation {
    public:
        virtual ~ImRenderingInformation() = default;
    };

    class ImImageRenderingInformation : public ImRenderingInformation {
    public:
        virtual std::uint32_t GetImageSynchronizationTag() const = 0;
        virtual std::uint32_t GetInformationType() const = 0;
        // Returns one of DecodingHardwareKind.
        virtual std::uint32_t GetDecodingHardwareKind() const = 0;
        virtual bool IsLive() const = 0;
        virtual bool IsMirrored() const = 0;
        virtual bool IsFlipped() const = 0;
        virtual std::int64_t GetImageTime() const = 0;
        // These two return the picture's own time if it has no such neighbour.
        virtual std::int64_t GetNextFrameTime() const = 0;
        virtual std::int64_t GetPreviousFrameTime() const = 0;
        // The size of the upright video in square pixels, before it was scaled for the window. A blank is 1 x 1.
        virtual void GetImageSize(std::int64_t& width, std::int64_t& height) const = 0;
        // Returns one of ImageStatus.
        virtual std::uint32_t GetImageStatus() const = 0;
        virtual std::string GetCodecName() const = 0;
    };

    // A picture that lies in a back buffer, beside those of other sources.
    class ImD3D9SurfaceRenderingInformation : public ImImageRenderingInformation {
    public:
        static constexpr std::uint32_t InformationType = 1;
        std::uint32_t GetInformationType() const override { return InformationType; }

        // Returns the back buffer, or null if there was no room for the picture. The memory lives as long as this
        // object, but its pixels may change once OnRendering has returned.
        virtual const ImPresentSurface* GetD3D9Surface() const = 0;
        // The part to draw. It omits a row or column by which rounding made the picture larger than its window. The
        // right and bottom edges are exclusive.
        virtual void GetVisibleRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                                         std::int64_t& bottom) const = 0;
        virtual void GetImageRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                                       std::int64_t& bottom) const = 0;
    };

    using RenderingInformationMap = std::map<int, std::shared_ptr<const ImRenderingInformation>>;

    class ImRenderingHandler {
    public:
        virtual ~ImRenderingHandler() = default;
        // The map holds only the sources that have a new picture, so a paused picture comes once.
        virtual void OnRendering(const RenderingInformationMap& sources) = 0;
    };

    class ImDiagnosticsHandler {
    public:
        virtual ~ImDiagnosticsHandler() = default;
        // Never called. It keeps the place of OnDiagnostics in the binary interface.
        virtual void Reserved() {}
        // Called once a second for each source.
        virtual void OnDiagnostics(int sourceId, const std::map<std::string, std::string>& values) = 0;
    };

    class ImOutOfBandHandler {
    public:
        virtual ~ImOutOfBandHandler() = default;
        // The handler owns the data. Null means that the source has left live mode, so its status no longer applies.
        virtual void OnOutOfBandData(int sourceId, ImOutOfBandData* data) = 0;
    };

    class ImSourceStateHandler {
    public:
        virtual ~ImSourceStateHandler() = default;
        // The state is one of SourceState, and the flags are bits of SourceFlag. A state may be reported repeatedly.
        virtual void OnSourceStateChanged(int sourceId, int state, std::uint32_t flags) = 0;
    };

    class ImDiagnosticsKeyInfo {
    public:
        enum SmKind : std::uint32_t { Text = 0, QueueSize = 1, Count = 2 };
        virtual std::uint32_t GetKind() const = 0;
        virtual std::string GetDescription() const = 0;
        virtual std::uint32_t GetGroup() const = 0;

    protected:
        ~ImDiagnosticsKeyInfo() = default;
    };

    // Pairs of a source toolkit's description and its SmImageRenderingParameters.
    using SourceList = std::vector<std::pair<std::string, std::shared_ptr<ImRenderingParameters>>>;
    using DiagnosticsKeyInfos = std::map<std::string, const ImDiagnosticsKeyInfo*>;

    // Starts the render thread. A second call replaces it with a new one, which does not draw the earlier sources and
    // has no handlers.
    virtual void Start() = 0;
    // Returns one id for each source. If it throws, no source was added.
    virtual std::vector<int> AddSources(const SourceList& sources) = 0;
    // The methods that take a set handle its ids in order, and throw at the first unknown one.
    virtual void RemoveSources(const std::set<int>& sourceIds) = 0;
    // These three ignore unknown ids.
    virtual void UpdateSourceConfigurationList(int sourceId, const ConfigurationList& settings) = 0;
    virtual void UpdateSourceConfiguration(int sourceId, const std::string& name, const std::string& value) = 0;
    virtual void UpdateSourceRenderingParameters(
        const std::map<int, std::shared_ptr<ImRenderingParameters>>& parameters) = 0;
    // Every picture made from then on carries the tag, which lets a host tell which request it belongs to.
    virtual void SetImageSynchronizationTag(int sourceId, std::uint32_t tag) = 0;
    virtual void ConnectSources(const std::set<int>& sourceIds) = 0;
    virtual void DisconnectSources(const std::set<int>& sourceIds) = 0;
    // The configuration is the XML of doc/panoramic-lens.md.
    virtual std::shared_ptr<ImDigitalZoomController> EnableDigitalZoom(int sourceId,
                                                                       const std::string& configuration) = 0;
    // Decodes the shown picture again at full size, with its privacy mask, as BGRA. The caller frees the pixels with
    // delete[]. The outputs are left unchanged if no picture is shown.
    virtual void GetCurrentImage(int sourceId, std::uint32_t& width, std::uint32_t& height, std::uint32_t& rowPitch,
                                 std::uint8_t*& pixels) = 0;
    // Reports that the recording has changed between two times, which may be given in either order.
    virtual void ClearCache(int sourceId, std::int64_t time1, std::int64_t time2) = 0;

    // The moves pause the source and show one recorded picture.
    virtual void MoveFirst(int sourceId) = 0;
    virtual void MoveLast(int sourceId) = 0;
    virtual void MoveNext(int sourceId) = 0;
    virtual void MovePrevious(int sourceId) = 0;
    virtual void MoveNextSequence(int sourceId) = 0;
    virtual void MovePreviousSequence(int sourceId) = 0;
    virtual void MoveTo(int sourceId, std::int64_t time) = 0;
    // A negative speed plays backwards.
    virtual void DoPlayback(int sourceId, std::int64_t startTime, double speed) = 0;
    virtual void DoLive(int sourceId, int maximumFrameRate) = 0;

    // The toolkit takes ownership of handlers. The first and the last must not be null. A source keeps the out-of-band
    // and state handlers that were set when it was added.
    virtual void SetRenderingHandler(ImRenderingHandler* handler) = 0;
    virtual void SetOutOfBandHandler(ImOutOfBandHandler* handler) = 0;
    virtual void SetSourceStateHandler(ImSourceStateHandler* handler) = 0;
    virtual void SetDiagnosticsHandler(ImDiagnosticsHandler* handler) = 0;
    // Describes the values of OnDiagnostics. The map lives as long as the process.
    virtual const DiagnosticsKeyInfos& GetDiagnosticsKeyInfos() = 0;
    // Removes all sources and ends the render thread.
    virtual void Stop() = 0;
};

}  // namespace NmToolkit
