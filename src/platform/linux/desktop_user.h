// The user at the desktop, who may have started the program with root's rights.
#pragma once

#include <sys/types.h>

#include <string>

struct DesktopUser {
  uid_t id = 0;
  gid_t group = 0;
  std::string name;
  std::string home;
};
DesktopUser desktopUser();
