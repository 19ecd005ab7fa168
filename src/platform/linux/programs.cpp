/*
 * Starts other programs and turns the outcome into Win32 error numbers. Both public functions
 * build an environment from this process's own and pass it to spawn(). runProgram() then waits for
 * the end, while startAsDesktopUser() first changes the user and the session if needed and leaves
 * the waiting to a thread.
 */
#include "platform/linux/programs.h"

#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <thread>

#include "common/error.h"
#include "platform/linux/desktop_user.h"

namespace {

constexpr std::uint32_t accessDenied = 5;

// The command must hold at least the program's name. The arrays only borrow the strings' memory,
// which is enough because they live until posix_spawnp has returned.
std::uint32_t spawn(const std::vector<std::string>& command, const std::vector<std::string>& environment,
                    pid_t& process) {
  const auto pointers = [](const std::vector<std::string>& texts) {
    std::vector<char*> out;
    for (const std::string& text : texts) out.push_back(const_cast<char*>(text.c_str()));
    out.push_back(nullptr);
    return out;
  };
  return Common::errnoToWin32(posix_spawnp(&process, command[0].c_str(), nullptr, nullptr, pointers(command).data(),
                                           pointers(environment).data()));
}

std::map<std::string, std::string> readEnvironment() {
  std::map<std::string, std::string> variables;
  for (char** entry = environ; *entry; ++entry) {
    const std::string text = *entry;
    // Only the first sign divides, so "A=b=c" gives "A" the value "b=c".
    if (const std::size_t sign = text.find('='); sign != std::string::npos) {
      variables[text.substr(0, sign)] = text.substr(sign + 1);
    }
  }
  return variables;
}

std::vector<std::string> join(const std::map<std::string, std::string>& variables) {
  std::vector<std::string> out;
  for (const auto& [name, value] : variables) out.push_back(name + '=' + value);
  return out;
}

int waitForEnd(pid_t process) {
  int status = 0;
  while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
  }
  return status;
}

}  // namespace

std::uint32_t runProgram(const std::vector<std::string>& command) {
  pid_t process = 0;
  const std::uint32_t failed = spawn(command, join(readEnvironment()), process);
  if (failed != 0) return failed;
  // An exit code other than 0 and a death by signal both make the status nonzero, and both answer
  // 5.
  return waitForEnd(process) == 0 ? 0 : accessDenied;
}

std::uint32_t startAsDesktopUser(std::vector<std::string> command) {
  auto variables = readEnvironment();
  const DesktopUser user = desktopUser();
  // When this process already runs as the desktop's user, the command and the environment are left
  // as they are.
  if (user.id != geteuid()) {
    if (user.name.empty()) return accessDenied;
    const std::string session = "/run/user/" + std::to_string(user.id);
    variables["HOME"] = user.home;
    variables["USER"] = variables["LOGNAME"] = user.name;
    variables["XDG_RUNTIME_DIR"] = session;
    variables["DBUS_SESSION_BUS_ADDRESS"] = "unix:path=" + session + "/bus";
    // pkexec and sudo drop it; browsers that know only Wayland need it.
    struct stat status {};
    // emplace() keeps a value that is already set.
    if (stat((session + "/wayland-0").c_str(), &status) == 0) variables.emplace("WAYLAND_DISPLAY", "wayland-0");
    const std::string id = std::to_string(user.id), group = std::to_string(user.group);
    // --init-groups gives the program the user's own groups in place of those of this process.
    // "--" ends setpriv's options, so those of the command reach the command.
    command.insert(command.begin(), {"setpriv", "--reuid", id, "--regid", group, "--init-groups", "--"});
  }
  pid_t process = 0;
  const std::uint32_t failed = spawn(command, join(variables), process);
  if (failed != 0) return failed;
  std::thread([process] { waitForEnd(process); }).detach();  // or it would stay as a zombie
  return 0;
}
