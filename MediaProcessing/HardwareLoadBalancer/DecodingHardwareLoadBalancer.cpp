/*
 * Assigns video streams to NVIDIA cards, Intel graphics or the processor, and counts the streams
 * on each. Register evaluates a stream and counts it if its decoder may run, Reevaluate looks at
 * the load again while it runs, and Release takes it out of the count. The policy None means that
 * the stream may go on with its decoder; the others send the caller to a different decoder or
 * device. New placements are held to strict limits and running streams to relaxed ones. One lock
 * covers this state, and methods that hold it call others that take it again, so it must be
 * re-entrant.
 */
#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"

#include <algorithm>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmDecodingHardwareLoadBalancer {

using namespace NmHardwareInformation;
using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using Mode = NmMediaProcessing::SmDecoderImplementation;

namespace {

constexpr std::chrono::milliseconds NvidiaSamplingWindow(1000);
// The first check comes one full NVIDIA sampling window after the start; later checks of the same
// device and codec are at least two seconds apart.
constexpr CmTimeSpan FirstCheckDelay = CmTimeSpan::FromSeconds(1), CheckInterval = CmTimeSpan::FromSeconds(2);
constexpr std::uint32_t BlacklistFailures = 5;

// The gap between the two limits keeps streams from moving back and forth: a card takes no new
// stream above 90 percent, but keeps its streams up to 94.
constexpr std::uint32_t NvidiaLimit = 90, RelaxedNvidiaLimit = 94;  // Percent of utilisation.
constexpr std::uint32_t NvidiaMemoryLimit = 80;                     // Percent; from here on the free memory counts.
constexpr std::uint64_t NvidiaMemoryReserve = 512;                  // MiB.
constexpr std::uint32_t IntelLimit = 12288, IntelKeyFramesLimit = 565248;  // Sum of picture widths.
constexpr double CpuLimit = 70;                                            // Percent.

template <class Number>
constexpr Number Relax(Number limit) {
    // Adds five percent, in whole numbers for integers: 12288 becomes 12902, and the processor
    // limit of 70 becomes 73.5.
    return limit + limit * 5 / 100;
}

// Whether one more stream of average cost would take the device to its limit.
bool IsOverloadedByOneMore(double load, std::uint32_t streams, double limit) {
    // With two streams at 60 percent, 60 + 30 reaches a limit of 90, so there is no room; at 58
    // percent, 87 still fits. Below two streams the answer is false, which also avoids a division
    // by zero.
    return streams >= 2 && load + load / streams >= limit;
}

SmDecodingRequest GetRequest(const SmLoadBalancingInfo& record) { return {record.codec, record.width, record.height}; }

std::string Describe(const std::string& deviceId, SmDecodingCodec codec) {
    return "deviceId=" + deviceId + "; codec=" + std::to_string(static_cast<std::uint32_t>(codec));
}

struct SmHardwareSetting {
    NmThread::CmCriticalSection lock{"Decoding hardware"};
    SmDecodingHardware hardware NM_GUARDED_BY(lock);
};

SmHardwareSetting& GetHardwareSetting() {
    // Never deleted, so it stays usable while static objects are destroyed at exit.
    static auto* const setting = new SmHardwareSetting;
    return *setting;
}

// Returns a copy, so the caller works with the hardware without holding the lock.
SmDecodingHardware GetHardware() {
    SmHardwareSetting& setting = GetHardwareSetting();
    const CmScopedCriticalSectionLock lock(setting.lock);
    return setting.hardware;
}

// The number of streams ranks the candidates. Only GatherNvidia supplies an adapter index; Intel
// and software candidates keep NoAdapter.
struct SmDecodingCandidate {
    SmDecoderKind kind;
    std::string deviceId;
    std::uint32_t streams;
    std::int32_t adapterIndex = NoAdapter;
};

}  // namespace

// The devices found for one stream: those with room in one list, overloaded ones in the other. The
// second list matters only while the first is empty.
struct CmDecodingHardwareLoadBalancer::SmCandidates {
    bool IsEmpty() const { return accepted.empty() && reserve.empty(); }
    // Ignores the reserve, so an overloaded device does not count as accepted. NeedsReevaluation
    // relies on this.
    bool Accepts(const std::string& deviceId) const {
        return std::any_of(accepted.begin(), accepted.end(),
                           [&](const SmDecodingCandidate& each) { return each.deviceId == deviceId; });
    }
    // An overloaded device is kept only if there is nothing else.
    void Offer(SmDecodingCandidate candidate, bool hasRoom) {
        if (hasRoom || IsEmpty()) (hasRoom ? accepted : reserve).push_back(std::move(candidate));
    }
    // Must not be called when both lists are empty. On a tie the first entry wins, so the order of
    // gathering decides: a card with three streams is preferred to Intel graphics with three.
    const SmDecodingCandidate& GetBest() const {
        const auto& list = accepted.empty() ? reserve : accepted;
        return *std::min_element(list.begin(), list.end(),
                                 [](const auto& a, const auto& b) { return a.streams < b.streams; });
    }

    std::vector<SmDecodingCandidate> accepted, reserve;
};

// Takes effect only before the first call of GetInstance, which reads the setting once to build
// the balancer.
void CmDecodingHardwareLoadBalancer::SetHardware(SmDecodingHardware hardware) {
    SmHardwareSetting& setting = GetHardwareSetting();
    const CmScopedCriticalSectionLock lock(setting.lock);
    setting.hardware = std::move(hardware);
}

CmDecodingHardwareLoadBalancer& CmDecodingHardwareLoadBalancer::GetInstance() {
    static auto* const instance =
        new CmDecodingHardwareLoadBalancer(GetHardware(), CmCpuUtilizationRetriever::GetInstance());
    return *instance;
}

CmDecodingHardwareLoadBalancer::CmDecodingHardwareLoadBalancer(const SmDecodingHardware& hardware,
                                                               ImCpuUtilization& cpu)
    : mSoftware(cpu) {
    mIntel.Initialize(hardware.probeIntel);
    mSoftware.Initialize();
    if (hardware.nvidia) {
        // Set before Start, so that sampling begins with this window.
        hardware.nvidia->SetSamplingWindow(NvidiaSamplingWindow);
        hardware.nvidia->Start();
        // From here on, a non-null mNvidia means that cards are available, so the other methods
        // test just the pointer.
        if (hardware.nvidia->IsAvailable()) mNvidia = hardware.nvidia;
    }
    // Without a card or Intel hardware no stream is ever re-evaluated, so the processor load is
    // not sampled on behalf of the balancer.
    if (mNvidia || mIntel.IsHardwareAvailable()) cpu.Start();

    // The first checks wait until the load figures mean something.
    std::map<DeviceAndCodec, CmDeadline> checks;
    // The deadline is computed once, when the lambda is created, so all devices and codecs become
    // due together.
    const auto schedule = [&checks, first = CmDeadline::After(FirstCheckDelay)](
                              const std::string& id, const std::vector<SmCodecCapability>& codecs) {
        for (const SmCodecCapability& capability : codecs) checks.emplace(DeviceAndCodec(id, capability.Codec), first);
    };
    schedule(mIntel.GetId(), mIntel.GetSupportedCodecs());
    schedule(mSoftware.GetId(), mSoftware.GetSupportedCodecs());
    if (mNvidia)
        for (const std::string& id : mNvidia->GetDeviceIds()) schedule(id, mNvidia->GetDevice(id)->SupportedCodecs);
    mNextCheck = std::move(checks);
}

SmFallbackPolicy CmDecodingHardwareLoadBalancer::Register(
    const NmMediaProcessing::SmVideoDecoderConfiguration& configuration, SmLoadBalancingInfo& record) {
    const CmScopedCriticalSectionLock lock(mLock);
    Release(record);  // A decoder that starts again must not be counted twice.
    // These three settings belong to the balancer and not to the record, so the latest
    // registration also governs later checks of streams that are already running.
    mMode = configuration.decoderImplementation;
    mSoftwareJpeg = configuration.softwareJpeg;
    mKeyFramesOnly = configuration.frameSelection == NmMediaProcessing::SmFrameSelection::KeyPictures;
    // Depends on the order of the enumeration: HardwareIntel and the values after it pin the
    // stream, and Reevaluate then leaves it alone.
    record.pinned = mMode >= Mode::HardwareIntel;
    const SmFallbackPolicy policy = EvaluateStream(record);
    if (policy == SmFallbackPolicy::None) {
        // Keeps the width that was added, so that Release subtracts the same amount even if the
        // record's width changes in between. If the policy is not None, nothing is counted and the
        // record stays unregistered.
        record.countedWidth = static_cast<std::uint32_t>(record.width);
        UpdateDeviceLoad(record, +1);
    }
    return policy;
}

// Changes no counts. A stream that is told to move stays counted on its old device until it is
// released or registers again.
SmFallbackPolicy CmDecodingHardwareLoadBalancer::Reevaluate(SmLoadBalancingInfo& record) {
    if (!record.registered || record.pinned) return SmFallbackPolicy::None;
    const CmScopedCriticalSectionLock lock(mLock);
    return NeedsReevaluation(record) ? EvaluateStream(record) : SmFallbackPolicy::None;
}

void CmDecodingHardwareLoadBalancer::Release(SmLoadBalancingInfo& record) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (record.registered) UpdateDeviceLoad(record, -1);
}

// The caller holds the lock and passes +1 or -1. The kind, device and counted width in the record
// must be the same for both calls, or the removal would hit another device or amount.
void CmDecodingHardwareLoadBalancer::UpdateDeviceLoad(SmLoadBalancingInfo& record, std::int32_t change) {
    switch (record.decoderKind) {
        case SmDecoderKind::Software:
            mSoftware.ChangeDecoderCount(change);
            break;
        case SmDecoderKind::Intel:
            mIntel.ChangeDecoderCount(change);
            if (change > 0)
                mIntel.IncreaseTotalWidth(record.countedWidth);
            else
                mIntel.DecreaseTotalWidth(record.countedWidth);
            break;
        case SmDecoderKind::Nvidia:
            if (mNvidia) mNvidia->ChangeDecoderCount(record.deviceId, change);
            break;
        // A stream without a decoder kind loads no device but still enters the stream count.
        case SmDecoderKind::None:
            break;
    }
    mStreamCount += change;
    record.registered = change > 0;
}

// The record names the kind of decoder that is asking, and the result says whether that kind may
// run the stream. The caller holds the lock.
SmFallbackPolicy CmDecodingHardwareLoadBalancer::EvaluateStream(SmLoadBalancingInfo& record) {
    const SmDecoderKind kind = record.decoderKind;
    // With software JPEG switched on, the load plays no part: the software decoder is accepted and
    // the others are passed over.
    if (record.codec == SmDecodingCodec::JPEG && mSoftwareJpeg)
        return kind == SmDecoderKind::Software ? SmFallbackPolicy::None : SmFallbackPolicy::Fallthrough;

    // The only software decoder for H.265 is the Intel one, so it is admitted in modes that exclude Intel graphics.
    const bool isH265 = record.codec == SmDecodingCodec::H265;
    const SmCandidates candidates = GatherCandidates(record);
    const bool isLastResort = kind == SmDecoderKind::Intel && candidates.IsEmpty() &&
                              (mMode == Mode::OnlyNvidia || mMode == Mode::SoftwareIntel);
    // In Ipp mode H.265 is accepted without looking at the load. In the other two modes this
    // happens only when an Intel decoder asks and no candidate was found.
    if (isH265 && (mMode == Mode::Ipp || isLastResort)) {
        record.deviceId = mIntel.GetId();
        return SmFallbackPolicy::None;
    }
    if (candidates.IsEmpty()) return SmFallbackPolicy::Fallthrough;

    const SmDecodingCandidate& best = candidates.GetBest();
    // An empty id marks a stream that has no device yet, so it takes the best one. An id that is
    // already set is kept, which lets the code below compare it with the candidates.
    if (record.deviceId.empty()) {
        record.deviceId = best.deviceId;
        record.adapterIndex = best.adapterIndex;
    }
    if (kind == SmDecoderKind::Nvidia) {
        if (best.kind != SmDecoderKind::Nvidia) return SmFallbackPolicy::Fallthrough;
        // A stream stays on its card while that card has room, even if another is less busy: with
        // five streams on its own card and two on the other, it does not move. If its card is only
        // in reserve and another is accepted, the same decoder is to be tried again.
        const bool mayStay = best.deviceId == record.deviceId || candidates.Accepts(record.deviceId);
        return mayStay ? SmFallbackPolicy::None : SmFallbackPolicy::RetrySameDecoder;
    }
    // Only decoders other than NVIDIA get here, so a card as the best choice calls the stream back
    // to it.
    if (best.kind == SmDecoderKind::Nvidia) return SmFallbackPolicy::GoBackToOriginal;
    // An Intel decoder gives way if software is the best choice, but a software decoder is not
    // moved to Intel graphics.
    return kind == SmDecoderKind::Intel && best.kind == SmDecoderKind::Software ? SmFallbackPolicy::Fallthrough
                                                                                : SmFallbackPolicy::None;
}

bool CmDecodingHardwareLoadBalancer::NeedsReevaluation(const SmLoadBalancingInfo& record) {
    const bool mayUseNvidia = mNvidia && (mMode == Mode::AutoNvidia || mMode == Mode::OnlyNvidia);
    const bool mayUseIntel = mIntel.IsHardwareAvailable() && (mMode == Mode::AutoNvidia || mMode == Mode::OnlyIntel);
    // Without hardware that the mode may switch to, a check could not lead to a better place.
    if (!mayUseNvidia && !mayUseIntel) return false;

    const DeviceAndCodec key(record.deviceId, record.codec);
    // The deadline is shared by all streams of one codec on one device, and the first to ask after
    // it expires renews it. With ten H264 streams on a busy card, one is examined every two
    // seconds, so they do not all leave at once.
    if (const auto next = mNextCheck.find(key); next != mNextCheck.end() && !next->second.IsOver()) return false;
    mNextCheck.insert_or_assign(key, CmDeadline::After(CheckInterval));

    // Only devices of the stream's own kind are gathered. The stream needs a new evaluation if its
    // device is above the relaxed limit, blacklisted or no longer suitable.
    SmCandidates own;
    if (record.decoderKind == SmDecoderKind::Nvidia) GatherNvidia(record, SmLimits::Relaxed, own);
    if (record.decoderKind == SmDecoderKind::Intel) GatherIntel(record, SmLimits::Relaxed, own);
    if (record.decoderKind == SmDecoderKind::Software) GatherSoftware(record, SmLimits::Relaxed, own);
    return !own.Accepts(record.deviceId);
}

auto CmDecodingHardwareLoadBalancer::GatherCandidates(const SmLoadBalancingInfo& record) const -> SmCandidates {
    SmCandidates candidates;
    if (IsNvidiaImplementation(mMode)) GatherNvidia(record, SmLimits::Strict, candidates);
    // A stream that may only use a card is better off on a busy one than with none.
    if (mMode == Mode::HardwareNvidia && record.decoderKind == SmDecoderKind::Nvidia) return candidates;
    // True if Intel can decode the stream, even if it has no room; software is then left out. With
    // busy cards in reserve and Intel full, Intel is not added either, and the least used card
    // takes the stream.
    const bool intelHandled = (mMode == Mode::AutoNvidia || IsIntelImplementation(mMode)) &&
                              GatherIntel(record, SmLimits::Strict, candidates);
    if (candidates.accepted.empty() && !intelHandled) GatherSoftware(record, SmLimits::Strict, candidates);
    return candidates;
}

void CmDecodingHardwareLoadBalancer::GatherNvidia(const SmLoadBalancingInfo& record, SmLimits limits,
                                                  SmCandidates& candidates) const {
    if (!mNvidia) return;
    for (const auto& [id, load] : mNvidia->GetSuitableDevices(GetRequest(record))) {
        // A blacklisted card is left out altogether and not even kept in reserve.
        if (IsBlacklisted(id, record.codec)) continue;
        // Capped at 100, because the unsigned subtraction would wrap around for a higher reading.
        const std::uint64_t freePercent = 100 - std::min(load.MemoryUtilization, 100u);
        // At 88 percent, a card with 4096 MiB has 491 MiB free and is skipped, while one with 8192
        // MiB has 983 and stays. Below 80 percent the free amount is not looked at.
        if (load.MemoryUtilization >= NvidiaMemoryLimit &&
            freePercent * mNvidia->GetMemoryTotal(id) / 100 <= NvidiaMemoryReserve)
            continue;
        // JPEG runs on the card's general cores, not on its decoder engine.
        const std::uint32_t used =
            record.codec == SmDecodingCodec::JPEG ? load.GpuUtilization : load.DecoderUtilization;
        // For a new stream, 80 percent with four streams means 80 + 20, so the card goes to the
        // reserve; with ten streams it is 88, and there is room. Unlike Offer, this code keeps
        // every busy card in reserve.
        const bool hasRoom = limits == SmLimits::Relaxed
                                 ? used <= RelaxedNvidiaLimit
                                 : used <= NvidiaLimit && !IsOverloadedByOneMore(used, load.DecoderCount, NvidiaLimit);
        (hasRoom ? candidates.accepted : candidates.reserve)
            .push_back(
                {SmDecoderKind::Nvidia, id, load.DecoderCount, mNvidia->GetDevice(id)->HardwareDevice->DX11Index});
    }
}

bool CmDecodingHardwareLoadBalancer::GatherIntel(const SmLoadBalancingInfo& record, SmLimits limits,
                                                 SmCandidates& candidates) const {
    // Without hardware the Intel decoder runs on the processor, so it is considered only if no
    // device with room was found.
    if (!candidates.accepted.empty() && !mIntel.IsHardwareAvailable()) return false;
    std::string id;
    SmIntelDeviceLoad load;
    if (!mIntel.GetSuitableDevice(GetRequest(record), id, load)) return false;
    const std::uint32_t limit = mKeyFramesOnly ? IntelKeyFramesLimit : IntelLimit;
    // With streams 1920 wide, five add up to 9600, and one more makes 11520, which fits under
    // 12288. Six would grow to 13440, so a seventh finds no room.
    const bool hasRoom =
        limits == SmLimits::Relaxed
            ? load.TotalWidth <= Relax(limit)
            : load.TotalWidth <= limit && !IsOverloadedByOneMore(load.TotalWidth, load.DecoderCount, limit);
    candidates.Offer({SmDecoderKind::Intel, id, load.DecoderCount}, hasRoom);
    // Says that the device can decode the stream, not that it has room.
    return true;
}

void CmDecodingHardwareLoadBalancer::GatherSoftware(const SmLoadBalancingInfo& record, SmLimits limits,
                                                    SmCandidates& candidates) const {
    std::string id;
    SmIppDeviceLoad load;
    if (!mSoftware.GetSuitableDevice(GetRequest(record), id, load)) return;
    // A stream that already runs in software is part of the measured load.
    const bool isCounted = !record.deviceId.empty() && record.decoderKind == SmDecoderKind::Software;
    const double used = load.CpuUtilization;
    // At 60 percent with four streams, a new one would bring the load to 75, above the limit of
    // 70, and is refused; a stream that already runs in software may stay.
    const bool hasRoom =
        limits == SmLimits::Relaxed
            ? used <= Relax(CpuLimit)
            : used <= CpuLimit && (isCounted || !IsOverloadedByOneMore(used, load.DecoderCount, CpuLimit));
    candidates.Offer({SmDecoderKind::Software, id, load.DecoderCount}, hasRoom);
}

std::string CmDecodingHardwareLoadBalancer::GetAssignedDeviceName(const SmLoadBalancingInfo& record) const {
    const CmScopedCriticalSectionLock lock(mLock);
    switch (record.decoderKind) {
        case SmDecoderKind::Software:
            // The software device is given an id but no name, so the id stands in for it.
            return mSoftware.GetId();
        case SmDecoderKind::Intel:
            return mIntel.GetName();
        case SmDecoderKind::Nvidia:
            return mNvidia ? mNvidia->GetDeviceName(record.deviceId) : "Unknown";
        default:
            return {};
    }
}

std::uint32_t CmDecodingHardwareLoadBalancer::GetStreamCount() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mStreamCount;
}

void CmDecodingHardwareLoadBalancer::ReportFailure(const std::string& deviceId, SmDecodingCodec codec) {
    const CmScopedCriticalSectionLock lock(mLock);
    // A new pair starts at zero, so the fifth failure blacklists the device for that codec alone.
    // Further failures go on counting and write the line again.
    if (++mFailures[{deviceId, codec}] >= BlacklistFailures)
        NmThread::WriteDebugLine("Device is blacklisted: " + Describe(deviceId, codec));
}

bool CmDecodingHardwareLoadBalancer::IsBlacklisted(const std::string& deviceId, SmDecodingCodec codec) const {
    // GatherNvidia gets here with the lock already held. Intel and software devices are not
    // checked against this list.
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mFailures.find({deviceId, codec});
    return found != mFailures.end() && found->second >= BlacklistFailures;
}

void CmDecodingHardwareLoadBalancer::RemoveFromBlacklist(const std::string& deviceId, SmDecodingCodec codec) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Takes the entry out and keeps its count for the message. This also clears counts below the
    // limit, and a pair without failures is ignored.
    if (const auto removed = mFailures.extract({deviceId, codec}))
        NmThread::WriteDebugLine("Device is removed from blacklisted devices: " + Describe(deviceId, codec) +
                                 "; count=" + std::to_string(removed.mapped()));
}

std::string CmDecodingLoadBalancerHelper::IntializeLoadBalancing(
    const NmMediaProcessing::SmVideoDecoderConfiguration& configuration, SmLoadBalancingInfo& record,
    SmFallbackPolicy& fallbackPolicy) {
    CmDecodingHardwareLoadBalancer& balancer = CmDecodingHardwareLoadBalancer::GetInstance();
    // Stored before the switch, so a caller that catches one of the exceptions below can still
    // read which policy caused it.
    fallbackPolicy = balancer.Register(configuration, record);
    switch (fallbackPolicy) {
        case SmFallbackPolicy::None:
            return balancer.GetAssignedDeviceName(record);
        case SmFallbackPolicy::Fallthrough:
            NM_THROW(NmError::CmSystemError, "Graphic card should Fallthrough");
        case SmFallbackPolicy::GoBackToOriginal:
            NM_THROW(NmError::CmSystemError, "Graphic card should GoBackToOriginal");
        default:
            NM_THROW(NmError::CmSystemError, "Graphic card should RetrySameDecoder");
    }
}

bool CmDecodingLoadBalancerHelper::CheckDecoderSwitch(SmLoadBalancingInfo& record,
                                                      NmMediaProcessing::SmVideoDecodingResult& result) {
    if (!record.registered) return false;
    const SmFallbackPolicy policy = CmDecodingHardwareLoadBalancer::GetInstance().Reevaluate(record);
    // Overwrites only with a real request to switch. A policy that the decoder itself put into the
    // result survives and makes this return true as well.
    if (policy != SmFallbackPolicy::None) result.fallbackPolicy = policy;
    return result.fallbackPolicy != SmFallbackPolicy::None;
}

void CmDecodingLoadBalancerHelper::ReleaseLoadBalancing(SmLoadBalancingInfo& record) {
    // Tested first so that a record that was never registered does not cause the balancer to be
    // created. Release tests again under the lock.
    if (record.registered) CmDecodingHardwareLoadBalancer::GetInstance().Release(record);
}

}  // namespace NmDecodingHardwareLoadBalancer
