/*
 * Looks for a loader on the first of three FAT partitions, then uses the place where it was found
 * to open the file on each of them.
 */
#include "boot/starting/loader_file.h"

#include <gtest/gtest.h>

#include "boot/boot_errors.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/installed_disk.h"
#include "engine/api_support.h"

TEST(LoaderFile, IsNotedAsItsFolderIsSpelledAndOpenedAgain) {
  InstalledDisk disk("label: dos\n,4M,1\n,4M,1\n,4M,1\n");
  disk.fillFat(1, {{"Trellick/qldr.bin", "loader"}});
  disk.fillFat(2, {{"Trellick/other.bin", "no loader"}});
  disk.fillFat(3, {});
  const Recovery engine(disk.path());
  const auto partitions = kel::partitionsOf(*kel::makeEngineWorkspace()->getCurrentComputer());

  const kel::LoaderFileLocation location = kel::findLoaderFileOn(partitions.at(0));
  EXPECT_EQ(location.directory, u"Trellick");
  EXPECT_EQ(location.file, u"qldr.bin");
  EXPECT_FALSE(kel::findLoaderFileOn(partitions.at(1)).partition);

  // The place from the first partition is tried on all three: the second has the folder without
  // the file, the third not even the folder, and each gives its own error.
  const std::uint32_t codes[] = {0, kel::BootError::fileMissing, kel::BootError::notOpened};
  for (std::size_t i = 0; i < std::size(codes); ++i) {
    std::unique_ptr<rio_dir> directory;
    std::unique_ptr<rio_file> file;
    EXPECT_EQ(kel::openLoaderFile(partitions.at(i), location, directory, file).code(), codes[i]);
  }
}
