#include "boot/grub/loader_detection.h"

#include "boot/files/files.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub2/embedded_grub_activator.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/legacy/legacy_factories.h"
#include "boot/grub/uefi/grub2_uefi_image.h"
#include "boot/grub/uefi/uefi_loaders.h"
#include "resizer/fs_type.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;

constexpr const char16_t *grubMenu = u"grub.conf", *eliloMenu = u"elilo.conf";
constexpr struct {
  const char16_t *loader, *menu;
} uefiLoaderFiles[] = {
    {u"grubx64.efi", grubMenu}, {u"grub.efi", grubMenu}, {u"elilo.efi", eliloMenu}, {u"grubia32.efi", grubMenu}};

template <class Detect>
LoaderPtr keepFailure(Error* cause, Detect detect) {
  try {
    return detect();
  } catch (const Error& error) {
    if (cause) *cause = grubError(Text::loaderNotDetected).setCause(error);
    return nullptr;
  }
}

std::optional<WString> findPathFromRoot(const PartitionPtr& partition, i_dir& directory) {
  const auto root = partition->openRootDirectory();
  if (!root || root->relation(&directory) == i_dir::unrelated) return std::nullopt;
  const Common::WStringView path = directory.path(), rootPath = root->path();
  return path.starts_with(rootPath) ? std::optional(WString(path.substr(rootPath.size()))) : std::nullopt;
}

bool isGrub2Image(const PartitionPtr& esp, const WString& path) {
  try {
    Grub2::Grub2UefiImage::create(esp, path);
    return true;
  } catch (const Error&) {
    return false;
  }
}

LoaderPtr makeUefiLoader(const LayoutPtr& layout, const PartitionPtr& esp, const UefiLoaderFile& file) {
  if (file.kind == UefiLoaderFile::grub2)
    return std::make_shared<Grub2::Grub2UefiLoader>(layout, esp, file.loaderPath());
  if (file.kind == UefiLoaderFile::elilo)
    return std::make_shared<Lilo::ELiloUefiLoader>(layout, esp, file.configPath());
  return std::make_shared<Grub1::Grub1UefiLoader>(layout, esp, file.configPath());
}

}  // namespace

LoaderPtr detectLegacyGrubLoader(const LayoutPtr& layout, Error* cause) {
  if (!layout || !layout->simpleDisk() || layout->simpleDisk()->sectorSize() != biosSectorSize) return nullptr;
  return keepFailure(cause, [&] {
    const std::string sector = readBootSector(*layout->simpleDisk());
    if (isGrubLegacyStage1(sector)) return createLegacyGrubLoader(sector, layout);
    return isGrub2BootImage(sector) ? createEmbeddedGrubLoader(sector, layout) : nullptr;
  });
}

ActivatorPtr detectLegacyGrubActivator(const LayoutPtr& layout) {
  if (!layout->simpleDisk()) return nullptr;
  if (layout->simpleDisk()->sectorSize() != biosSectorSize) throw grubError(Text::loaderSectorSizeUnknown);
  const std::string sector = readBootSector(*layout->simpleDisk());
  if (isGrubLegacyStage1(sector)) return createLegacyGrubActivator(sector, layout);
  return isGrub2BootImage(sector) ? createEmbeddedGrubActivator(sector, layout) : nullptr;
}

std::optional<UefiLoaderFile> findUefiLoaderFile(const PartitionPtr& esp, i_dir& directory) {
  const auto path = findPathFromRoot(esp, directory);
  if (!path) return std::nullopt;
  for (const auto& names : uefiLoaderFiles) {
    if (!canOpenFile(directory, names.loader)) continue;
    UefiLoaderFile file{*path, names.loader, names.menu, UefiLoaderFile::elilo};
    if (names.menu == grubMenu)
      file.kind = canOpenFile(directory, grubMenu) ? UefiLoaderFile::grubLegacy : UefiLoaderFile::grub2;
    return file;
  }
  // On a disk that travels, GRUB is installed under the name that any firmware starts.
  const UefiLoaderFile fallback{*path, u"bootx64.efi", grubMenu};
  return isGrub2Image(esp, fallback.loaderPath()) ? std::optional(fallback) : std::nullopt;
}

LoaderPtr detectUefiLoader(const LayoutPtr& layout, const PartitionPtr& esp, i_dir& directory, Error* cause) {
  return keepFailure(cause, [&] {
    const auto file = findUefiLoaderFile(esp, directory);
    const LoaderPtr loader = file ? makeUefiLoader(layout, esp, *file) : nullptr;
    if (loader) {
      traceMessage2(loader->hasConfigPartition() ? Text::uefiLoaderFound : Text::uefiLoaderWithoutMenu, loader->disk(),
                    loader->configPartition());
    }
    return loader;
  });
}

ActivatorPtr detectUefiActivator(const LayoutPtr& layout, const PartitionPtr& esp, i_dir& directory) {
  const auto file = findUefiLoaderFile(esp, directory);
  if (!file) return nullptr;
  if (file->kind == UefiLoaderFile::grub2) return makeGrub2UefiActivator(layout, esp, file->loaderPath());
  const auto make = file->kind == UefiLoaderFile::elilo ? makeELiloUefiActivator : makeGrub1UefiActivator;
  return make(layout, esp, file->configPath());
}

std::vector<std::unique_ptr<rio_dir>> openLoaderDirectories(i_dir& efiDirectory) {
  std::vector<std::unique_ptr<rio_dir>> directories;
  for (auto entry = efiDirectory.list(); entry && !entry->hasError(); entry->next()) {
    const WString name = entry->name();
    if (entry->type() != EntryKind::directory || name == u"." || name == u"..") continue;
    if (auto directory = efiDirectory.openDir(name.c_str())) directories.push_back(std::move(directory));
  }
  return directories;
}

std::vector<UefiLoaderFile> findUefiLoaderFiles(const PartitionPtr& partition) {
  const std::uint32_t type = partition->getFileSystemType();
  const bool isFat = type == resizer::FSType::fat16 || type == resizer::FSType::fat32;
  const auto root = isFat ? partition->openRootDirectory() : nullptr;
  const auto efi = root ? openSubdirectory(*root, u"EFI") : nullptr;
  if (!efi) return {};
  std::vector<UefiLoaderFile> files;
  for (const auto& directory : openLoaderDirectories(*efi)) {
    if (auto file = findUefiLoaderFile(partition, *directory)) files.push_back(std::move(*file));
  }
  return files;
}

}  // namespace kel
