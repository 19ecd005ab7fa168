#include "platform/windows/directory.h"

#include <atomic>

#include "common/error_codes.h"

using Common::ErrorRecord;
namespace ErrorCode = Common::ErrorCode;

std::nullptr_t i_dir::failNotSupported() {
  setError(ErrorRecord::create(ErrorCode::fileNotSupported));
  return nullptr;
}

i_dir::Dir i_dir::openSelf() { return openDir(u"."); }
i_dir::Dir i_dir::openTempDir() { return failNotSupported(); }
std::uint32_t i_dir::driveType() { return EntryKind::otherRoot; }
void i_dir::label(char16_t*, std::size_t) { failNotSupported(); }
bool i_dir::isSeparator(char16_t unit) const { return unit == u'/' || unit == u'\\'; }
char16_t i_dir::separator() const { return u'\\'; }

namespace {
Common::Error notSupported() { return ErrorRecord::create(ErrorCode::fileNotSupported); }
}  // namespace

void o_dir::createHardLink(const char16_t*, const char16_t*) { setError(notSupported()); }
void o_dir::createLink(const char16_t*, const char16_t*) { setError(notSupported()); }
void o_dir::setSecurity(const char16_t*, std::span<const std::byte>) { setError(notSupported()); }
void o_dir::setAttributes(const char16_t*, std::uint32_t) { setError(notSupported()); }
void o_dir::setMode(const char16_t*, std::uint32_t) { setError(notSupported()); }
void o_dir::setOwner(const char16_t*, std::uint32_t, std::uint32_t) { setError(notSupported()); }
void o_dir::makeNode(const char16_t*, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
  setError(notSupported());
}
void o_dir::control(ControlRequest&) { setError(notSupported()); }

rio_dir::Both rio_dir::openReadWriteById(const file_identifier*, bool) { return failNotSupported(); }
rio_dir::Both rio_dir::openReadWriteAt(iterator*, bool) { return failNotSupported(); }
rio_dir::Both rio_dir::openReadWrite(const char16_t*, bool) { return failNotSupported(); }
rio_dir::Both rio_dir::create(const char16_t*, bool) { return failNotSupported(); }

o_dir::Out rio_dir::openWriteById(const file_identifier* id, bool shared) { return openReadWriteById(id, shared); }
o_dir::Out rio_dir::openWriteAt(iterator* entry, bool shared) { return openReadWriteAt(entry, shared); }
o_dir::Out rio_dir::openWrite(const char16_t* name, bool shared) { return openReadWrite(name, shared); }

CredentialsCallback setNetworkCredentialsCallback(CredentialsCallback callback, bool processWide) {
  static std::atomic<CredentialsCallback> ofProcess{nullptr};
  thread_local CredentialsCallback ofThread = nullptr;
  return processWide ? ofProcess.exchange(callback) : std::exchange(ofThread, callback);
}
