#include "common/error.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <map>
#include <new>

#include "common/error_codes.h"

namespace Common {

struct Error::Record {
  std::atomic<std::uint32_t> count{1};
  std::uint32_t code = 0;
  std::uint64_t site = 0;
  WString text;
  std::map<std::string, Field, std::less<>> fields;
  Error cause;

  Record() = default;
  Record(const Record& other)
      : code(other.code), site(other.site), text(other.text), fields(other.fields), cause(other.cause) {}
};

Error::Error(const Error& other) noexcept : record_(other.record_) {
  if (record_) record_->count.fetch_add(1, std::memory_order_relaxed);
}

Error::~Error() {
  if (record_ && record_->count.fetch_sub(1, std::memory_order_acq_rel) == 1) delete record_;
}

std::uint32_t Error::code() const noexcept { return record_ ? record_->code : 0; }
std::uint64_t Error::site() const { return record_ ? record_->site : 0; }
Error Error::cause() const { return record_ ? record_->cause : Error(); }
WString Error::describe() const { return record_ ? record_->text : WString(); }

Error::Record& Error::own() {
  if (record_->count.load(std::memory_order_acquire) != 1) *this = Error(new Record(*record_));
  return *record_;
}

Error& Error::setCause(Error cause) {
  if (cause.ok()) return *this;
  if (!record_) return *this = std::move(cause);
  if (record_ == ErrorRecord::outOfMemory().record_) return *this;
  own().cause.setCause(std::move(cause));
  return *this;
}

Error& Error::addHResult(std::int32_t result) {
  Error cause = ErrorRecord::create(ErrorCode::operatingSystem);
  cause.setField("code", std::int64_t{static_cast<std::uint32_t>(result)});
  return setCause(std::move(cause));
}

Error& Error::addWin32Error(std::uint32_t number) {
  const bool isWin32Number = static_cast<std::int32_t>(number) > 0;
  return addHResult(static_cast<std::int32_t>(isWin32Number ? 0x80070000 | (number & 0xFFFF) : number));
}

Error& Error::addNtStatus(std::uint32_t status) { return addHResult(static_cast<std::int32_t>(status | 0x10000000)); }

Error& Error::addErrno(int number) {
  Error cause = ErrorRecord::createNarrow(ErrorCode::operatingSystem, std::strerror(number));
  cause.setField("code", std::int64_t{0x80070000 | errnoToWin32(number)});
  return setCause(std::move(cause));
}

Error Error::find(std::uint32_t code) const {
  Error error = *this;
  while (error.failed() && error.code() != code) error = error.cause();
  return error;
}

const Error::Field* Error::field(std::string_view name) const {
  if (!record_) return nullptr;
  const auto found = record_->fields.find(name);
  if (found != record_->fields.end()) return &found->second;
  static const Field module = std::string("salvadex");
  return name == "$module" ? &module : nullptr;
}

Error& Error::setField(std::string_view name, Field value) {
  if (record_) own().fields.insert_or_assign(std::string(name), std::move(value));
  return *this;
}

Error ErrorRecord::create(std::uint32_t code, Site site) { return createWide(code, nullptr, site); }

Error ErrorRecord::createNarrow(std::uint32_t code, std::string_view text, Site site) {
  return createWide(code, fromUtf8(text).c_str(), site);
}

Error ErrorRecord::createWide(std::uint32_t code, const char16_t* textOrNull, Site site) {
  if (code == 0) return {};
  try {
    Error error(new Error::Record);
    error.record_->code = code;
    error.record_->site = site.id;
    if (textOrNull) error.record_->text = textOrNull;
    return error;
  } catch (const std::bad_alloc&) {
    return outOfMemory();
  }
}

Error ErrorRecord::createSystemStatus(std::uint32_t status, Site site) {
  return create(ErrorCode::systemStatus, site).addWin32Error(status);
}

const Error& ErrorRecord::outOfMemory() {
  static const Error error = [] {
    Error made(new Error::Record);
    made.record_->code = ErrorCode::noMemory;
    return made;
  }();
  return error;
}

std::uint32_t errnoToWin32(int number) {
  switch (number) {
    case 0:
      return 0;
    case ENOENT:
      return 2;
    case ENOTDIR:
    case ELOOP:
      return 3;
    case EACCES:
    case EPERM:
      return 5;
    case ENOMEM:
    case EMFILE:
    case ENFILE:
      return 8;
    case EROFS:
      return 19;
    case ENODEV:
    case ENXIO:
    case ENOMEDIUM:
      return 21;
    case EIO:
      return 23;
    case EBUSY:
    case ETXTBSY:
      return 32;
    case EAGAIN:
      return 33;
    case EOPNOTSUPP:
    case ENOSYS:
    case ENOTTY:
      return 50;
    case EINVAL:
      return 87;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return 112;
    case ENAMETOOLONG:
    case EILSEQ:
      return 123;
    case ENOTEMPTY:
      return 145;
    case EEXIST:
      return 183;
    case ECANCELED:
      return 1223;
    default:
      return 31;  // "a device attached to the system is not functioning": the general failure
  }
}

std::uint32_t win32ToFileError(std::uint32_t number, std::uint32_t fallback) {
  switch (number) {
    case 2:
    case 3:
      return ErrorCode::fileNotFound;
    case 5:
    case 1219:
    case 1326:
      return ErrorCode::fileAccessDenied;
    case 8:
      return ErrorCode::fileNoMemory;
    case 18:
    case 38:
      return ErrorCode::fileEnd;
    case 19:
      return ErrorCode::fileWriteProtected;
    case 21:
      return ErrorCode::fileNotReady;
    case 32:
    case 33:
      return ErrorCode::fileSharing;
    case 39:
    case 112:
      return ErrorCode::fileNoSpace;
    case 50:
    case 1005:
      return ErrorCode::fileNotSupported;
    case 53:
    case 67:
    case 1203:
    case 1231:
    case 1232:
      return ErrorCode::fileNetwork;
    case 123:
      return ErrorCode::fileBadName;
    case 145:
      return ErrorCode::fileIsDirectory;
    case 183:
      return ErrorCode::fileExists;
    case 1223:
      return ErrorCode::fileCancelled;
    default:
      return fallback;
  }
}

}  // namespace Common
