#include "Toolkits/Export/Source/ExportSource.h"

#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <atomic>

#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

NmToolkit::ImToolkit* CreateInstance(const char* description) { return NmTesting::CreateScriptedSource(description); }
void DeleteInstance(NmToolkit::ImToolkit* toolkit) { delete toolkit; }

namespace {

using namespace NmTesting;
using namespace NmToolkit;

TEST(ExportSource, RepeatsTheBreakUntilAConnectEnds) {
    CmSourceScript camera;
    CmExportSourceFactory sources;
    // The hook delays the Connect until the first Breaks have arrived, so that it discards them.
    camera.Hang(SmCall::Connect);
    std::atomic<bool> cancelled = false;
    camera.OnCall([&](SmCall call) {
        if (call != SmCall::Connect) return;
        cancelled = true;
        camera.AwaitCalls(SmCall::Break, 2);
    });
    {
        CmExportSource source(sources, camera.GetDescription());
        EXPECT_FALSE(source.Connect({}, [&] { return cancelled.load(); }));
    }
    EXPECT_EQ(camera.CountToolkits(), 0);
}

TEST(ExportSource, ConnectsAgainAfterAStrayBreakButNotAfterAnError) {
    CmSourceScript camera;
    CmExportSourceFactory sources;
    const auto connect = [&] {
        return CmExportSource(sources, camera.GetDescription()).Connect({}, [] { return false; });
    };
    camera.Fail(SmCall::Connect, {.times = 1}, std::make_exception_ptr(CmBreakError<ImBreakError::Requested>()));
    EXPECT_TRUE(connect());
    camera.Fail(SmCall::Connect, {.times = 1});
    EXPECT_THROW(connect(), ImNotConnectedError);
}

TEST(ExportSource, IsNotOpenForALiveSource) {
    CmSourceScript camera(SmSourceKind::Live);
    CmExportSourceFactory sources;
    const CmExportSource source(sources, camera.GetDescription());
    EXPECT_FALSE(source.IsOpen());
    EXPECT_EQ(camera.CountToolkits(), 0);
}

}  // namespace
