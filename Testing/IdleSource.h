// Base classes for small sources that only deliver data: every other call succeeds and does nothing. To script failures
// or delays, use RecordedSource.h instead.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>
#include <set>
#include <string>

namespace NmTesting {

template <class Interface>
class CmIdleSource : public Interface {
public:
    void Break() override {}
    void Connect(const std::set<std::string>&, std::set<std::string>&, std::uint64_t) override {}
    void ConnectSimple(std::uint64_t) override {}
    void Disconnect() override {}
    void UpdateConfigurationList(const NmToolkit::ConfigurationList&) override {}
    void UpdateConfiguration(const std::string&, const std::string&) override {}
};

class CmIdleLiveSource : public CmIdleSource<NmToolkit::ImLiveSourceToolkit> {
public:
    void StartLiveStream(std::shared_ptr<NmToolkit::ImLiveStreamSelection>) override {}
    void UpdateLiveStreamSelection(std::shared_ptr<NmToolkit::ImLiveStreamSelection>) override {}
    void StopLiveStream() override {}
};

}  // namespace NmTesting
