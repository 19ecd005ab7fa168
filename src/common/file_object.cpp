/*
 * Supplies what the file classes do unless a derived class overrides it, and the loops that turn
 * partial transfers into whole ones. Optional operations only record an error and return. The
 * bases are virtual, so a file that reads and writes has a single error, and a failed read also
 * stops writeAll.
 */
#include "common/file_object.h"

#include "common/error_codes.h"
#include "texts/file_errors.h"

using Common::ErrorRecord;
namespace ErrorCode = Common::ErrorCode;

file_object::~file_object() = default;

void file_object::control(ControlRequest&) { setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported)); }

// Puts a fresh Error in place of the old one, so the loops below run again afterwards.
Common::Error file_object::takeError() { return std::exchange(error_, Common::Error()); }

void sized_file::rewind() { setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported)); }

std::uint64_t sized_file::getSize() {
  setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported));
  return 0;
}

void raccess_file::unlockRange(std::uint64_t, std::uint64_t) {
  setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported));
}
void raccess_file::rewind() { seek(0); }

std::uint64_t raccess_file::getSize() {
  // A move by 0 answers the current position, which the last seek restores.
  const std::uint64_t position = seekRelative(0);
  const std::uint64_t size = seekFromEnd(0);
  seek(position);
  return size;
}

void i_file::readAll(void* buffer, std::size_t size) {
  auto* next = static_cast<std::byte*>(buffer);
  while (size != 0 && !hasError()) {
    std::size_t done = 0;
    read(next, size, done);
    // Zero bytes would keep the loop going forever. If read has recorded an error itself,
    // setFirstError keeps that one.
    if (done == 0)
      return setFirstError(ErrorRecord::createWide(ErrorCode::fileEnd, catalogueTexts[Text::fileEndedEarly]));
    next += done;
    size -= done;
  }
}

void o_file::flush() {}

void o_file::writeAll(const void* buffer, std::size_t size) {
  const auto* next = static_cast<const std::byte*>(buffer);
  while (size != 0 && !hasError()) {
    // A write may take only a part; next and size then move on by that part.
    std::size_t done = 0;
    write(next, size, done);
    if (done == 0)
      return setFirstError(ErrorRecord::createWide(ErrorCode::fileNoSpace, catalogueTexts[Text::fileNotWrittenWhole]));
    next += done;
    size -= done;
  }
}

void ri_file::lockRangeShared(std::uint64_t, std::uint64_t, bool) {
  setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported));
}

void ro_file::lockRangeExclusive(std::uint64_t, std::uint64_t, bool) {
  setFirstError(ErrorRecord::create(ErrorCode::fileNotSupported));
}
