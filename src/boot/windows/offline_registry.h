// The way into the registry of a Windows that isn't running.
#pragma once

#include <memory>

#include "platform/windows/registry.h"

namespace kel {

using KeyPtr = std::unique_ptr<Fdisk::RegKey>;
using ValuePtr = std::unique_ptr<Fdisk::RegValue>;

enum class ValueType : std::uint32_t { text, texts, expandedText, dword, qword, binary };

/// The folder of the hives, or null.
std::unique_ptr<rio_dir> openConfigDirectory(i_dir& root, const Common::WString& systemRoot);
/// Null, with the reason, when the file isn't there or can't be used. No other registry stands in for it.
KeyPtr openHive(i_dir& configDirectory, const char16_t* name, bool readOnly, Common::Error* reason = nullptr);

// These trace what they miss.
[[nodiscard]] Common::Error openSubKey(Fdisk::RegKey& key, const Common::WString& path, KeyPtr& out);
/// An empty path means the key itself. That there is no such value shows when it is read.
[[nodiscard]] Common::Error openValue(Fdisk::RegKey& key, const Common::WString& path, const char16_t* name,
                                      KeyPtr& subkey, ValuePtr& out);
/// ValueType::text takes all three kinds of text.
[[nodiscard]] Common::Error checkValueType(Fdisk::RegValue& value, const Fdisk::NamedVars::Var& data, ValueType type);
[[nodiscard]] Common::Error readDwordValue(Fdisk::RegValue& value, std::uint32_t& out);
[[nodiscard]] Common::Error readDword(Fdisk::RegKey& key, const Common::WString& path, const char16_t* name,
                                      std::uint32_t& out);
[[nodiscard]] Common::Error openCurrentControlSet(Fdisk::RegKey& system, KeyPtr& out);

// Changes throw BootError::hiveNotChanged when the hive doesn't take them, so that RegKey::writeTogether writes none.
void setValue(Fdisk::RegValue& value, const Fdisk::NamedVars::Var& data);
void setValue(Fdisk::RegKey& key, const char16_t* name, const Fdisk::NamedVars::Var& data);
KeyPtr createKey(Fdisk::RegKey& parent, const Common::WString& path);

/// For loops. No iterator has none.
template <class T>
std::vector<std::unique_ptr<T>> all(const std::unique_ptr<Fdisk::RegKey::Iterator<T>>& iterator) {
  std::vector<std::unique_ptr<T>> items;
  for (; iterator && iterator->isValid(); iterator->next()) {
    if (auto item = iterator->current()) items.push_back(std::move(item));
  }
  return items;
}

}  // namespace kel
