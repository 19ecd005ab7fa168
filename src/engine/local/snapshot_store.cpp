#include "engine/local/snapshot_store.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "engine/local/local_failure.h"
#include "engine/model/model.h"
#include "texts/snapshots.h"

using Common::Error;

std::shared_ptr<SnapshotStore> SnapshotStore::acquireStore() {
  static std::mutex lock;
  static std::weak_ptr<SnapshotStore> current;
  const std::scoped_lock guard(lock);
  std::shared_ptr<SnapshotStore> store = current.lock();
  if (!store) current = store = std::make_shared<SnapshotStore>();
  return store;
}

static std::string storeFolder() {
  const local_computer* computer = getLocalComputer();
  if (computer && !computer->snapshotStorePath.empty()) {
    const std::filesystem::path folder =
        std::filesystem::path(Common::toUtf8(computer->snapshotStorePath)).parent_path();
    return folder.empty() ? "." : folder.string();
  }
  const char* folder = std::getenv("TMPDIR");
  return folder && *folder ? folder : "/var/tmp";  // /tmp often lies in memory
}

Error SnapshotStore::openStoreFile() {
  if (file_.isOpen()) return {};
  // The file holds old contents of disks: nobody else may read it.
  const std::string folder = storeFolder();
  mkdir(folder.c_str(), 0700);  // unless it is there
  file_.reset(open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
  if (!file_.isOpen() && (errno == EOPNOTSUPP || errno == EISDIR)) {
    std::string name = folder + "/snapshot-XXXXXX";
    file_.reset(mkostemp(name.data(), O_CLOEXEC));
    if (file_.isOpen()) unlink(name.c_str());
  }
  if (!file_.isOpen()) return fail({0x10C454, Text::snapshotStoreNotMade}).addErrno(errno);
  growToPlannedSize();
  return {};
}

// Room that can't be had beforehand may still be there when it is needed.
void SnapshotStore::growToPlannedSize() {
  const local_computer* computer = getLocalComputer();
  if (!computer || computer->snapshotStoreSize == 0) return;
  [[maybe_unused]] const int result = fallocate(file_.get(), 0, 0, static_cast<off_t>(computer->snapshotStoreSize));
}

Error SnapshotStore::appendData(const void* data, std::size_t size, std::uint64_t& offset) {
  const std::scoped_lock guard(lock_);
  if (Error error = openStoreFile(); error.failed()) return error;
  const auto* bytes = static_cast<const std::byte*>(data);
  for (std::size_t done = 0; done < size;) {
    const ssize_t count = pwrite(file_.get(), bytes + done, size - done, static_cast<off_t>(written_ + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return fail({0x10C456, Text::snapshotStoreNotWritten}).addErrno(errno);
    if (count == 0) return fail({0x10C457, Text::snapshotStoreFull});
    done += static_cast<std::size_t>(count);
  }
  offset = written_;
  written_ += size;
  return {};
}

Error SnapshotStore::readData(void* data, std::size_t size, std::uint64_t offset) {
  const std::scoped_lock guard(lock_);
  auto* bytes = static_cast<std::byte*>(data);
  for (std::size_t done = 0; done < size;) {
    const ssize_t count = pread(file_.get(), bytes + done, size - done, static_cast<off_t>(offset + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return fail({0x10C458, Text::snapshotStoreNotRead}).addErrno(errno);
    if (count == 0) return fail({0x10C459, Text::snapshotStoreCutOff});
    done += static_cast<std::size_t>(count);
  }
  return {};
}
