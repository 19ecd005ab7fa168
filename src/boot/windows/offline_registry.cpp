/*
 * Opens hive files from the folder of a Windows at rest and reads and changes their keys and
 * values. Readers go from folder to hive to key to value and return an Error at the first step
 * that fails; the functions that change something throw instead, which lets them be called in a
 * row without a test after each. Callers own the keys and values they get.
 */
#include "boot/windows/offline_registry.h"

#include <cstdio>

#include "boot/boot_errors.h"
#include "boot/files/texts.h"
#include "boot/views/trace.h"

namespace kel {

using Common::Error;
using Common::WString;
using Fdisk::RegKey;
using Fdisk::RegValue;
using Fdisk::NamedVars::Var;

static Error missingValue(const WString& name, Common::Site site = {}) {
  trace("Unable to open %s registry value", narrowBytes(name).c_str());
  return bootError(BootError::valueMissing, {}, site);
}

std::unique_ptr<rio_dir> openConfigDirectory(i_dir& root, const WString& systemRoot) {
  const auto windows = root.openDir(systemRoot.c_str());
  return windows ? windows->openDir(u"SYSTEM32\\CONFIG") : nullptr;
}

KeyPtr openHive(i_dir& configDirectory, const char16_t* name, bool readOnly, Error* reason) {
  Error failure;
  KeyPtr root = Fdisk::openHiveFile(configDirectory, name, readOnly, &failure);
  // The reason is written on success too, so an old error in the caller's variable doesn't
  // survive.
  if (reason) *reason = root ? Error() : bootError(BootError::hiveNotOpened, failure);
  return root;
}

Error openSubKey(RegKey& key, const WString& path, KeyPtr& out) {
  out = key.openKey(path.c_str());
  if (out) return {};
  trace("Unable to open %s registry key", narrowBytes(path).c_str());
  return bootError(BootError::keyMissing);
}

Error openValue(RegKey& key, const WString& path, const char16_t* name, KeyPtr& subkey, ValuePtr& out) {
  // A key left from an earlier call would otherwise be used in place of the given one when the
  // path is empty.
  subkey.reset();
  if (!path.empty()) {
    if (Error error = openSubKey(key, path, subkey); error.failed()) return error;
  }
  out = (subkey ? *subkey : key).value(name);
  return out ? Error() : missingValue(name);
}

Error checkValueType(RegValue& value, const Var& data, ValueType type) {
  // In the order of ValueType, whose number is the index here; a new type has to be put at the
  // same place in both.
  constexpr std::array<std::string_view, 6> tags = {"SZ", "MSZ", "ESZ", "DW", "QW", "BNR"};
  const std::string& tag = data.name();
  // An empty tag is how a value that doesn't exist shows itself.
  if (tag.empty()) return missingValue(value.name());
  if (tag == tags.at(static_cast<std::size_t>(type)) || (type == ValueType::text && tag.ends_with("SZ"))) return {};
  trace("%s registry value type is not desired", narrowBytes(value.name()).c_str());
  return bootError(BootError::valueOfOtherType);
}

Error readDwordValue(RegValue& value, std::uint32_t& out) {
  const Var data = value.get();
  Error error = checkValueType(value, data, ValueType::dword);
  if (error.ok()) out = data.get<Fdisk::ULong>();
  return error;
}

Error readDword(RegKey& key, const WString& path, const char16_t* name, std::uint32_t& out) {
  // Declared before the value, so that the key is released after it.
  KeyPtr subkey;
  ValuePtr value;
  const Error error = openValue(key, path, name, subkey, value);
  return error.ok() ? readDwordValue(*value, out) : error;
}

// CurrentControlSet is a link that Windows makes while it runs, so here the number in Select
// stands in for it: 1 leads to "ControlSet001". Even ten digits fit the buffer, with 21 bytes of
// 24.
Error openCurrentControlSet(RegKey& system, KeyPtr& out) {
  std::uint32_t number = 0;
  if (Error error = readDword(system, u"Select", u"Current", number); error.failed()) return error;
  char name[24];
  std::snprintf(name, sizeof name, "ControlSet%03u", number);
  return openSubKey(system, widenBytes(name), out);
}

void setValue(RegValue& value, const Var& data) {
  if (!value.set(data)) throw bootError(BootError::hiveNotChanged);
}

void setValue(RegKey& key, const char16_t* name, const Var& data) {
  if (!key.value(name)->set(data)) throw bootError(BootError::hiveNotChanged, key.lastError());
}

// The result is never null, so callers may use it at once.
KeyPtr createKey(RegKey& parent, const WString& path) {
  KeyPtr key = parent.createKey(path.c_str());
  if (!key) throw bootError(BootError::hiveNotChanged, parent.lastError());
  return key;
}

}  // namespace kel
