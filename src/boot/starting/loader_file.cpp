#include "boot/starting/loader_file.h"

#include "boot/boot_errors.h"
#include "boot/files/files.h"
#include "boot/maker_loader/loader_activation.h"
#include "boot/maker_loader/loader_mbr.h"

namespace kel {
namespace {

constexpr const char16_t* loaderDirectoryName = u"trellick";
constexpr const char16_t* loaderFileName = u"qldr.bin";

}  // namespace

std::unique_ptr<rio_dir> openLoaderDirectory(const PartitionPtr& partition, Common::WString& fileName) {
  const auto root = partition->openRootDirectory();
  auto directory = root ? openSubdirectory(*root, loaderDirectoryName) : nullptr;
  if (!directory || !canOpenFile(*directory, loaderFileName)) return nullptr;
  fileName = loaderFileName;
  return directory;
}

LoaderFileLocation findLoaderFileOn(const PartitionPtr& partition) {
  const PartitionId identifier = partition ? partition->getIdentifier() : nullptr;
  Common::WString fileName;
  const auto directory = identifier ? openLoaderDirectory(partition, fileName) : nullptr;
  const auto entry = directory ? directory->selfEntry() : nullptr;
  if (!entry) return {};
  return {identifier, entry->name(), fileName};
}

Common::Error openLoaderFile(const PartitionPtr& partition, const LoaderFileLocation& location,
                             std::unique_ptr<rio_dir>& directory, std::unique_ptr<rio_file>& file) {
  const auto root = partition->openRootDirectory();
  if (!root) return bootError(BootError::notOpened);
  directory = openSubdirectory(*root, location.directory.c_str());
  if (!directory) return bootError(BootError::notOpened);
  file = directory->openReadWrite(location.file.c_str());
  return file ? Common::Error() : bootError(BootError::fileMissing);
}

bool isLoaderActive(const ComputerPtr& computer) {
  try {
    return LoaderActivator::isLoaderActivated(computer, LoaderActivator::PlacementMode::bios);
  } catch (const Common::Error&) {
    return false;
  }
}

LoaderFileLocation findLoaderFile(const ComputerPtr& computer) {
  if (!isLoaderActive(computer)) return {};
  try {
    return findLoaderFileOn(LoaderActivator::findLoaderBootPartition(computer).partition);
  } catch (const Common::Error&) {
    return {};
  }
}

Common::Error recoverLoaderActivation(const ComputerPtr& computer, const PartitionPtr& partition,
                                      const LoaderFileLocation& location) {
  constexpr std::uint32_t mode = LoaderActivator::PlacementMode::bios;
  if (LoaderActivator::isLoaderActivated(computer, mode)) return {};
  std::unique_ptr<rio_dir> directory;
  std::unique_ptr<rio_file> file;
  const Common::Error error = openLoaderFile(partition, location, directory, file);
  if (error.failed()) return error;
  return LoaderActivator::RecoverActivation(computer, *directory, std::move(file), nullptr, mode, false);
}

}  // namespace kel
