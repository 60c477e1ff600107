#include "Primitives/Library/Library.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "Testing/Errors.h"
#include "Testing/TemporaryFolder.h"

using namespace NmLibrary;
using NmTesting::CodeOf;

namespace {

// The plugin is built in the folder of this program.
const std::string plugin = std::filesystem::read_symlink("/proc/self/exe").parent_path() / PLUGIN;

bool IsLoaded() {
    void* const module = ::dlopen(plugin.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (module != nullptr) ::dlclose(module);
    return module != nullptr;
}

}  // namespace

TEST(Library, FindsFunctionsWhileItIsLoaded) {
    CmLibrary library(true);
    EXPECT_EQ(library.GetName(), "");
    EXPECT_EQ(CodeOf<CmLibraryError>([&] { library.LookupFunctionPointer("Answer"); }), CmLibraryError::NotLoaded);
    library.Unload();
    library.Load(plugin);
    EXPECT_EQ(library.GetName(), "Plugin.test");
    const auto answer = reinterpret_cast<int (*)()>(library.LookupFunctionPointer("Answer"));
    ASSERT_NE(answer, nullptr);
    EXPECT_EQ(answer(), 42);
    EXPECT_EQ(library.LookupFunctionPointer("answer"), nullptr);
    EXPECT_EQ(library.LookupFunctionPointer("atoi"), nullptr);  // A function of a dependency.
    library.Unload();
    EXPECT_FALSE(IsLoaded());
    EXPECT_EQ(library.GetName(), "Plugin.test");
}

TEST(Library, FailedLoadLeavesNothingLoadedAndSaysWhy) {
    const NmTesting::CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "bad.so", "no library");
    std::filesystem::copy_file(plugin, folder / "cut.so");
    std::filesystem::resize_file(folder / "cut.so", 3000);
    for (const std::string& path : {folder / "bad.so", folder / "cut.so", folder / "missing.so", std::string()}) {
        CmLibrary library(true);
        library.LoadEx(plugin);
        EXPECT_EQ(CodeOf<CmLibraryError>([&] { library.LoadEx(path); }), CmLibraryError::Load) << path;
        EXPECT_FALSE(IsLoaded());
        EXPECT_EQ(library.GetName(), "Plugin.test");
    }
    try {
        CmLibrary(true).Load(folder / "bad.so");
        ADD_FAILURE();
    } catch (const CmLibraryError& error) {
        EXPECT_NE(error.GetDescription().find("LoadLibrary failed! " + folder / "bad.so"), std::string::npos)
            << error.GetDescription();
    }
}

TEST(Library, StaysLoadedWhenItIsToldTo) {
    { CmLibrary(true).Load(plugin); }
    EXPECT_FALSE(IsLoaded());
    { CmLibrary(false).Load(plugin); }
    void* const module = ::dlopen(plugin.c_str(), RTLD_NOW | RTLD_NOLOAD);
    ASSERT_NE(module, nullptr);
    for (int uses = 2; uses > 0; --uses) ::dlclose(module);  // The other tests expect it to be unloaded.
}
