#include "platform/windows/hive/hive.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <new>

#include "common/byte_view.h"
#include "common/catalogue.h"
#include "common/error_codes.h"
#include "platform/linux/unique_fd.h"
#include "platform/linux/win32_file.h"
#include "platform/windows/hive/check.h"
#include "platform/windows/hive/format.h"
#include "platform/windows/hive/log.h"
#include "platform/windows/rewrite_request.h"
#include "platform/windows/unpack_request.h"
#include "texts/file_errors.h"

namespace Fdisk {
namespace {

using namespace HiveFormat;
using Common::ByteView;
using Common::Error;
using Common::ErrorRecord;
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
  // Another program of ours may be writing: once more then, as long as the numbers in front change meanwhile.
  for (int tries = 0; tries < 10; ++tries) {
    file.seek(0);
    file.readAll(&base, sizeof base);
    const std::uint64_t size = std::uint64_t{pageSize} + base.binsSize.value();
    if (file.hasError()) return file.takeError();
    if (!base.isValid() || size > largestHive || size > file.getSize() || size % pageSize != 0) return damaged();
    if (!base.isClean()) out.reserve(size + size / 4);  // its logs may add to it
    out.resize(size);
    file.seek(0);
    file.readAll(out.data(), out.size());
    BaseBlock after;
    file.seek(0);
    file.readAll(&after, sizeof after);
    if (file.hasError()) return file.takeError();
    if (std::memcmp(&after, out.data(), sizeof after) == 0) return {};
  }
  return ErrorRecord::create(ErrorCode::fileSharing);
}

Bytes readLog(i_dir& folder, const Common::WString& name, Error& error) {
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
Error replayLogs(i_dir& folder, const Common::WString& name, Bytes& hive) {
  Error error;
  std::vector<Bytes> logs;
  for (const char16_t* suffix : hiveLogSuffixes) logs.push_back(readLog(folder, name + suffix, error));
  if (error.failed()) return error;
  return applyHiveLogs(logs, hive) ? Error() : damaged();
}

/// The offsets of the pages behind the base block that differ, or are new.
std::vector<std::uint32_t> findChangedPages(const Bytes& stored, const Bytes& changed) {
  std::vector<std::uint32_t> pages;
  for (std::size_t page = pageSize; page < changed.size(); page += pageSize) {
    if (page >= stored.size() || std::memcmp(stored.data() + page, changed.data() + page, pageSize) != 0) {
      pages.push_back(static_cast<std::uint32_t>(page));
    }
  }
  return pages;
}

void write(rio_file& file, std::uint64_t place, std::span<const std::byte> bytes) {
  file.seek(place);
  file.writeAll(bytes.data(), bytes.size());
}

Error writePages(rio_file& file, const Bytes& changed, std::span<const std::uint32_t> pages) {
  for (const std::uint32_t page : pages) write(file, page, std::span(changed).subspan(page, pageSize));
  file.flush();
  return file.error();
}

Error writeBase(rio_file& file, const Bytes& hive) {
  write(file, 0, std::span(hive).first(sizeof(BaseBlock)));
  file.flush();
  return file.error();
}

/// While its pages are of two states, the file has the marked base block.
Error writeOver(rio_file& file, const Bytes& marked, const Bytes& hive, std::span<const std::uint32_t> pages) {
  Error error = writeBase(file, marked);
  if (error.ok()) error = writePages(file, hive, pages);
  return error.ok() ? writeBase(file, hive) : error;
}

/// Into other clusters, which take the place of the old ones at once. Nothing when the volume can't do that.
std::optional<Error> writeBeside(rio_file& file, const Bytes& hive) {
  RewriteRequest request;
  request.contents = hive;
  file.control(request);
  const Error refusal = file.takeError();
  if (refusal.code() == ErrorCode::fileNotSupported || refusal.code() == ErrorCode::fileNoSpace) return std::nullopt;
  if (refusal.failed()) return refusal;
  file.flush();
  return file.error();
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
  logName_ = Common::WString(name) + hiveLogSuffixes[0];

  std::unique_ptr<ri_file> read;
  if (readOnly)
    read = folder_->openRead(name, true);
  else
    file_ = folder_->openReadWrite(name);
  if (!read && !file_) return folder_->error();
  if (Error error = readHive(read ? *read : static_cast<ri_file&>(*file_), stored_); error.failed()) return error;

  const bool isClean = baseOf(stored_).isClean();
  if (readOnly) {
    // Without its logs it is read as it is. Nothing will be compared with the file, so no copy is kept.
    Bytes hive = std::exchange(stored_, {});
    if (!isClean) std::ignore = replayLogs(*folder_, name, hive);
    return openCopy(hive);
  }
  if (!isClean) {
    replayed_.reserve(stored_.capacity());
    replayed_ = stored_;
    // Marking it as clean without its logs would lose what they hold.
    if (Error error = replayLogs(*folder_, name, replayed_); error.failed()) return error;
  }
  return isHiveWhole(contents()) ? openCopy(contents()) : damaged();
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
  if (error.ok() && !findChangedPages(contents(), changed).empty()) {
    BaseBlock base = baseOf(contents());
    base.primarySequence = base.secondarySequence = base.primarySequence.value() + 1;
    base.binsSize = static_cast<std::uint32_t>(changed.size() - pageSize);
    base.written = (Common::currentTimeMillis() + 11644473600000) * 10000;
    setBase(changed, base);
    error = store(std::move(changed));
  }
  return error.ok() ? error : giveUp(error);
}

Error Hive::store(Bytes changed) {
  if (const std::optional<Error> outcome = writeBeside(*file_, changed)) {
    if (outcome->failed()) return *outcome;
    stored_ = std::move(changed);
    replayed_.clear();
    return {};
  }
  Error error = prepareChangeInPlace(*file_);
  if (error.ok()) error = writeReplayed();
  return error.ok() ? writeInPlace(std::move(changed)) : error;
}

/// The copy may hold half a change, or one that the file doesn't have.
Error Hive::giveUp(Error failure) {
  if (failure_.ok()) failure_ = std::move(failure);
  isEdited_ = false;
  if (!file_) return failure_;
  file_.reset();
  std::ignore = openCopy(contents());
  return failure_;
}

/// Before our own log takes the place of Windows'. Until the base block is written they can be replayed once more.
Error Hive::writeReplayed() {
  if (replayed_.empty()) return {};
  const std::vector<std::uint32_t> pages = findChangedPages(stored_, replayed_);
  const auto firstNew = std::lower_bound(pages.begin(), pages.end(), stored_.size());
  Error error = writePages(*file_, replayed_, {firstNew, pages.end()});
  if (error.ok()) error = writePages(*file_, replayed_, {pages.begin(), firstNew});
  if (error.ok()) error = writeBase(*file_, replayed_);
  if (error.ok()) stored_ = std::exchange(replayed_, {});
  return error;
}

/// The pages go into the log before the hive is marked as being changed, so from then on the change can be finished.
Error Hive::writeInPlace(Bytes changed) {
  const std::vector<std::uint32_t> pages = findChangedPages(stored_, changed);
  const auto firstNew = std::lower_bound(pages.begin(), pages.end(), stored_.size());
  BaseBlock base = baseOf(stored_);
  base.primarySequence = baseOf(changed).primarySequence.value();
  Bytes marked(sizeof base);
  setBase(marked, base);

  // Behind the old end first: a full disk shows before anything else is touched.
  Error error = writePages(*file_, changed, {firstNew, pages.end()});
  if (error.failed()) return error;
  const auto log = folder_->create(logName_.c_str());
  if (!log) return folder_->error();
  write(*log, 0, makeHiveLog(changed, pages));
  log->flush();
  if (log->hasError()) return log->takeError();

  const std::span<const std::uint32_t> oldPages(pages.begin(), firstNew);
  error = writeOver(*file_, marked, changed, oldPages);
  if (error.ok()) {
    stored_ = std::move(changed);
    return {};
  }
  // A Windows before 8.1 can't finish the change by this log. If the disk takes writes again, it gets the old hive.
  file_->takeError();
  if (writeOver(*file_, marked, stored_, oldPages).ok()) return error;
  return ErrorRecord::createWide(hiveHalfWritten, catalogueTexts[Text::registryHalfWritten]).setCause(error);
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
