// Keys and values of a Windows registry: the program's own, or that of an installed system.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "common/text.h"
#include "fdisk/named_vars.h"
#include "platform/windows/directory.h"

namespace Fdisk {

/// The predefined keys that every path begins under.
namespace RegRoot {
inline constexpr std::uint32_t classes = 0x80000000;
inline constexpr std::uint32_t user = 0x80000001;
inline constexpr std::uint32_t machine = 0x80000002;
}  // namespace RegRoot

/// A value, which need not exist until it is set.
///
/// The name of the NamedVars::Var that carries the data is the value's type:
///   "SZ", "ESZ", "MSZ"  Common::WString; the texts of "MSZ" each end with a NUL
///   "DW"                Fdisk::ULong
///   "QW"                std::uint64_t; set() takes std::int64_t too
///   "BNR"               std::vector<char>; data of any other type reads as this
class RegValue {
 public:
  virtual ~RegValue() = default;
  /// An int 0 with an empty name when there is no such value.
  virtual NamedVars::Var get() = 0;
  /// False when it could not be stored or the type is unknown. Throws 0x100802 when the data doesn't fit its type.
  [[nodiscard]] virtual bool set(const NamedVars::Var& value) = 0;
  virtual Common::WString name() = 0;
};

/// Paths have backslashes between their names, which are found without regard to case. What can't be opened or made is
/// null, and lastError says why.
class RegKey {
 public:
  template <class T>
  class Iterator {
   public:
    virtual ~Iterator() = default;
    virtual void next() = 0;
    virtual bool isValid() = 0;
    virtual std::unique_ptr<T> current() = 0;
  };

  virtual ~RegKey() = default;
  virtual Common::WString name() = 0;
  virtual std::unique_ptr<Iterator<RegValue>> valueIterator() = 0;
  virtual std::unique_ptr<Iterator<RegKey>> keyIterator() = 0;
  virtual std::unique_ptr<RegValue> value(const char16_t* name) = 0;
  std::unique_ptr<RegValue> findValue(const char16_t* name) { return value(name); }
  [[nodiscard]] virtual bool deleteValue(const char16_t* name) = 0;
  /// Opens the key when it exists. New names are ASCII.
  virtual std::unique_ptr<RegKey> createKey(const char16_t* path, unsigned options = 0) = 0;
  virtual std::unique_ptr<RegKey> openKey(const char16_t* path) = 0;
  /// Refuses a key that has subkeys.
  [[nodiscard]] virtual bool deleteKey(const char16_t* name) = 0;
  [[nodiscard]] virtual bool deleteKeyTree(const char16_t* name, unsigned flags = 0) = 0;
  /// The changes that the function makes in this key's hive are stored at its end, all or none.
  [[nodiscard]] virtual Common::Error writeTogether(const std::function<void()>& changes) {
    changes();
    return {};
  }
  /// The outcome of the last operation in this key's hive.
  virtual Common::Error lastError() const { return {}; }
};

/// A key of the Windows that the program runs on. Null on any other system: the program's own registry must not stand
/// in for it, or a repair would "succeed" there.
std::unique_ptr<RegKey> openRegistryKey(std::uint32_t root, const char16_t* path, unsigned flag = 0);
/// A key of the program's registry. Read-only opens a key that exists; otherwise it is made when it is missing. Null
/// also below HKLM\BCD00000000 and all else that there is only on Windows.
std::unique_ptr<RegKey> openLiveRegistryKey(std::uint32_t root, const char16_t* path, bool readOnly);
/// The root key of a hive file; null when it is none, or can't be changed safely. Changes are in the file when the
/// operation that made them returns.
std::unique_ptr<RegKey> openHiveFile(i_dir& directory, const char16_t* path, bool readOnly,
                                     Common::Error* reason = nullptr);

}  // namespace Fdisk
