/*
 * Finds files from outside the project, either in a folder that the environment names or by
 * running the unpacking script.
 */
#include "support/foreign_files.h"

#include <cstdlib>
#include <stdexcept>

#include "support/disk_image.h"

std::optional<std::filesystem::path> findSample(const std::filesystem::path& name) {
  const char* folder = std::getenv("SALVADEX_SAMPLES");
  if (!folder || !std::filesystem::exists(folder / name)) return std::nullopt;
  return folder / name;
}

std::filesystem::path unpackedPackage(const std::string& name) {
  const std::string said = outputOf(PROJECT_FOLDER "/scripts/unpack-packages " + name);
  const std::filesystem::path folder = PROJECT_FOLDER "/build/unpacked/" + name;
  // The folder decides whether it worked, and the script's output becomes part of the error.
  if (!std::filesystem::exists(folder)) throw std::runtime_error(name + " can't be fetched: " + said);
  return folder;
}
