/*
 * Boots a user-mode kernel on this machine's own file tree, with a generated script as its init.
 * The script loads the modules, runs the commands and powers off; its output goes to a file that
 * is printed afterwards.
 */
#include "support/user_mode_linux.h"

#include "support/foreign_files.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

std::string runInUserModeLinux(const std::string& modules, const std::vector<std::string>& images,
                               const std::string& commands) {
  const std::string kernel = unpackedPackage("user-mode-linux").string();
  const TemporaryFolder folder;
  // insmod doesn't resolve dependencies, so modules must be named in the order they need.
  folder.put("init", "#!/bin/sh\nexport PATH=/usr/bin:/usr/sbin LC_ALL=C.UTF-8\nexec >" + (folder / "said") +
                         " 2>&1\nmount -t proc proc /proc\nfor module in " + modules + "; do busybox insmod $(find " +
                         kernel + " -name $module.ko); done\n" + commands + "\nbusybox poweroff -f\n");
  std::string disks;
  for (std::size_t i = 0; i < images.size(); ++i) disks += " ubd" + std::to_string(i) + "=" + images[i];
  // The log appears if the script never got to write. The status comes from cat, so a command
  // failing inside doesn't throw here.
  return runTool("cd " + folder.path() + " && chmod +x init && { TMPDIR=/dev/shm timeout 800 setsid -w " + kernel +
                 "/usr/bin/linux.uml mem=256M rootfstype=hostfs rw uml_dir=. init=$PWD/init" + disks +
                 " con=null </dev/null >log 2>&1; cat said || cat log; }");
}
