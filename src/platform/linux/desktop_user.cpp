/*
 * Finds the user for whom the program runs: the effective one or, under root, the caller named in
 * the environment, then that user's entry in the password database.
 */
#include "platform/linux/desktop_user.h"

#include <pwd.h>
#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

/// The number that pkexec or sudo leaves of the user who called it.
bool readCaller(const char* variable, uid_t& id) {
  const char* text = std::getenv(variable);
  if (!text || !*text) return false;
  const char* end = text + std::strlen(text);
  uid_t value = 0;
  // The whole text must be digits: 1000x stops before the end and leaves id as it was.
  if (std::from_chars(text, end, value).ptr != end) return false;
  id = value;
  return true;
}

}  // namespace

DesktopUser desktopUser() {
  DesktopUser user;
  user.id = geteuid();
  if (user.id == 0 && !readCaller("PKEXEC_UID", user.id)) readCaller("SUDO_UID", user.id);
  std::vector<char> texts(16384);
  passwd entry{};
  passwd* found = nullptr;
  // A missing entry also returns 0, so found decides.
  if (getpwuid_r(user.id, &entry, texts.data(), texts.size(), &found) == 0 && found) {
    user.group = found->pw_gid;
    user.name = found->pw_name;
    user.home = found->pw_dir;
  }
  return user;
}
