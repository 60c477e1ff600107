// Nobody knows what a disk holds that is away, so every export has to say that it lacks it.
#include <Ostrakit/PropertyKeys.h>
#include <gtest/gtest.h>

#include <memory>

#include "Host.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Storage/Export/StorageExportToolkit.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;

TEST(MissingDisk, IsNamedByEveryExport) {
    const CmTestServer server;
    CmTestRecording(server, "gate").Add(MakeVideoClip({.width = 64, .height = 48}));
    const CmTemporaryFolder folder;
    WriteText(folder / "file", "");
    const std::string disk = folder / "file/disk";  // It can't be created there.
    CmStorageConnection connection(server.GetServer());
    for (const bool isAway : {false, true}) {
        if (isAway)
            connection.AddBank({.path = disk,
                                .alternateId = {},
                                .password = {},
                                .value = NmDatabase::SmBankValue::KeepTrying,
                                .openInBackground = true});
        const struct {
            const char* provider;
            ImToolkit* (*create)(const std::string& description);
            std::string settings;
        } exports[] = {
            {"mkv", CreateMKVExportToolkit, "<file>" + folder / "film.mkv" + "</file>"},
            {"qvsi", CreateQVStillImageExportToolkit,
             "<codec_name>bitmap</codec_name><directory>" + folder / "images" + "</directory>"},
            {"qvks", CreateQVKStorageExportToolkit,
             "<bank_path>" + folder / (isAway ? "away" : "whole") + "</bank_path><table><name>gate</name></table>"}};
        for (const auto& [provider, create, settings] : exports) {
            const std::unique_ptr<ImToolkit> toolkit(
                create(DescribeExport(provider, NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + settings +
                                                    DescribeTrack(server.DescribeSource("<name>gate</name>")))));
            ImData* data = nullptr;
            EXPECT_EQ(dynamic_cast<ImExportToolkit&>(*toolkit).Export(data, nullptr), StatusSuccess) << provider;
            const std::unique_ptr<ImData> result(data);
            EXPECT_EQ(result ? ValueOf<ImStringProperty>(*result, PropertyKeys::BanksMissing).value_or("") : "",
                      isAway ? disk : "")
                << provider;
        }
    }
}

}  // namespace
}  // namespace NmToolkit
