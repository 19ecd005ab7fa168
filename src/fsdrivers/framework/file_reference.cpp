/*
 * Turns calls on an open file into work on the driver's file object, each reference with its own
 * position. Reads, writes and requests go through the driver's Run, and the error it gives back is
 * recorded; after one they do nothing more. References to the same file share its counts of
 * references, writers and exclusive holders. The constructor checks and raises these, and the
 * destructor lowers them and flushes the file when its last writer goes.
 */
#include "fsdrivers/framework/file_reference.h"

#include "platform/windows/rewrite_request.h"
#include "platform/windows/unpack_request.h"

using Reference = FileSystemDriver::FileReference;

std::unique_ptr<rio_file> FileSystemDriver::NewFileReference(FilePtr file, bool writable, bool shared) {
  return std::make_unique<FileReference>(*this, std::move(file), writable, shared);
}

Reference::FileReference(FileSystemDriver& driver, FilePtr file, bool writable, bool shared)
    : driver_(&driver), file_(std::move(file)), isWritable_(writable), isShared_(shared) {
  // A writer minds any other reference, a reader only writers, so two readers that don't share can
  // coexist. The check and the listing come before the counts, as no destructor runs after a throw
  // here.
  const bool meetsOthers = writable ? file_->references_ != 0 : file_->writers_ != 0;
  if (meetsOthers && (!shared || file_->exclusive_ != 0)) throw FileWrongKind();
  if (writable && file_->writers_ == 0) driver.writtenFiles_.push_back(file_.get());
  ++file_->references_;
  file_->writers_ += writable;
  file_->exclusive_ += !shared;
}

Reference::~FileReference() {
  const Common::ScopedLock lock(driver_->operationLock_);
  --file_->references_;
  file_->exclusive_ -= !isShared_;
  if (isWritable_ && --file_->writers_ == 0) {
    std::erase(driver_->writtenFiles_, file_.get());
    const Common::Error error = driver_->Run([this] { file_->Flush(); });
    // A destructor has no caller to tell, so the driver's next flush reports the error; the first
    // one is kept.
    if (driver_->unreported_.ok()) driver_->unreported_ = error;
  }
  // Let go while the lock is held; left to the end of the object, it would go only after the lock.
  file_.reset();
}

FileSystemDriver::FileObject& Reference::writableFile() const {
  if (!isWritable_) throw FileWriteProtected();
  return *file_;
}

void Reference::read(void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  call([&] { file_->Read({static_cast<std::byte*>(buffer), size}, position_, done); });
  // Moves on by what was done, even if the call failed partway.
  position_ += done;
}

void Reference::write(const void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  call([&] { writableFile().Write({static_cast<const std::byte*>(buffer), size}, position_, done); });
  position_ += done;
}

void Reference::flush() {
  call([this] { driver_->Flush(); });
}

void Reference::setSize(std::uint64_t size) {
  call([&] { writableFile().SetSize(size); });
}

std::uint64_t Reference::getSize() {
  std::uint64_t size = 0;
  setFirstError(driver_->Run([&] { size = file_->GetSize(); }));
  return size;
}

std::uint64_t Reference::seek(std::uint64_t position) {
  if (!hasError()) position_ = position;
  return position_;
}

std::uint64_t Reference::seekRelative(std::int64_t distance) {
  // Unsigned sums wrap, so a distance of -30 from position 100 gives 70.
  return seek(position_ + static_cast<std::uint64_t>(distance));
}

std::uint64_t Reference::seekFromEnd(std::int64_t distance) {
  return seek(getSize() + static_cast<std::uint64_t>(distance));
}

void Reference::control(ControlRequest& request) {
  call([&] {
    if (auto* sectors = requestAs<FileSectorsRequest>(request)) {
      const SectorRun run = file_->MapOffset(position_);
      // These numbers end up in boot code: one that stands for a hole must never pass for a sector.
      if (!driver_->volume_.holds(run.first, run.count)) throw FileEnd();
      sectors->sector = run.first;
      sectors->count = run.count;
      sectors->flag = false;
    } else if (requestAs<DefragmentRequest>(request) || requestAs<FileTimesRequest>(request) ||
               requestAs<UnpackRequest>(request) || requestAs<RewriteRequest>(request)) {
      writableFile().Control(request);
    } else {
      file_->Control(request);
    }
  });
}
