// The entries of a menu: which lines make one, and how they are changed.
#include <gmock/gmock.h>

#include "boot/linux_menus/linux_boot.h"
#include "text_file.h"

using namespace RestoreAnywhere;

namespace {

// The order of the members matters: boot is made from text, and entries from boot. Saving writes
// back into text, which is why saved() can return it.
struct Menu {
  explicit Menu(std::string contents) : text(std::move(contents)) {}
  const std::string& saved() {
    EXPECT_EQ(boot->save().code(), 0u);
    return text;
  }

  std::string text;
  std::unique_ptr<LinuxBoot> boot = LinuxBoot::create(TextFile::of(text));
  std::vector<BootEntryPtr> entries = kel::all(boot->bootEntries());
};

// Both numbers count from zero, so place(0, 9) is the tenth partition of the first disk.
Location place(std::uint32_t disk, std::uint32_t partition) { return {disk, partition, 0, Location::bios}; }

TEST(BootEntries, TheirPartsAreFoundAndListingChangesNothing) {
  // The second text lists kernel, initrd, place, search, root= and resume=, with a blank between
  // them, so a missing part shows as two blanks. GRUB 2 counts partitions from one: 'hd0,msdos5'
  // is found as (hd0,4). An empty text means that the lines make no entry, as with a chainloader
  // or a kernel without options.
  const std::pair<const char*, const char*> cases[] = {
      {"title L\nroot (hd0,4)\nkernel /k ro root=/dev/sda5 resume=/dev/sda2\ninitrd /i",
       "k i (hd0,4)  /dev/sda5 /dev/sda2"},
      {"title L\nroot (hd0,0)\n\nkernel (hd0,1)/k root=R", "k  (hd0,1)  R "},
      {"title Xen\nroot (hd0,0)\nkernel /xen.gz\nmodule /k root=R\nmodule /i", "k i (hd0,0)  R "},
      {"menuentry 'L' {\nset root='hd0,msdos5' # why\nlinux16 /k root=R\n}", "k  (hd0,4)  R "},
      {"menuentry 'Xen' {\nset root='hd0,gpt5'\nmultiboot2 /xen.gz placeholder ${x}\n"
       "module2 /k placeholder root=R ro\nmodule2 --nounzip /i\n}",
       "k i (hd0,4)  R "},
      {"set root=(hd1,2)\nmenuentry 'L' {\nlinux /k root=R\n}", "k  (hd1,1)  R "},
      {"menuentry 'L' {\nset root=$x\nsearch --fs-uuid --set=root --hint hd0,gpt5 12-34\nlinux /k root=R\n}",
       "k  - UUID=12-34 R "},
      {"root=/dev/sda1\nimage=k\nlabel=l\nappend=\"quiet resume=S\"", "k  -  /dev/sda1 S"},
      {"title No options\nroot (hd0,0)\nkernel /k", ""},
      {"title Floppy\nroot (fd0)\nkernel /k ro", ""},
      {"title Windows\nrootnoverify (hd0,0)\nchainloader +1", ""},
      {"image=k\nlabel=no root", ""},
  };
  for (const auto& [text, parts] : cases) {
    Menu menu(text);
    std::string found;
    for (const BootEntryPtr& entry : menu.entries) {
      const Location root = entry->rootLocation();
      // A default Location stands for a place that isn't known, as where a variable or a search
      // sets the root.
      found += entry->kernelPath() + ' ' + entry->initrdPath() + ' ' +
               (root == Location() ? "-" : locationGrubDeviceText(root)) + ' ' + entry->rootSearch() + ' ' +
               entry->rootParameter() + ' ' + entry->resumeParameter();
    }
    EXPECT_EQ(found, parts) << text;
    EXPECT_FALSE(menu.boot->isChanged()) << text;
  }
}

TEST(BootEntries, APlaceKeepsItsSpellingWithinItsDisk) {
  Location onGpt = place(0, 9);
  onGpt.scheme = kel::Scheme::gpt;
  // The spelling stays as far as it is still true. Partition 9 becomes msdos10, but on a GPT the
  // msdos would be wrong and only 10 is written; another disk gets a new (hd1,3) without the old
  // quotes or label.
  const std::tuple<const char*, Location, const char*> cases[] = {
      {"\tset root='hd0,msdos5'", place(0, 9), "\tset root='hd0,msdos10'"},
      {"\tset root='hd0,msdos5'", onGpt, "\tset root='hd0,10'"},
      {"set root=(/dev/sda,gpt1)", place(Location::loadersDisk, 1), "set root=(/dev/sda,gpt2)"},
      {"set root=hd0,1", place(1, 2), "set root=(hd1,3)"},
      {"set root=(md/0)", {1, 0, 0, Location::mdArray}, "set root=(md/1)"},
  };
  const auto around = [](const std::string& line) { return "menuentry 'L' {\n" + line + "\nlinux /k ro\n}\n"; };
  for (const auto& [line, location, now] : cases) {
    Menu menu(around(line));
    menu.entries.at(0)->setRootLocation(location);
    EXPECT_EQ(menu.saved(), around(now));
  }
}

TEST(BootEntries, OptionsAreChangedInPlace) {
  // A removed option takes its dotted forms along, so rd_NO_LVM.vg=x goes too, while xrd_NO_LVM
  // and noresume=S stay because only whole names count. Where root= or resume= is missing, none is
  // added. An append in front of the first image is changed as well, as the entries inherit it.
  const std::pair<const char*, const char*> cases[] = {
      {"title L\nkernel\t/k  rd_NO_LVM root=R  xrd_NO_LVM rd_NO_LVM.vg=x resume=S\n",
       "title L\nkernel\t/k root=new  xrd_NO_LVM resume=swap\n"},
      {"title L\nkernel /k ro\n", "title L\nkernel /k ro\n"},
      {"image=k\n label=l\n root = \"R\" # why\n append = 'noresume=S  resume=S root=R'\n",
       "image=k\n label=l\n root = \"new\" # why\n append = 'noresume=S  resume=swap root=new'\n"},
      {"append='root=R resume=S'\n\nimage=k\n", "append='root=new resume=swap'\n\nimage=k\n"},
      {"image=k\nroot=R\nappend='rd_NO_LVM'", "image=k\nroot=new\nappend=\"\""},
  };
  for (const auto& [text, now] : cases) {
    Menu menu(text);
    BootEntry& entry = *menu.entries.at(0);
    entry.setRootParameter("new");
    entry.setResumeParameter("swap");
    entry.removeParameter("rd_NO_LVM");
    EXPECT_EQ(menu.saved(), now);
  }
}

TEST(BootEntries, TheDeviceOfAPathCanBecomeARootLine) {
  const std::pair<const char*, const char*> cases[] = {
      {"title L\n kernel (hd0,1)/k ro\n", "title L\nroot (hd0,1)\n kernel /k ro\n"},
      {"menuentry 'L' {\n linux (hd0,1)/k ro\n}", "menuentry 'L' {\nset root=(hd0,1)\n linux /k ro\n}"}};
  for (const auto& [text, now] : cases) {
    Grub::ConfigPtr config;
    Grub::Config::loadFromText(text, config);
    auto& entry = dynamic_cast<Grub::MenuEntry&>(**config->begin());
    Grub::CommandPtr root;
    // Command 0 is the title or menuentry line and command 1 the kernel.
    GrubBootEntriesList(GrubLocationParser::create(), {}).attachPathDevice(*entry.commands().at(1), entry, root);
    std::string source;
    config->toSource(source);
    EXPECT_EQ(source, now);
    // The new root line has taken index 1, in front of the kernel, and is handed out through the
    // last argument.
    EXPECT_EQ(root, entry.commands().at(1));
  }
}

// The lone byte E9 isn't valid UTF-8, so the title is read as Latin-1 instead of being refused.
TEST(BootEntries, AnEliloEntryWithoutAValueIsAnError) {
  EXPECT_THROW(Menu("image=k\nlabel=l\nroot=\n"), Common::Error);
  EXPECT_EQ(Menu("image=k\nlabel=caf\xE9\nroot=R\n").entries.at(0)->title(), u"café");
}

}  // namespace
