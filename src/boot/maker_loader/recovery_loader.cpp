#include "boot/maker_loader/recovery_loader.h"

#include <algorithm>

#include "boot/files/files.h"
#include "boot/maker_loader/activation_errors.h"
#include "boot/views/trace.h"
#include "platform/uefi/boot_entries.h"

namespace LoaderActivator {

using Common::Error;

bool isRecoveryLoaderPresentUefi(const kel::ComputerPtr& computer) {
  return isQldrBootEntryPresent() || isQldrEspLoaderPresent(computer);
}

bool isQldrBootEntryPresent() {
  constexpr std::string_view marker = "QLDR";
  Uefi::BootEntriesEnumerator entries;
  if (entries.refresh().failed()) return false;
  return std::ranges::any_of(entries, [&](const Uefi::BootEntryPtr& entry) {
    std::vector<std::byte> data;
    if (entry->getOptionalData(data).failed()) return false;
    return std::string_view(reinterpret_cast<const char*>(data.data()), data.size()).find(marker) != marker.npos;
  });
}

bool isQldrEspLoaderPresent(const kel::ComputerPtr& computer) {
  kel::PartitionPtr esp;
  const auto root = findEspForUefiActivation(computer, esp).ok() ? esp->openRootDirectory() : nullptr;
  const auto efi = root ? kel::openSubdirectory(*root, u"EFI") : nullptr;
  const auto folder = efi ? kel::openSubdirectory(*efi, u"Boot") : nullptr;
  Common::WString name = u"bootx64.efi";
  const bool isThere = folder && sideFileName(name).ok() && kel::canOpenFile(*folder, name.c_str());
  if (root) kel::traceFailure(kel::writeBack(*root));
  return isThere;
}

Error findEspForUefiActivation(const kel::ComputerPtr& computer, kel::PartitionPtr& esp) {
  FindEfiSystemPartitionFunctorForUefiActivation visitor;
  if (const Error error = kel::visitComputerPartitions(computer, visitor); error.failed()) return error;
  if (const Error error = visitor.result(); error.failed()) return error;
  esp = visitor.found;
  return esp ? Error() : activationError(ActivationError::espNotKept);
}

Error sideFileName(Common::WString& name) {
  const std::size_t dot = name.rfind(u'.');
  if (dot == name.npos) return Common::ErrorRecord::create(ActivationError::noTarget);
  name = name.substr(0, dot + 1) + u"xml";
  name.erase(0, name.rfind(u'\\') + 1);
  return {};
}

}  // namespace LoaderActivator
