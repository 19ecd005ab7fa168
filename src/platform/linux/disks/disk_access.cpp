#include "platform/linux/disks/disk_access.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace vx {
namespace {

struct Accesses {
  std::mutex lock;
  std::vector<const std::string*> running;
};

Accesses& accesses() {
  // Never destroyed: a thread that a disk holds may outlive all other static objects.
  static Accesses& instance = *new Accesses;
  return instance;
}

}  // namespace

DiskAccess::DiskAccess(const std::string& path) : path_(path) {
  Accesses& all = accesses();
  const std::scoped_lock guard(all.lock);
  all.running.push_back(&path_);
}

DiskAccess::~DiskAccess() {
  Accesses& all = accesses();
  const std::scoped_lock guard(all.lock);
  all.running.erase(std::ranges::find(all.running, &path_));
}

std::string DiskAccess::oldest() {
  Accesses& all = accesses();
  const std::scoped_lock guard(all.lock);
  return all.running.empty() ? std::string() : *all.running.front();
}

}  // namespace vx
