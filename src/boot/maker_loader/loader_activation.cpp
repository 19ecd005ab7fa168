#include "boot/maker_loader/loader_activation.h"

#include "boot/files/files.h"
#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/loader_directory.h"
#include "boot/maker_loader/recovery_loader.h"
#include "boot/views/trace.h"
#include "platform/uefi/boot_order.h"

namespace LoaderActivator {
namespace {

using Common::Error;

bool holds(i_dir& directory, const char16_t* name) {
  const auto entry = directory.findByName(name);
  return entry && !entry->hasError();
}

Error notRecovered(const char* why) {
  traceActivation(why);
  return activationError(ActivationError::notRecovered);
}

ActivatorHeader readHeader(rio_file& image) {
  ActivatorHeader header;
  header.init();
  image.seek(0);
  header.read(image);
  if (image.hasError()) {
    traceActivation("Unable to load activator header");
    throw fileError(image);
  }
  if (!header.isValid()) throw notRecovered("Invalid activator header format");
  return header;
}

void recover(const kel::ComputerPtr& computer, i_dir& loaderFolder, std::unique_ptr<rio_file> imageFile,
             std::unique_ptr<ActivationProgress> progress, std::uint32_t mode, bool checkActivated) {
  if (progress) progress->step();
  if (checkActivated) LoaderBootSector().locate(computer);  // throws where there is none
  const ActivatorHeader header = readHeader(*imageFile);

  ActivationTarget target(mode);
  target.bind(computer, &loaderFolder);
  if (progress) progress->step();
  if (header.sectorSize.value() != target.sectorSize)
    throw notRecovered("Unable to recover activation: sector size changed");
  if (header.blockSize.value() != target.blockSize)
    throw notRecovered("Unable to recover activation: block size changed");

  target.imageFile = std::move(imageFile);
  constexpr std::uint32_t activationFlags = 0x40003;
  const std::uint32_t copies = header.hasTwoFileAreas() ? ImageActivator::redundantCopies : 0;
  ImageActivator activator;
  activator.setProgress(std::move(progress));
  activator.begin(target, activationFlags | copies);
  activator.rebuildMaps(header, target);
  activator.repointMbr(target);
}

}  // namespace

/// The first disk tells whether a BIOS starts the loader, not the computer that we run on.
bool isLoaderActivated(const kel::ComputerPtr& computer, std::uint32_t mode) {
  constexpr std::uint32_t highestMode = 2;
  if (mode > highestMode) return false;
  const auto directory = createLoaderDir(computer);
  if (!directory) return false;
  const auto first = directory->list();
  if (!first && Uefi::isFirmwareBootOrderReadable()) return isRecoveryLoaderPresentUefi(computer);

  if (mode == PlacementMode::bios) return holds(*directory, u"qkv.dat");
  for (const char16_t* name : {u"kernel.dat", u"bootmenu.exe", u"mouse.com"}) {
    if (!holds(*directory, name)) return false;
  }
  return !holds(*directory, u"not_serv.dat");
}

Error RecoverActivation(const kel::ComputerPtr& computer, i_dir& loaderFolder, std::unique_ptr<rio_file> imageFile,
                        std::unique_ptr<ActivationProgress> progress, std::uint32_t mode, bool checkActivated) {
  traceActivation("LoaderActivator::RecoverActivation begin");
  try {
    recover(computer, loaderFolder, std::move(imageFile), std::move(progress), mode, checkActivated);
    traceActivation("LoaderActivator::RecoverActivation end success");
    return {};
  } catch (const Error& error) {
    kel::traceFailure(error);
    traceActivation("LoaderActivator::RecoverActivation end with error");
    return error;
  }
}

}  // namespace LoaderActivator
