#include "boot/grub/uefi/linux_esp_fixers.h"

#include <algorithm>

#include "boot/files/files.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/uefi/pe_header.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;

constexpr const char16_t* separators = u"\\/";

/// With its last separator.
WString folderOf(const WString& path) { return path.substr(0, path.find_last_of(separators) + 1); }
WString nameOf(const WString& path) { return path.substr(folderOf(path).size()); }

Error copyTo(rio_dir& fallback, const WString& name, rio_dir& root, const WString& path) {
  const auto file = resolvePath(root, path);
  return file ? ESPFixerBase::copyFileFrom(*file, fallback, name.c_str()) : bootError(BootError::notOpened);
}

}  // namespace

WString toFirmwarePath(WString path) {
  std::ranges::replace(path, u'/', u'\\');
  return path.starts_with(u'\\') ? path : u'\\' + path;
}

Error CommonEspFixer::isApplicable(bool& answer) {
  for (const WString& path : neededFiles()) {
    answer = !path.empty();
    if (Error error = answer ? hasFile(path, answer) : Error(); error.failed() || !answer) return error;
  }
  return {};
}

Repair CommonEspFixer::addBootEntry() { return addEntryIfTaken(startedPath(), bootEntryDescription()); }

WString CommonEspFixer::fallbackName() const {
  const auto root = esp_->openRootDirectory();
  const auto loader = root ? resolvePath(*root, loaderPath()) : nullptr;
  try {
    if (loader && Grub2::PEHeader::create(*loader).architecture() == Grub2::PEHeader::Architecture::i386)
      return u"bootia32.efi";
  } catch (const Error& error) {
    traceFailure(error);
  }
  return ESPFixerBase::fallbackName();
}

Error CommonEspFixer::copyLoaderFiles() {
  const WString name = fallbackName(), started = startedPath();
  const auto root = esp_->openRootDirectory();
  if (!root || !resolvePath(*root, started)) return bootError(BootError::notOpened);
  std::unique_ptr<rio_dir> fallback;
  Error error = openEfiBootDirectory(*root, fallback);
  if (error.ok()) error = copyExtraFiles(*root, *fallback);
  if (error.ok()) error = copyTo(*fallback, name, *root, started);
  const Error late = writeBack(*root);
  return error.failed() ? error : late;
}

WString CommonEspFixer::distributionDirectory() const {
  const WString path = loaderPath();
  const std::size_t first = path.find_first_of(separators, path.find(u"EFI"));
  const std::size_t end = first == path.npos ? first : path.find_first_of(separators, first + 1);
  return end == path.npos ? u"" : path.substr(first + 1, end - first - 1);
}

WString CommonEspFixer::describeAs(const WString& kind) const {
  const WString distribution = distributionDirectory();
  return distribution.empty() ? kind : distribution + u' ' + kind;
}

Error Grub1::RhelEspFixer::copyExtraFiles(rio_dir& root, rio_dir& fallback) {
  // It looks for a menu of its own name.
  const WString name = fallbackName();
  return copyTo(fallback, name.substr(0, name.rfind(u'.')) + u".conf", root, configPath());
}

WString Grub2::Grub2EspFixer::startedPath() const {
  const bool isNarrow = fallbackName() != ESPFixerBase::fallbackName();
  for (const char16_t* name : {isNarrow ? u"shimia32.efi" : u"shimx64.efi", u"shim.efi"}) {
    const WString shim = folderOf(loaderPath_) + name;
    if (bool isThere = false; hasFile(shim, isThere).ok() && isThere) return shim;
  }
  return loaderPath_;
}

Error Grub2::Grub2EspFixer::copyExtraFiles(rio_dir& root, rio_dir& fallback) {
  // shim starts the GRUB that lies beside it.
  return startedPath() == loaderPath_ ? Error() : copyTo(fallback, nameOf(loaderPath_), root, loaderPath_);
}

WString Lilo::ELiloEspFixer::loaderPath() const {
  const std::size_t place = configPath_.find(u"elilo.conf");
  return place == WString::npos ? u"" : configPath_.substr(0, place) + u"elilo.efi";
}

Error Lilo::ELiloEspFixer::copyExtraFiles(rio_dir& root, rio_dir& fallback) {
  const auto loader = resolveEntry(root, loaderPath());
  if (!loader) return bootError(BootError::notOpened);
  if (loader->directory->relation(&fallback) == i_dir::same) return {};
  const auto entry = loader->directory->list();
  for (; entry && !entry->hasError(); entry->next()) {
    if (entry->type() != EntryKind::file) continue;
    if (Error error = copyTo(fallback, entry->name(), *loader->directory, entry->name()); error.failed()) return error;
  }
  const Error end = entry ? entry->takeError() : loader->directory->takeError();
  return end.code() == Common::ErrorCode::fileEnd ? Error() : end;
}

}  // namespace kel
