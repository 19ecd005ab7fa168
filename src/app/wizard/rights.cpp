/*
 * Restarts the program as root through pkexec and carries the desktop's settings across.
 * runWithRights() packs chosen environment variables into arguments, opens a way into the display,
 * starts the child and waits for it. In the new process takeHandedSettings() turns those arguments
 * back into environment variables, so it has to run before anything reads them. Both sides share
 * the settings list and the option's prefix, and a change to either concerns both.
 */
#include "app/wizard/rights.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "app/wizard/recovery_texts.h"
#include "common/escape_markup.h"
#include "common/quote_for_shell.h"
#include "texts/recovery.h"

namespace {

constexpr const char* settingOption = "--setting=";
// pkexec drops the environment. These say only how the window looks and speaks.
constexpr std::array settings = {"LANG", "LC_ALL", "LC_MESSAGES", "QT_SCALE_FACTOR", "SALVADEX_LOOK", "QT_FONT_DPI"};
constexpr std::array display = {"DISPLAY", "XAUTHORITY"};

/// A way in for root's windows. Servers with a key let root in by it, but those of Wayland often have none and take
/// their user's windows alone. What this one is told holds while the connection lasts, for some end with the last.
class DisplayForRoot {
 public:
  DisplayForRoot() : display_(xcb_connect(nullptr, nullptr)) {
    // The length is given because the text has a zero byte inside: 9 letters, the zero and 4
    // letters make 14. Without it the view would end after "localuser".
    constexpr std::string_view user("localuser\0root", 14);
    std::free(xcb_request_check(
        display_, xcb_change_hosts_checked(display_, XCB_HOST_MODE_INSERT, XCB_FAMILY_SERVER_INTERPRETED, user.size(),
                                           reinterpret_cast<const std::uint8_t*>(user.data()))));
  }
  ~DisplayForRoot() { xcb_disconnect(display_); }
  DisplayForRoot(const DisplayForRoot&) = delete;
  DisplayForRoot& operator=(const DisplayForRoot&) = delete;

 private:
  xcb_connection_t* const display_;
};

std::string programPath() { return std::filesystem::read_symlink("/proc/self/exe"); }
bool isInstalled(const std::string& program) { return program.starts_with("/usr/"); }

Common::WString fillInProgram(TextId text) {
  const std::string program = programPath();
  // An installed program is named by its plain command. Any other needs its full path, quoted for
  // the shell first and then escaped for the mark-up.
  const std::string words = isInstalled(program) ? "salvadex" : quoteForShell(program);
  return fillText(text, escapeMarkup(Common::fromUtf8(words)));
}

}  // namespace

// The variable's mere presence counts, even with an empty value.
bool needsRights() { return geteuid() != 0 && !std::getenv("SALVADEX_DISKS"); }

std::optional<int> runWithRights() {
  const std::string program = programPath();
  std::vector<std::string> words = {"pkexec"};
  // Only an installed program has a policy that lets it keep the display.
  if (!isInstalled(program)) {
    // pkexec then starts env, which sets the display's variables and runs the program: pkexec env
    // DISPLAY=:0 /home/me/salvadex --setting=LANG=C. Variables that aren't set are left out.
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
  // These pointers lead into the strings of words, which must not change or grow until the child
  // is started.
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // Stays open until this function returns, thus for as long as the child is waited for.
  const DisplayForRoot display;
  pid_t child;
  if (posix_spawnp(&child, "pkexec", nullptr, nullptr, arguments.data(), environ) != 0) return std::nullopt;
  int status = 0;
  while (waitpid(child, &status, 0) < 0) {
    // A signal can interrupt the waiting while the child still runs, so only other errors end it.
    if (errno != EINTR) return std::nullopt;
  }
  constexpr int dismissed = 126, notAuthorised = 127;
  // A child that a signal killed has no exit code and counts as a refusal.
  const int code = WIFEXITED(status) ? WEXITSTATUS(status) : notAuthorised;
  if (code == dismissed || code == notAuthorised) return std::nullopt;
  return code;
}

Common::WString describeMissingRights() { return fillInProgram(Text::noRights); }
Common::WString describeRefusedRights() { return fillInProgram(Text::rightsNotGiven); }

// Closes the gaps in argv as it goes. kept never passes i, so no argument is overwritten before it
// was looked at.
void takeHandedSettings(int& argc, char** argv) {
  int kept = 1;
  for (int i = 1; i < argc; ++i) {
    if (std::strncmp(argv[i], settingOption, std::strlen(settingOption)) != 0) {
      argv[kept++] = argv[i];
      continue;
    }
    const std::string setting = argv[i] + std::strlen(settingOption);
    // The first equals sign divides: LANG=C gives 4, the name LANG and the value C. Further signs
    // belong to the value.
    const std::size_t equals = setting.find('=');
    const std::string name = setting.substr(0, equals);
    // A name that isn't in the list sets nothing, yet its argument is taken out all the same.
    if (equals != std::string::npos && std::ranges::find(settings, name) != settings.end()) {
      setenv(name.c_str(), setting.c_str() + equals + 1, 1);
    }
  }
  argc = kept;
  argv[argc] = nullptr;
}
