// The program's own registry.

#include "platform/linux/linux_layer.h"
#include "platform/windows/registry_key.h"
#include "platform/windows/registry_settings.h"
#include "support/temporary_folder.h"

namespace {

using Common::WString;
namespace RegRoot = Fdisk::RegRoot;

TEST(OwnRegistry, KeepsWhatIsWrittenToIt) {
  const TemporaryFolder folder;
  setenv("SALVADEX_TEST", "there", 1);
  {
    LinuxLayer layer(folder.path());
    // Declared after the layer, so it is destroyed before the layer that it refers to.
    const Windows::LayerNT::Replace guard(layer);
    const Windows::Registry settings(RegRoot::machine, u"Software\\Test");
    // A missing value gives the default, and asking for it must not create the key or a file.
    EXPECT_EQ(settings.getString(u"Help", u"Path", u"none"), u"none");
    EXPECT_TRUE(std::filesystem::is_empty(folder.path())) << "reading made files";

    EXPECT_TRUE(settings.setString(u"Help", u"Path", u"%SALVADEX_TEST%/help"));
    // This goes to the root for classes, and is looked for below under the machine's
    // SOFTWARE\\Classes.
    EXPECT_TRUE(Fdisk::openLiveRegistryKey(RegRoot::classes, u".x", false)->value(u"n")->set({"DW", Fdisk::ULong(5)}));
    EXPECT_TRUE(Fdisk::openLiveRegistryKey(RegRoot::user, u"", false));
  }
  // A second layer on the same folder knows only what the first one left in its files.
  LinuxLayer layer(folder.path());
  const Windows::LayerNT::Replace guard(layer);
  // Finds the value by another split of the path and in other case. The name between the percent
  // signs is replaced on reading, which gives there/help.
  EXPECT_EQ(Windows::Registry(RegRoot::machine, u"").getString(u"SOFTWARE\\test\\help", u"path"), u"there/help");
  EXPECT_EQ(Windows::Registry(RegRoot::machine, u"SOFTWARE\\Classes").getUInt(u".X", u"n", 1), 5u);
  EXPECT_EQ(Windows::Registry(RegRoot::machine, u"SOFTWARE\\Classes").getUInt(u".X", u"m", 1), 1u);
  const auto machine = Processor::openRegistryRoot(Processor::machineRegistry);
  // Read this way, the text comes back as it was stored, with the name still in it.
  EXPECT_EQ(machine->openKey(u"Software\\Test")->openKey(u"Help")->getValue(u"Path").text()->toWString(),
            u"%SALVADEX_TEST%/help");
  EXPECT_FALSE(machine->openKey(u"Software\\Missing"));

  // What only Windows has.
  EXPECT_FALSE(Fdisk::openLiveRegistryKey(RegRoot::machine, u"BCD00000000", false));
  // The key was written above, but this function doesn't find it, unlike openLiveRegistryKey.
  EXPECT_FALSE(Fdisk::openRegistryKey(RegRoot::machine, u"software"));
}

TEST(OwnRegistry, HasOneWriterAtATime) {
  const TemporaryFolder folder;
  LinuxLayer first(folder.path()), second(folder.path());
  // This key stays open to the end of the test, which keeps the first layer the writer.
  const auto key = first.openRegistryKey(RegRoot::user, u"A", false);
  ASSERT_TRUE(key);
  // The same layer may open more keys for writing. This also makes the key B that the second layer
  // reads below.
  EXPECT_TRUE(first.openRegistryKey(RegRoot::user, u"B", false));
  // Another layer on the same folder is refused even for a different key, so the limit holds for
  // the whole registry and not for a key.
  EXPECT_FALSE(second.openRegistryKey(RegRoot::user, u"C", false));
  EXPECT_TRUE(second.openRegistryKey(RegRoot::user, u"B", true));
}

}  // namespace
