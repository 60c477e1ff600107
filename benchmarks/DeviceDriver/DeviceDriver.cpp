// GetLiveData on a driver that has a block ready. Large blocks are compared with calling the driver and copying the
// block, small ones with GStreamer's way from appsrc to appsink, also with one copy.
#include <dlfcn.h>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>

#include <cstring>
#include <filesystem>

#include "DeviceInterface/Driver/DeviceDriver.h"
#include "Toolkits/DeviceDriver/DeviceDriverSourceToolkit.h"
#include "benchmarks/Compare.h"

using namespace NmMeasure;

namespace {

constexpr int SmallBlock = 1024;

// Measures one driver with one block size. The pipeline is used only when the block is no larger
// than SmallBlock.
void Measure(const std::string& way, int size, GstAppSrc* appSource, GstAppSink* appSink) {
    // The drivers are expected beside the executable, for example as prepared-event.so.
    const std::string file =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / ("prepared-" + way + ".so");
    // The device index carries the block size, which the prepared driver returns as the number of
    // bytes.
    NmToolkit::CmDeviceDriverSourceToolkit source(
        "<toolkit><config><driver_file_name>" + file +
        "</driver_file_name><device_address>a</device_address>"
        "<device_password/><media_type>VIDEO</media_type><feature_set> </feature_set><device_index>" +
        std::to_string(size) + "</device_index></config></toolkit>");
    source.ConnectSimple(0);
    source.StartLiveStream({});
    const auto ours = Repeat([&] {
        NmToolkit::ImData* data = nullptr;
        source.GetLiveData(data, -1);
        delete data;
    });

    void* const driver = dlopen(file.c_str(), RTLD_NOW);
    const auto fetch = reinterpret_cast<decltype(&GetMediaDataBlock)>(dlsym(driver, "GetMediaDataBlock"));
    const auto giveBack = reinterpret_cast<decltype(&DeleteBuffer)>(dlsym(driver, "DeleteBuffer"));
    // Wraps use in a fetch and a return of the block. The inner lambda runs after this call has
    // ended, so it holds use by value.
    const auto withBlock = [&](auto use) {
        return Repeat([&, use] {
            std::uint8_t* block = nullptr;
            const auto bytes = static_cast<std::size_t>(fetch("a", 0, size, 0, &block));
            use(block, bytes);
            giveBack(block);
        });
    };
    const std::string name = "GetLiveData, " + way + ", " + std::to_string(size / 1024) + " KiB";
    if (size > SmallBlock) {
        Compare(name.c_str(), Times, ours, "direct call and copy", withBlock([](const void* block, std::size_t bytes) {
                    // Leaves the memory uninitialized, so that only the copy is counted and not a
                    // filling with zeros.
                    const auto copy = std::make_unique_for_overwrite<std::uint8_t[]>(bytes);
                    Keep(std::memcpy(copy.get(), block, bytes));
                }));
    } else {
        // A whole batch is under way at once, so that GStreamer's thread need not be woken for each buffer.
        const auto push = withBlock([&](const void* block, std::size_t bytes) {
            // gst_buffer_new_memdup makes the one copy, and the push hands the buffer over to
            // appsrc.
            gst_app_src_push_buffer(appSource, gst_buffer_new_memdup(block, bytes));
        });
        // Waits for a sample if none is there yet. Push and pull repeat equally often, so the
        // queue is empty again after each batch.
        const auto pull = Repeat([&] { gst_sample_unref(gst_app_sink_pull_sample(appSink)); });
        Compare(name.c_str(), Times, ours, "appsrc to appsink", [&] { push(), pull(); });
    }
    dlclose(driver);
}

}  // namespace

int main() {
    gst_init(nullptr, nullptr);
    // With max-bytes=0 appsrc sets no limit in bytes on its queue, so a whole batch fits. With
    // sync=false appsink hands out samples at once instead of waiting for their time on the clock.
    GstElement* const pipeline = gst_parse_launch("appsrc name=in max-bytes=0 ! appsink name=out sync=false", nullptr);
    auto* const appSource = GST_APP_SRC(gst_bin_get_by_name(GST_BIN(pipeline), "in"));
    auto* const appSink = GST_APP_SINK(gst_bin_get_by_name(GST_BIN(pipeline), "out"));
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    // The largest size, 1 MiB, is all that the prepared driver's buffer holds.
    for (const char* way : {"waiting", "event"})
        for (const int size : {SmallBlock, 64 * 1024, 1024 * 1024}) Measure(way, size, appSource, appSink);
    gst_element_set_state(pipeline, GST_STATE_NULL);
}
