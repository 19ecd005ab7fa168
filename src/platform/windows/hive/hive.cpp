#include "platform/windows/hive/hive.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <new>

#include "common/byte_view.h"
#include "common/error_codes.h"
#include "platform/linux/unique_fd.h"
#include "platform/linux/win32_file.h"
#include "platform/windows/hive/check.h"
#include "platform/windows/hive/format.h"
#include "platform/windows/hive/log.h"
#include "platform/windows/replace_contents_request.h"
#include "platform/windows/rewrite_request.h"

namespace Fdisk {
namespace {

using namespace HiveFormat;
using Common::ByteView;
using Common::Error;
using Common::ErrorRecord;
using Common::WString;
namespace ErrorCode = Common::ErrorCode;
using Bytes = std::vector<std::byte>;

/// Far above the largest hive that Windows loads.
constexpr std::uint64_t largestHive = std::uint64_t{1} << 31;
constexpr std::uint64_t largestLog = std::uint64_t{1} << 29;

Error damaged() { return ErrorRecord::create(ErrorCode::fileCorrupt); }

/// A file in memory, for a library that takes only paths.
struct MemoryPath {
  UniqueFd file{memfd_create("hive", MFD_CLOEXEC)};
  std::string path = "/proc/self/fd/" + std::to_string(file.get());
};

BaseBlock baseOf(const Bytes& hive) { return *ByteView(hive).at<BaseBlock>(0); }

void setBase(Bytes& hive, BaseBlock base) {
  base.checksum = base.computeChecksum();
  std::memcpy(hive.data(), &base, sizeof base);
}

Error readHive(ri_file& file, Bytes& out) {
  BaseBlock base;
  file.readAll(&base, sizeof base);
  const std::uint64_t size = std::uint64_t{pageSize} + base.binsSize.value();
  if (file.hasError()) return file.takeError();
  if (!base.isValid() || size > largestHive || size > file.getSize() || size % pageSize != 0) return damaged();
  if (!base.isClean()) out.reserve(size + size / 4);  // its logs may add to it
  out.resize(size);
  file.seek(0);
  file.readAll(out.data(), out.size());
  return file.takeError();
}

Bytes readLog(i_dir& folder, const WString& name, Error& error) {
  const auto file = folder.openRead(name.c_str(), true);
  if (!file && folder.error().code() != ErrorCode::fileNotFound) error = folder.error();
  const std::uint64_t size = file ? file->getSize() : 0;
  if (size > largestLog) error = damaged();
  if (size == 0 || size > largestLog) return {};
  Bytes log(size);
  file->readAll(log.data(), log.size());
  if (file->hasError()) error = file->takeError();
  return log;
}

/// A log that is there and can't be read may hold the newest changes: the others don't do without it.
Error replayLogs(i_dir& folder, const WString& name, Bytes& hive) {
  Error error;
  std::vector<Bytes> logs;
  for (const char16_t* suffix : hiveLogSuffixes) logs.push_back(readLog(folder, name + suffix, error));
  if (error.failed()) return error;
  return applyHiveLogs(logs, hive) ? Error() : damaged();
}

bool haveSameBins(const Bytes& a, const Bytes& b) {
  return std::ranges::equal(std::span(a).subspan(pageSize), std::span(b).subspan(pageSize));
}

/// Into other clusters, which take the place of the old ones at once.
Error writeBeside(rio_file& file, const Bytes& hive) {
  RewriteRequest request;
  request.contents = hive;
  file.control(request);
  file.flush();
  return file.takeError();
}

}  // namespace

std::shared_ptr<Hive> Hive::open(i_dir& directory, const char16_t* path, bool readOnly, Error& error) {
  auto hive = std::make_shared<Hive>();
  try {
    error = hive->load(directory, path, readOnly);
  } catch (const std::bad_alloc&) {
    error = ErrorRecord::outOfMemory();
  }
  return error.ok() ? hive : nullptr;
}

Error Hive::load(i_dir& directory, const char16_t* path, bool readOnly) {
  const char16_t* name = path;
  folder_ = directory.openParentDir(name);
  if (!folder_) return directory.error();
  name_ = name;

  std::unique_ptr<ri_file> read;
  if (readOnly)
    read = folder_->openRead(name, true);
  else
    file_ = folder_->openReadWrite(name);
  if (!read && !file_) return folder_->error();
  if (Error error = readHive(read ? *read : static_cast<ri_file&>(*file_), contents_); error.failed()) return error;
  if (!baseOf(contents_).isClean()) {
    // Marking it as clean without its logs would lose what they hold. Who only reads it gets it as it is.
    const Error error = replayLogs(*folder_, name_, contents_);
    if (error.failed() && !readOnly) return error;
  }
  // Nothing will be compared with what is only read, so no copy is kept.
  if (readOnly) return openCopy(std::exchange(contents_, {}));
  return isHiveWhole(contents_) ? openCopy(contents_) : damaged();
}

Error Hive::openCopy(const Bytes& hive) {
  BaseBlock base = baseOf(hive);
  base.secondarySequence = base.primarySequence.value();
  base.checksum = base.computeChecksum();
  MemoryPath memory;
  win32_file file(std::move(memory.file));
  file.writeAll(&base, sizeof base);
  file.writeAll(hive.data() + sizeof base, hive.size() - sizeof base);
  if (file.hasError()) return file.takeError();
  // Unsafe only means that it reads on behind what is damaged.
  std::unique_ptr<hive_h, CloseHandle> handle(
      hivex_open(memory.path.c_str(), file_ ? HIVEX_OPEN_WRITE : HIVEX_OPEN_UNSAFE));
  if (!handle || !hivex_root(handle.get())) return damaged();
  handle_ = std::move(handle);
  ++edition_;
  return {};
}

Error Hive::readCopy(Bytes& out) const {
  MemoryPath memory;
  struct stat status {};
  if (hivex_commit(handle(), memory.path.c_str(), 0) != 0 || fstat(memory.file.get(), &status) != 0) {
    return hostFileError(errno, ErrorCode::fileWriteFailed);
  }
  out.resize(static_cast<std::size_t>(status.st_size));
  win32_file file(std::move(memory.file));
  file.readAll(out.data(), out.size());
  return file.takeError();
}

Error Hive::change(const std::function<bool(hive_h*)>& edit) {
  if (failure_.failed()) return failure_;
  if (!file_) return ErrorRecord::create(ErrorCode::fileWriteProtected);
  ++edition_;
  if (!edit(handle())) return giveUp(hostFileError(errno, ErrorCode::fileWriteFailed));
  isEdited_ = true;
  return isGathering_ ? Error() : save();
}

Error Hive::writeTogether(const std::function<void()>& changes) {
  const bool isOutermost = !std::exchange(isGathering_, true);
  try {
    changes();
  } catch (...) {
    isGathering_ = !isOutermost;
    giveUp(ErrorRecord::create(ErrorCode::fileCancelled));
    throw;
  }
  isGathering_ = !isOutermost;
  return isOutermost && isEdited_ ? save() : failure_;
}

Error Hive::save() {
  isEdited_ = false;
  Bytes changed;
  Error error = readCopy(changed);
  if (error.ok() && !haveSameBins(contents_, changed)) {
    BaseBlock base = baseOf(contents_);
    base.primarySequence = base.secondarySequence = base.primarySequence.value() + 1;
    base.binsSize = static_cast<std::uint32_t>(changed.size() - pageSize);
    base.written = (Common::currentTimeMillis() + 11644473600000) * 10000;
    setBase(changed, base);
    error = store(changed);
    if (error.ok()) contents_ = std::move(changed);
  }
  return error.ok() ? error : giveUp(error);
}

Error Hive::store(const Bytes& changed) {
  const Error error = writeBeside(*file_, changed);
  return error.code() == ErrorCode::fileNotSupported ? replaceFile(changed) : error;
}

/// On a volume that the running system has mounted, where only whole files change places.
Error Hive::replaceFile(const Bytes& changed) {
  const WString temporary = name_ + u".salvadex";
  folder_->removeFile(temporary.c_str());  // it may be a link, to anything
  auto file = folder_->create(temporary.c_str());
  if (!file) return folder_->error();
  file->writeAll(changed.data(), changed.size());
  file->flush();
  Error error = file->takeError();
  if (error.ok()) {
    ReplaceContentsRequest request;
    request.name = name_;
    request.source = temporary;
    folder_->control(request);
    error = folder_->takeError();
  }
  // The old file stays locked until the new one has its name.
  if (error.ok()) file_ = std::move(file);
  if (error.failed()) folder_->removeFile(temporary.c_str());
  return error;
}

/// The copy may hold half a change, or one that the file doesn't have.
Error Hive::giveUp(Error failure) {
  if (failure_.ok()) failure_ = std::move(failure);
  isEdited_ = false;
  if (!file_) return failure_;
  file_.reset();
  std::ignore = openCopy(contents_);
  return failure_;
}

Bytes Hive::makeEmpty() {
  constexpr std::uint32_t rootCell = sizeof(BinHeader);
  constexpr std::string_view rootName = "ROOT";
  // Administrators own it, and everybody may do everything: the file's own rights are what counts.
  constexpr std::uint8_t rights[] = {
      1, 0, 4,  0x80, 20, 0, 0, 0, 36, 0, 0,  0, 0,    0, 0,    0, 48, 0, 0, 0,  // owner at 20, group at 36, list at 48
      1, 2, 0,  0,    0,  0, 0, 5, 32, 0, 0,  0, 0x20, 2, 0,    0,               // S-1-5-32-544
      1, 1, 0,  0,    0,  0, 0, 5, 18, 0, 0,  0,                                 // S-1-5-18
      2, 0, 28, 0,    1,  0, 0, 0, 0,  2, 20, 0, 0x3F, 0, 0x0F, 0, 1,  1, 0, 0, 0,  // one entry: S-1-1-0 may do all
      0, 0, 1,  0,    0,  0, 0};

  Bytes hive(2 * pageSize);
  const auto put = [&](std::size_t place, const auto& record) {
    std::memcpy(hive.data() + place, &record, sizeof record);
  };
  std::uint32_t next = rootCell;
  const auto addCell = [&](std::size_t size) {
    const std::uint32_t cell = next;
    const auto length = static_cast<std::int32_t>((size + 4 + 7) / 8 * 8);
    put(pageSize + cell, little_int32_buf_t(-length));
    next += static_cast<std::uint32_t>(length);
    return cell;
  };

  put(pageSize, BinHeader{.signature = {'h', 'b', 'i', 'n'}, .size = little_uint32_buf_t(pageSize)});
  addCell(sizeof(KeyNode) + rootName.size());
  const std::uint32_t security = addCell(sizeof(SecurityRecord) + sizeof rights);
  put(pageSize + next, little_int32_buf_t(static_cast<std::int32_t>(pageSize - next)));

  KeyNode root{.signature = {'n', 'k'}};
  root.flags = 0x2C;  // the hive's root, not to be removed, with a name of bytes
  root.parent = root.subkeyList = root.volatileSubkeyList = root.valueList = root.className = noCell;
  root.security = security;
  root.nameLength = rootName.size();
  put(pageSize + rootCell + 4, root);
  std::memcpy(hive.data() + pageSize + rootCell + 4 + sizeof root, rootName.data(), rootName.size());

  SecurityRecord record{.signature = {'s', 'k'}};
  record.next = record.previous = security;
  record.references = 1;
  record.size = sizeof rights;
  put(pageSize + security + 4, record);
  put(pageSize + security + 4 + sizeof record, rights);

  BaseBlock base{.signature = {'r', 'e', 'g', 'f'}};
  base.primarySequence = base.secondarySequence = 1;
  base.major = 1;
  base.minor = 5;
  base.fileFormat = 1;
  base.rootCell = rootCell;
  base.binsSize = pageSize;
  base.clustering = 1;
  setBase(hive, base);
  return hive;
}

}  // namespace Fdisk
