/*
 * Picks one folder path from the environment, the effective user and the desktop user, and makes
 * sure that the folder exists before handing it out.
 */
#include "platform/linux/state_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/linux/desktop_user.h"

namespace {

std::string readVariable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string chooseFolder() {
  if (const std::string chosen = readVariable("SALVADEX_STATE"); !chosen.empty()) return chosen;
  const DesktopUser user = desktopUser();
  if (geteuid() == 0) return "/var/lib/salvadex/" + std::to_string(user.id);
  const std::string state = readVariable("XDG_STATE_HOME");
  // A value without a leading slash, an unset one included, gives way to the home folder's
  // default.
  return (state.starts_with('/') ? state : user.home + "/.local/state") + "/salvadex";
}

}  // namespace

std::string stateFolder() {
  const std::filesystem::path folder = chooseFolder();
  std::error_code failed;
  std::filesystem::create_directories(folder.parent_path(), failed);
  // Mode 0700 applies only to a folder made here; one already there passes by the directory test.
  if (mkdir(folder.c_str(), 0700) != 0 && !std::filesystem::is_directory(folder, failed)) return {};
  return folder;
}
