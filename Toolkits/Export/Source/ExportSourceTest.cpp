/*
 * Tests the export source against a scripted camera, which can hang, fail or refuse on demand and
 * which counts its calls and living toolkits. The two global functions below turn a description
 * into such a scripted source and delete it again. The tests cover cancelling and repeating a
 * Connect, passing on updates, finding the right group of pictures and rejecting a source that
 * cannot play back.
 */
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
        // Cancelling from inside the call makes sure that the Connect has begun. A source that
        // sent just one Break would wait here for the second.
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
    // The failure is limited to one call, so a wrong second attempt would succeed and the missing
    // exception would show it.
    camera.Fail(SmCall::Connect, {.times = 1});
    EXPECT_THROW(connect(), ImNotConnectedError);
}

TEST(ExportSource, GetsAllUpdatesThatItDoesNotRefuse) {
    CmSourceScript camera;
    CmExportSourceFactory sources;
    // Both settings belong to one update, so the refusal of the mask also keeps the rate out of
    // the expected list.
    sources.Update({{"mask", camera.RefusedValue}, {"rate", "refused with the mask"}});
    sources.Update({{"token", "first"}});
    for (const char* token : {"second", "third"}) {
        CmExportSource source(sources, camera.GetDescription());
        ASSERT_TRUE(source.Connect({}, [] { return false; }));
        sources.Update({{"token", token}});
        EXPECT_FALSE(source.MoveNext());
    }
    // The first source gets "first" when it connects and "second" when it moves. The other one
    // starts with "second", since the newer token has replaced the older, and gets "third" when it
    // moves.
    EXPECT_EQ(camera.GetConfigurationUpdates(),
              (ConfigurationList{{"token", "first"}, {"token", "second"}, {"token", "second"}, {"token", "third"}}));
}

TEST(ExportSource, MovesToTheGroupThatHoldsThePictureAtTheTime) {
    CmSourceScript camera;
    // The pictures are 40 ms apart, so the groups cover 1000 to 1160 and 1200 to 1360.
    camera.AddRecords(MakeVideoClip({.pictures = 10, .groupLength = 5, .beginTime = 1000}));
    CmExportSourceFactory sources;
    CmExportSource source(sources, camera.GetDescription());
    ASSERT_TRUE(source.Connect({}, [] { return false; }));
    constexpr std::int64_t None = -1;
    const struct {
        const char* name;
        std::int64_t time, group;
    } cases[] = {{"before the first group", 0, 1000},     {"inside a group", 1100, 1000},
                 {"last picture of a group", 1160, 1000}, {"just after a group", 1161, 1200},
                 {"last picture of all", 1360, 1200},     {"after the last picture", 1361, None}};
    for (const auto& c : cases)
        EXPECT_EQ(source.MoveTo(c.time, c.time) ? source.GetData()->GetBeginTimeStamp() : None, c.group) << c.name;
}

TEST(ExportSource, IsNotOpenForALiveSource) {
    CmSourceScript camera(SmSourceKind::Live);
    CmExportSourceFactory sources;
    const CmExportSource source(sources, camera.GetDescription());
    EXPECT_FALSE(source.IsOpen());
    // The count is 0 while the source object still exists, because the factory deletes an
    // unsuitable toolkit at once.
    EXPECT_EQ(camera.CountToolkits(), 0);
}

}  // namespace
