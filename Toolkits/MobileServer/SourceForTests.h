// What the tests of the mobile-server source share.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/SourceCalls.h"
#include "Testing/TestAuthority.h"
#include "Toolkits/MobileServer/MobileServerSourceToolkit.h"
#include "Toolkits/MobileServerClient/FarewellsForTests.h"

namespace NmToolkit {

using Source = CmMobileServerSourceToolkit;

// Four records of two pictures at 1000, 2000, 3000 and 4000, in the sequences 1, 1, 2 and 3.
inline NmTesting::SmMobileOptions WithRecords(NmTesting::SmMobileOptions options = {}) {
    using NmTesting::MakeFakeVideoPacket;
    for (const std::int64_t time : {1000, 2000, 3000, 4000})
        options.records.push_back({time,
                                   {MakeFakeVideoPacket(time, time), MakeFakeVideoPacket(time + 100, time)},
                                   std::max<std::int64_t>(time / 1000 - 1, 1)});
    return options;
}

// Returns the certificate for a stand-in, which is empty for a plain one.
inline std::string CertificateIf(bool isSecure) {
    return isSecure ? NmTesting::TrustedAuthority().Issue({.names = {"localhost"}}) : "";
}

inline void Stall(const NmTesting::SmMobileRequest&, const std::string&, NmTesting::ImMobilePeer& peer) {
    peer.Stall();
}

}  // namespace NmToolkit
