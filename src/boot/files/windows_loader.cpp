#include "boot/files/windows_loader.h"

#include "boot/boot_errors.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"

namespace kel {
namespace {

using Common::Error;

/// Boot sectors enter such a loader at its first or its fourth byte, so it begins with a jump.
bool beginsWithJump(std::string_view loader) { return loader.starts_with('\xE9') || loader.starts_with('\xEB'); }

Error check(i_dir& directory, const char16_t* path, bool (*isSound)(std::string_view)) {
  std::string loader;
  const Error error = readFile(directory, path, largestBootFile, loader);
  return error.ok() && isSound(loader) ? Error() : bootError(BootError::loaderDamaged, error);
}

}  // namespace

Error checkEfiLoader(i_dir& directory, const char16_t* path) { return check(directory, path, isWholeImage); }
Error checkBiosLoader(i_dir& directory, const char16_t* path) { return check(directory, path, beginsWithJump); }

}  // namespace kel
