/*
 * Watches the disks from a thread of its own: it waits for kernel events about block devices and
 * for changes of the mount table, lets a burst settle, then takes a new picture and passes it on
 * if it differs from the last. That last picture is shared with accept(), which may run on another
 * thread, so both replace it under the same lock.
 */
#include "platform/linux/disks/disk_watch.h"

#include <fcntl.h>
#include <linux/netlink.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/sysmacros.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string_view>

namespace vx {
namespace {

/// Events come in bursts: udev takes all partitions away and brings them back. What counts is how it ends.
constexpr int quietMilliseconds = 300;
/// Other disks may never be quiet.
constexpr std::chrono::seconds longestBurst{2};

// The file holds text such as "8:1". Without it both numbers stay 0, and so does the device
// number.
std::uint64_t deviceOf(const std::string& folder) {
  unsigned major = 0, minor = 0;
  std::sscanf(readSmallFile(folder + "/dev").value_or("").c_str(), "%u:%u", &major, &minor);
  return makedev(major, minor);
}

UniqueFd openKernelEvents() {
  UniqueFd events(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_KOBJECT_UEVENT));
  sockaddr_nl address{};
  address.nl_family = AF_NETLINK;
  address.nl_groups = 1;  // the kernel's own, which come without udev too
  if (bind(events.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) events.reset();
  return events;
}

/// Empties the socket; true when something in it was about a disk.
bool takeDiskEvents(int events) {
  bool found = false;
  std::array<char, 8192> text;
  // The socket does not block, so an empty one ends the loop with EAGAIN instead of holding up the
  // thread. A lost-events error does not end it, as messages may still be queued behind it.
  for (ssize_t size; (size = recv(events, text.data(), text.size(), 0)) > 0 || errno == ENOBUFS;) {
    // ENOBUFS: there were more events than the socket could hold, so anything may have changed.
    found =
        found || size < 0 ||
        std::string_view(text.data(), static_cast<std::size_t>(size)).find("SUBSYSTEM=block") != std::string_view::npos;
  }
  return found;
}

}  // namespace

DiskStates readDiskStates(const std::vector<std::string>& folders) {
  const std::vector<Mount> mounts = readMounts();
  DiskStates states;
  for (const std::string& folder : folders) {
    const auto size = readNumber(folder + "/size");
    // A card reader without a medium has size 0. Left out here, it shows up as a new disk once a
    // medium is put in.
    if (size == 0) continue;
    DiskState& state = states[folder];
    state.sequence = readNumber(folder + "/diskseq");
    state.size = size;
    state.sectorSize = readNumber(folder + "/queue/logical_block_size", sysfsSector);
    state.partitions = readPartitions(folder);
    // Index 0 belongs to the disk itself, so the partition at index i has its mount points at i +
    // 1.
    state.mountPoints.push_back(mountPointsOf(deviceOf(folder), mounts));
    for (const SystemPartition& partition : state.partitions) {
      state.mountPoints.push_back(mountPointsOf(deviceOf(folder + "/" + partition.name), mounts));
    }
  }
  return states;
}

// Members are initialised in the order of their declaration, so the thread starts last, when all
// that run() uses is there.
DiskWatch::DiskWatch(Look look, Tell tell)
    : look_(std::move(look)),
      tell_(std::move(tell)),
      events_(openKernelEvents()),
      mounts_(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC)),
      known_(look_()),
      stop_(eventfd(0, EFD_CLOEXEC)),
      thread_(Common::startThread([this] { run(); })) {}

DiskWatch::~DiskWatch() {
  // Must come before the thread is taken down: run() may be waiting in poll() without a time
  // limit.
  eventfd_write(stop_.get(), 1);
  thread_.reset();
}

void DiskWatch::accept(const std::string& folder) {
  const std::scoped_lock guard(lock_);
  // merge() keeps entries that are already there, so the old one has to go first. A disk that has
  // vanished simply stays erased.
  known_.erase(folder);
  known_.merge(readDiskStates({folder}));
}

void DiskWatch::run() {
  using Clock = std::chrono::steady_clock;
  std::optional<Clock::time_point> changed;  // since when
  while (true) {
    // The kernel reports a changed mount table as POLLPRI, not as readable data.
    std::array<pollfd, 3> files{{{stop_.get(), POLLIN, 0}, {events_.get(), POLLIN, 0}, {mounts_.get(), POLLPRI, 0}}};
    const int ready = poll(files.data(), files.size(), changed ? quietMilliseconds : -1);
    if (files[0].revents != 0) return;
    const bool isNew = (files[1].revents != 0 && takeDiskEvents(events_.get())) || files[2].revents != 0;
    if (isNew && !changed) changed = Clock::now();
    // Goes on once poll() ran out of time, which means 300 ms of quiet, or once the burst is 2 s
    // old. With an event every 100 ms, the look comes at the first one after 2 s.
    if (!changed || (ready != 0 && Clock::now() - *changed < longestBurst)) continue;
    changed.reset();
    DiskStates before;
    DiskStates now;
    {
      // Look and exchange share one lock, so accept() cannot slip in between and have its state
      // overwritten by an older look. The lock is released before tell_ runs, which may therefore
      // call accept() itself.
      const std::scoped_lock guard(lock_);
      now = look_();
      before = std::exchange(known_, now);
    }
    if (before != now) tell_(before, now);
  }
}

}  // namespace vx
