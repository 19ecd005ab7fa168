#include "app/wizard/rights.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

namespace {

constexpr const char* settingOption = "--setting=";
// pkexec drops the environment. These say only how the window looks and speaks.
constexpr std::array settings = {"LANG", "LC_ALL", "LC_MESSAGES", "QT_SCALE_FACTOR", "SALVADEX_LOOK", "QT_FONT_DPI"};
constexpr std::array display = {"DISPLAY", "XAUTHORITY"};

}  // namespace

bool needsRights() { return geteuid() != 0 && !std::getenv("SALVADEX_DISKS"); }

std::optional<int> runWithRights() {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  std::vector<std::string> words = {"pkexec"};
  // Only an installed program has a policy that lets it keep the display.
  if (!program.starts_with("/usr/")) {
    words.emplace_back("env");
    for (const char* name : display) {
      if (const char* value = std::getenv(name)) words.push_back(std::string(name) + "=" + value);
    }
  }
  words.push_back(program);
  for (const char* name : settings) {
    if (const char* value = std::getenv(name)) words.push_back(std::string(settingOption) + name + "=" + value);
  }

  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  pid_t child;
  if (posix_spawnp(&child, "pkexec", nullptr, nullptr, arguments.data(), environ) != 0) return std::nullopt;
  int status = 0;
  while (waitpid(child, &status, 0) < 0) {
    if (errno != EINTR) return std::nullopt;
  }
  constexpr int dismissed = 126, notAuthorised = 127;
  const int code = WIFEXITED(status) ? WEXITSTATUS(status) : notAuthorised;
  if (code == dismissed || code == notAuthorised) return std::nullopt;
  return code;
}

void takeHandedSettings(int& argc, char** argv) {
  int kept = 1;
  for (int i = 1; i < argc; ++i) {
    if (std::strncmp(argv[i], settingOption, std::strlen(settingOption)) != 0) {
      argv[kept++] = argv[i];
      continue;
    }
    const std::string setting = argv[i] + std::strlen(settingOption);
    const std::size_t equals = setting.find('=');
    const std::string name = setting.substr(0, equals);
    if (equals != std::string::npos && std::ranges::find(settings, name) != settings.end()) {
      setenv(name.c_str(), setting.c_str() + equals + 1, 1);
    }
  }
  argc = kept;
  argv[argc] = nullptr;
}
