#include "Toolkits/Export/Source/ExportSource.h"

#include <chrono>
#include <exception>
#include <future>
#include <optional>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "Primitives/Thread/Signals.h"
#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Data/ExportPermission.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {
namespace {

constexpr std::uint64_t NoTimeLimit = ~std::uint64_t{0};
constexpr std::chrono::milliseconds CancelPollInterval{20};

}  // namespace

void CmExportSourceFactory::BreakAll() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    for (ImPlaybackSourceToolkit* source : mSources) source->Break();
}

ImPlaybackSourceToolkit* CmExportSourceFactory::Create(const std::string& description) {
    ImToolkit* const toolkit = mFactory.CreateToolkit(description);
    auto* const source = dynamic_cast<ImPlaybackSourceToolkit*>(toolkit);
    if (source == nullptr) {
        mFactory.DeleteToolkit(toolkit);
        return nullptr;
    }
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    return mSources.emplace_back(source);
}

void CmExportSourceFactory::Delete(ImPlaybackSourceToolkit* source) {
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        std::erase(mSources, source);
    }
    try {
        source->Disconnect();
    } catch (const std::exception&) {  // Nothing more is needed from the source.
    }
    mFactory.DeleteToolkit(source);
}

CmExportSource::~CmExportSource() {
    if (mSource != nullptr) mFactory.Delete(mSource);
}

bool CmExportSource::Connect(const std::set<std::string>& requested, const std::function<bool()>& isCancelled) {
    while (!isCancelled()) {
        // A source discards a Break that arrives just before its Connect, so this thread stays free to repeat it.
        std::future<void> attempt = [&] {
            const NmThread::CmBlockedSignals blocked;
            return std::async(std::launch::async, [&] {
                std::set<std::string> provided;
                mSource->Connect(requested, provided, NoTimeLimit);
            });
        }();
        const auto endsWithin = [&](std::chrono::milliseconds time) {
            return attempt.wait_for(time) == std::future_status::ready;
        };
        while (!endsWithin(CancelPollInterval) && !isCancelled()) {
        }
        if (isCancelled()) {
            BreakUntil(*mSource, [&] { return endsWithin({}); });
            break;
        }
        try {
            attempt.get();
            return true;
        } catch (const ImBreakError&) {  // The break was meant for an earlier user of a shared source.
        }
    }
    return false;
}

bool CmExportSource::MoveTo(std::int64_t time) {
    const bool hasEarlierData = mSource->MoveTo(time, MoveToMode::TimeOrBefore) == StatusSuccess;
    if (!(hasEarlierData && IsAtGroupEndingAt(time)) && !SkipTo(time)) return false;
    if (hasEarlierData) GoBackToKeyFrame();
    return true;
}

bool CmExportSource::SkipTo(std::int64_t time) {
    return mSource->MoveTo(time, MoveToMode::TimeOrAfter) == StatusSuccess;
}

// A group of pictures ends at the time of its last picture, so TimeOrAfter passes over it when given that very time.
bool CmExportSource::IsAtGroupEndingAt(std::int64_t time) {
    std::unique_ptr<ImData> item;
    try {
        item = GetData();
    } catch (const ImStreamError&) {  // A damaged record before the span must not fail the export.
    }
    const auto* const group = dynamic_cast<const ImMediaDataVector*>(item.get());
    return group != nullptr && !group->GetMediaDataVector().empty() &&
           group->GetMediaDataVector().back()->GetBeginTimeStamp() == time;
}

// If the item at the position is sound from the same camera, the next video decides whether a group has begun before.
void CmExportSource::GoBackToKeyFrame() {
    constexpr int mostItemsWithoutVideo = 50;
    const auto read = [this]() -> std::unique_ptr<ImData> {
        try {
            return GetData();
        } catch (const ImStreamError&) {  // Whoever reads the item will meet this error again.
            return nullptr;
        }
    };
    std::unique_ptr<ImData> item = read();
    if (!item || dynamic_cast<const ImImage*>(item.get()) != nullptr) return;
    const std::int64_t begin = item->GetBeginTimeStamp();
    for (int i = 0; i < mostItemsWithoutVideo && item && !IsVideoRecord(*item); ++i)
        item = MoveNext() ? read() : nullptr;

    std::optional<std::int64_t> keyTime;
    if (item && ContinuesGroup(*item))
        keyTime = CmKeyFrameSearch().Find(*item, item->GetBeginTimeStamp(), [this](std::int64_t time) {
            std::unique_ptr<ImData> earlier;
            if (mSource->MoveTo(time, MoveToMode::TimeOrBefore) == StatusSuccess)
                (void)ReadDeliverableRecord(*mSource, SmSearch::Backward, earlier);
            return earlier;
        });
    if (keyTime || !item || item->GetBeginTimeStamp() != begin || ContinuesGroup(*item))
        mSource->MoveTo(keyTime.value_or(begin), MoveToMode::TimeOrBefore);
}

bool CmExportSource::MoveNext() { return mSource->MoveNext() == StatusSuccess; }

std::unique_ptr<ImData> CmExportSource::GetData() {
    ImData* data = nullptr;
    const std::uint32_t status = mSource->GetData(data);
    std::unique_ptr<ImData> item(data);
    return status == StatusSuccess ? std::move(item) : nullptr;
}

std::unique_ptr<ImData> CmExportSource::GetNextData() {
    std::unique_ptr<ImData> item;
    if (!ReadDeliverableRecord(*mSource, SmSearch::Forward, item)) return mHasDelivered ? nullptr : GetData();
    mHasDelivered = mHasDelivered || item;
    return item;
}

void RequireExportAllowed(const ImData& item) {
    if (IsExportDisallowed(item)) throw CmAuthorizationError<ImAuthorizationError::ExportNotAllowed>();
}

std::uint32_t GetVideoCodec(const ImData& packet) {
    using namespace NmMediaProcessing;
    const CmGenericByteData bytes(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
    const CmRawVideoByteDataAccess video(bytes, /*lenient=*/true, nullptr);
    return video.IsValid() ? video.codec : SmVideoCodec::None;
}

void ThrowUndecodable(std::uint32_t codec) {
    const std::string name = NmMediaProcessing::GetVideoCodecName(codec);
    if (!NmMediaProcessing::IsVideoCodecSupported(codec))
        throw CmNotSupportedError<ImNotSupportedError::Codec>(
            name, codec == NmMediaProcessing::SmVideoCodec::None
                      ? "The track must deliver coded video, so its chain must not end with a decoder or a mask."
                      : "");
    throw CmStreamError<ImStreamError::Read>("None of the " + name + " pictures in the span can be decoded.");
}

}  // namespace NmToolkit
