#include "Toolkits/Export/Source/ExportSource.h"

#include <chrono>
#include <exception>
#include <future>

#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Data/ExportPermission.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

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
        std::future<void> attempt = std::async(std::launch::async, [&] {
            std::set<std::string> provided;
            mSource->Connect(requested, provided, NoTimeLimit);
        });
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

// A group of pictures ends at the time of its last picture, so TimeOrAfter passes over it when given that very time.
bool CmExportSource::MoveTo(std::int64_t time) {
    return MoveToGroupEndingAt(time) || mSource->MoveTo(time, MoveToMode::TimeOrAfter) == StatusSuccess;
}

bool CmExportSource::MoveToGroupEndingAt(std::int64_t time) {
    if (mSource->MoveTo(time, MoveToMode::TimeOrBefore) != StatusSuccess) return false;
    std::unique_ptr<ImData> item;
    try {
        item = GetData();
    } catch (const ImStreamError&) {  // A damaged record before the span must not fail the export.
    }
    const auto* const group = dynamic_cast<const ImMediaDataVector*>(item.get());
    return group != nullptr && !group->GetMediaDataVector().empty() &&
           group->GetMediaDataVector().back()->GetBeginTimeStamp() == time;
}

bool CmExportSource::MoveNext() { return mSource->MoveNext() == StatusSuccess; }

std::unique_ptr<ImData> CmExportSource::GetData() {
    ImData* data = nullptr;
    const std::uint32_t status = mSource->GetData(data);
    std::unique_ptr<ImData> item(data);
    return status == StatusSuccess ? std::move(item) : nullptr;
}

void RequireExportAllowed(const ImData& item) {
    if (IsExportDisallowed(item)) throw CmAuthorizationError<ImAuthorizationError::ExportNotAllowed>();
}

}  // namespace NmToolkit
