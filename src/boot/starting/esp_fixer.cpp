#include "boot/starting/esp_fixer.h"

#include <utility>

#include "boot/files/copy_files.h"
#include "boot/files/files.h"
#include "boot/files/windows_loader.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/views/trace.h"
#include "platform/uefi/errors.h"

namespace kel {

using Common::Error;

Error openEfiBootDirectory(rio_dir& root, std::unique_ptr<rio_dir>& directory) {
  const auto efi = openSubdirectory(root, u"EFI");
  auto boot = efi ? openOrMakeSubdirectory(*efi, u"Boot") : nullptr;
  if (!boot) return bootError(BootError::notOpened, efi ? efi->takeError() : Error());
  directory = std::move(boot);
  return {};
}

Repair ESPFixerBase::fix() {
  bool applies = false, isMissing = false;
  if (Error error = isApplicable(applies); error.failed() || !applies) return {error};
  const Repair entry = addBootEntry();
  traceFailure(entry.error);
  if (Error error = isFallbackLoaderMissing(isMissing); error.failed() || !isMissing) return {error, entry.changed};
  const Error error = copyLoaderFiles();
  return {error, entry.changed || error.ok()};
}

Error ESPFixerBase::isFallbackLoaderMissing(bool& answer) const {
  bool isThere = false;
  const Error error = hasFile(efiBootDirectoryPath() + u'\\' + fallbackName(), isThere);
  if (error.ok()) answer = !isThere;
  return error;
}

bool ESPFixerBase::fileExists(i_dir& directory, const Common::WString& path) {
  const char16_t* name = path.c_str() + path.starts_with(u'\\');
  const auto parent = directory.openParentDir(name);
  const auto entry = parent ? parent->findByName(name) : nullptr;
  return entry && !entry->hasError();
}

Error ESPFixerBase::copyFileFrom(ri_file& source, rio_dir& directory, const char16_t* name) {
  return copyFileInto(source, directory, name);
}

Error ESPFixerBase::hasFile(const Common::WString& path, bool& answer) const {
  const auto root = esp_->openRootDirectory();
  if (!root) return bootError(BootError::notOpened);
  answer = fileExists(*root, path);
  return {};
}

Repair ESPFixerBase::addEntryIfTaken(const Common::WString& loaderPath, const Common::WString& description) const {
  Repair repair = createUefiBootEntry(esp_, loaderPath, description);
  if (repair.error.find(Uefi::ErrorCode::noRoom).failed() ||
      repair.error.find(Uefi::ErrorCode::accessRefused).failed()) {
    traceFailure(std::exchange(repair.error, {}));
  }
  return repair;
}

Error WinESPFixer::copyLoaderFiles() {
  const auto root = esp_->openRootDirectory();
  const auto loader = root ? root->openRead(windowsBootManagerPath().c_str() + 1, true) : nullptr;
  if (!loader) return bootError(BootError::notOpened);
  std::unique_ptr<rio_dir> fallback;
  Error error = checkEfiLoader(*root, windowsBootManagerPath().c_str() + 1);
  if (error.ok()) error = openEfiBootDirectory(*root, fallback);
  if (error.ok()) error = copyFileFrom(*loader, *fallback, u"bootx64.efi");
  const Error late = writeBack(*root);
  return error.failed() ? error : late;
}

Error FirstAvailableESPFixerComposite::findFirstApplicable(std::shared_ptr<ESPFixer>& fixer) {
  fixer = nullptr;
  for (const auto& candidate : fixers_) {
    bool applies = false;
    if (Error error = candidate->isApplicable(applies); error.failed()) return error;
    if (!applies) continue;
    fixer = candidate;
    break;
  }
  return {};
}

Repair FirstAvailableESPFixerComposite::fix() {
  std::shared_ptr<ESPFixer> fixer;
  const Error error = findFirstApplicable(fixer);
  return fixer ? fixer->fix() : Repair{error};
}

Error FirstAvailableESPFixerComposite::isApplicable(bool& answer) {
  std::shared_ptr<ESPFixer> fixer;
  const Error error = findFirstApplicable(fixer);
  if (error.ok()) answer = fixer != nullptr;
  return error;
}

Repair runWindowsEspFixers(const PartitionPtr& esp) {
  FirstAvailableESPFixerComposite fixers;
  fixers.add(std::make_shared<WinESPFixer>(esp));
  Repair repair = fixers.fix();
  if (repair.error.failed()) repair.error = bootError(BootError::espFixerFailed, repair.error);
  return repair;
}

}  // namespace kel
