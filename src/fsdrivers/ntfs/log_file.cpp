/*
 * Gives access to the volume's journal as a file, checks whether it is clean, and takes the file
 * system's restart point out of it. The file methods store a failure instead of throwing it, and
 * do nothing once there is one; IsClean() and Reset() turn it back into an exception through
 * source() and throwIfFailed(). Reset() clears the client's numbers in each restart page in
 * memory, and writeRestartPage() checks the page before it goes to the disk.
 */
#include "fsdrivers/ntfs/log_file.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/update_sequence.h"

namespace ntfs {

namespace {

bool isFileSystem(const disk::LogClient& client) {
  constexpr Common::WStringView name = u"NTFS";
  // nameSize counts bytes, so the four UTF-16 characters make 8.
  return client.nameSize.value() == 2 * name.size() && textOf(bytesOf(client.name)).starts_with(name);
}

/// Answers whether that changed the page.
bool clearRestartPoint(disk::RestartPage& page) {
  bool hasChanged = false;
  for (const std::size_t place : disk::PlacesOfClientsInUse(Common::ByteView(page.bytes))) {
    auto client = load<disk::LogClient>(page.bytes, place);
    const std::uint64_t oldest = client.oldestLsn.value(), restart = client.restartLsn.value();
    if (!isFileSystem(client) || (oldest == 0 && restart == 0)) continue;
    // The lesser number becomes the current one: of 0x500 and 0x480, that is 0x480. If either is
    // 0, the area keeps the number it has.
    if (const std::uint64_t current = std::min(oldest, restart)) {
      store(page.bytes, page.header().areaPlace.value() + offsetof(disk::RestartArea, currentLsn), u64(current));
    }
    client.oldestLsn = 0;
    client.restartLsn = 0;
    store(page.bytes, place, client);
    hasChanged = true;
  }
  return hasChanged;
}

bool isFullSize(const disk::RestartPage& page) { return page.bytes.size() == page.header().systemPageSize.value(); }

bool mayBeWritten(const disk::RestartPage& page) {
  constexpr std::size_t sector = 512;
  const Common::ByteView view(page.bytes);
  if (view.size() < sector) return false;
  // A page that isn't of full size passes only as a single sector marked CHKD, at a sector
  // boundary.
  if (!isFullSize(page)) return page.hasMagic("CHKD") && view.size() == sector && page.position % sector == 0;
  return disk::checkRestartHeader(view, page.position) &&
         (page.hasMagic("CHKD") ||
          (page.isRestart() && disk::checkClientArray(view, false) && !disk::PlacesOfClientsInUse(view).empty()));
}

}  // namespace

LogFile::LogFile(NTFSDriver& driver) {
  setError(NewHandlerGuard::run([&] {
    data_ = driver.records().Get(disk::JournalFile)->GetAttribute(AttributeType::Data);
    data_->SetPhase(WritePhase::removal);  // only once the volume is marked
  }));
}

void LogFile::read(void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  if (hasError()) return;
  if (position_ > getSize()) return setError(FileEnd());
  setError(NewHandlerGuard::run([&] { done = data_->Read(position_, {static_cast<std::byte*>(buffer), size}); }));
  position_ += done;
}

void LogFile::write(const void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  if (hasError()) return;
  const ByteSpan bytes(static_cast<const std::byte*>(buffer), size);
  const Common::Error failure = NewHandlerGuard::run([&] { done = data_->Write(position_, bytes); });
  // When the volume is full, done alone tells the caller how much was written, and later calls
  // still work.
  if (failure.code() != Common::ErrorCode::fileNoSpace) setError(failure);
  position_ += done;
}

void LogFile::throwIfFailed() const {
  if (hasError()) throw error();
}

disk::LogSource LogFile::source() {
  throwIfFailed();
  // Reading through this moves position_, so whoever writes afterwards has to seek first, as
  // writeRestartPage() does.
  return {getSize(), [this](std::uint64_t place, std::span<std::byte> bytes) {
            seek(place);
            readAll(bytes.data(), bytes.size());
            throwIfFailed();
          }};
}

bool LogFile::IsClean() { return disk::IsLogClean(source()); }

bool LogFile::writeRestartPage(disk::RestartPage page) {
  // The checks come before the update sequence is applied, since that changes the bytes they look
  // at. A single sector is written without one.
  if (!mayBeWritten(page) || (isFullSize(page) && !TryApplyUpdateSequence(page.bytes))) return false;
  seek(page.position);
  writeAll(page.bytes.data(), page.bytes.size());
  return !hasError();
}

void LogFile::Reset() {
  for (disk::RestartPage& page : disk::FindRestartPages(source())) {
    // Only a restart page in which something was cleared is written, so another Reset() finds
    // nothing left to write.
    if (!page.isRestart() || !clearRestartPoint(page) || writeRestartPage(std::move(page))) continue;
    // A failure of the file itself goes before FileCorrupt, which is for a page that wasn't
    // accepted.
    throwIfFailed();
    throw FileCorrupt();
  }
}

}  // namespace ntfs
