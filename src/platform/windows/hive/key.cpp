#include "platform/windows/hive/key.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "common/byte_view.h"
#include "common/error_codes.h"
#include "platform/windows/hive/format.h"

namespace Fdisk {
namespace {

using Common::ErrorRecord;
using Common::WString;
using Common::WStringView;
namespace ErrorCode = Common::ErrorCode;

constexpr std::size_t longestKeyName = 255;

struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using FromHivex = std::unique_ptr<T, Free>;

/// A list that ends with 0; nothing for one that can't be read.
template <class T>
std::vector<T> toVector(T* list) {
  const FromHivex<T> owner(list);
  std::vector<T> out;
  for (; list && *list; ++list) out.push_back(*list);
  return out;
}

/// Nothing for a name that can't be read.
std::optional<WString> toName(char* text) {
  const FromHivex<char> owner(text);
  return text ? std::optional(Common::fromUtf8(text)) : std::nullopt;
}

bool isSameName(std::optional<WString> stored, WString name) {
  if (!stored) return false;
  Common::toUpper(*stored);
  Common::toUpper(name);
  return *stored == name;
}

/// A value as it is stored. Its type may be one that the library's enumeration doesn't have.
struct StoredValue {
  WString name;
  std::uint32_t type = hive_t_REG_NONE;
  std::vector<char> data;
};

std::optional<StoredValue> readValue(hive_h* hive, hive_value_h value) {
  std::uint32_t type = 0;
  std::size_t size = 0;
  const FromHivex<char> data(hivex_value_value(hive, value, reinterpret_cast<hive_type*>(&type), &size));
  auto name = toName(hivex_value_key(hive, value));
  if (!data || !name) return std::nullopt;
  return StoredValue{std::move(*name), type, {data.get(), data.get() + size}};
}

std::optional<StoredValue> findValue(hive_h* hive, hive_node_h node, const WString& name) {
  for (const hive_value_h value : toVector(hivex_node_values(hive, node))) {
    if (isSameName(toName(hivex_value_key(hive, value)), name)) return readValue(hive, value);
  }
  return std::nullopt;
}

/// Puts a value in the place of the one with its name, or without one removes that name. The library writes all values
/// of a key anew, so every one must be readable, and small enough to be written as it was.
Common::Error changeValues(Hive& hive, hive_node_h node, const WString& name, const StoredValue* replacement) {
  std::vector<StoredValue> values;
  bool found = false;
  for (const hive_value_h handle : toVector(hivex_node_values(hive.handle(), node))) {
    auto value = readValue(hive.handle(), handle);
    if (!value) return ErrorRecord::create(ErrorCode::fileCorrupt);
    const bool isMeant = isSameName(value->name, name);
    found |= isMeant;
    if (!isMeant)
      values.push_back(std::move(*value));
    else if (replacement)
      values.push_back({value->name, replacement->type, replacement->data});
  }
  if (!found && !replacement) return ErrorRecord::create(ErrorCode::fileNotFound);
  if (!found) values.push_back(*replacement);

  std::vector<std::string> names;
  for (const StoredValue& value : values) {
    if (value.data.size() > HiveFormat::largestPlainValue) return ErrorRecord::create(ErrorCode::fileNotSupported);
    names.push_back(Common::toUtf8(value.name));
  }
  std::vector<hive_set_value> records(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    records[i].key = names[i].data();
    std::memcpy(&records[i].t, &values[i].type, sizeof values[i].type);
    records[i].len = values[i].data.size();
    records[i].value = values[i].data.data();
  }
  return hive.change(
      [&](hive_h* handle) { return hivex_node_set_values(handle, node, records.size(), records.data(), 0) == 0; });
}

WString toText(const std::vector<char>& data) {
  return Common::ByteView(data.data(), data.size()).wideText(0, data.size() / 2);
}

std::vector<char> toData(const void* bytes, std::size_t size) {
  const auto* first = static_cast<const char*>(bytes);
  return {first, first + size};
}

template <class T>
std::vector<char> toNumberData(T value) {
  return toData(&value, sizeof value);
}

NamedVars::Var toVar(const StoredValue& value) {
  const WString text = toText(value.data);
  const Common::ByteView bytes(value.data.data(), value.data.size());
  switch (value.type) {
    case hive_t_REG_SZ:
      return {"SZ", text.substr(0, text.find(u'\0'))};
    case hive_t_REG_EXPAND_SZ:
      return {"ESZ", text.substr(0, text.find(u'\0'))};
    case hive_t_REG_MULTI_SZ: {
      // An empty text ends the list.
      const std::size_t end = text.starts_with(u'\0') ? 0 : text.find(WStringView(u"\0\0", 2));
      return {"MSZ", end == 0 ? WString() : text.substr(0, end == WString::npos ? end : end + 1)};
    }
    case hive_t_REG_DWORD:
      if (const auto number = bytes.at<std::uint32_t>(0); number && bytes.size() == 4) return {"DW", ULong(*number)};
      break;
    case hive_t_REG_QWORD:
      if (const auto number = bytes.at<std::uint64_t>(0); number && bytes.size() == 8) return {"QW", *number};
      break;
    default:
      break;
  }
  return {"BNR", value.data};
}

/// Nothing for a type that isn't known.
std::optional<StoredValue> fromVar(const NamedVars::Var& var) {
  constexpr std::pair<std::string_view, std::uint32_t> textTypes[] = {
      {"SZ", hive_t_REG_SZ}, {"ESZ", hive_t_REG_EXPAND_SZ}, {"MSZ", hive_t_REG_MULTI_SZ}};
  const std::string& type = var.name();
  for (const auto& [name, number] : textTypes) {
    if (type != name) continue;
    const auto& text = var.get<WString>();
    return StoredValue{{}, number, toData(text.c_str(), (text.size() + 1) * 2)};  // with the closing NUL
  }
  if (type == "DW") return StoredValue{{}, hive_t_REG_DWORD, toNumberData<std::uint32_t>(var.get<ULong>())};
  if (type == "QW" && var.holds<std::int64_t>()) {
    return StoredValue{{}, hive_t_REG_QWORD, toNumberData(var.get<std::int64_t>())};
  }
  if (type == "QW") return StoredValue{{}, hive_t_REG_QWORD, toNumberData(var.get<std::uint64_t>())};
  if (type == "BNR") return StoredValue{{}, hive_t_REG_BINARY, var.get<std::vector<char>>()};
  return std::nullopt;
}

/// Where a listing met a value. While the hive is unchanged, that saves searching all values for each of them.
struct ListedValue {
  WString name;
  hive_value_h place = 0;
  std::uint64_t edition = 0;
};

class HiveValue final : public RegValue {
 public:
  HiveValue(std::shared_ptr<Hive> hive, hive_node_h node, ListedValue listed)
      : hive_(std::move(hive)), node_(node), listed_(std::move(listed)) {}

  NamedVars::Var get() override {
    const Common::ScopedLock guard(hive_->lock);
    const bool isStillThere = listed_.place && listed_.edition == hive_->edition();
    const auto value =
        isStillThere ? readValue(hive_->handle(), listed_.place) : findValue(hive_->handle(), node_, listed_.name);
    hive_->lastError = value ? Common::Error() : ErrorRecord::create(ErrorCode::fileNotFound);
    return value ? toVar(*value) : NamedVars::Var();
  }

  bool set(const NamedVars::Var& var) override {
    auto value = fromVar(var);
    if (!value) return false;
    const Common::ScopedLock guard(hive_->lock);
    value->name = listed_.name;
    if (value->type == hive_t_REG_BINARY) {
      // What was read as binary for want of a better type keeps its own.
      const auto before = findValue(hive_->handle(), node_, listed_.name);
      if (before && toVar(*before).name() == "BNR") value->type = before->type;
    }
    hive_->lastError = changeValues(*hive_, node_, listed_.name, &*value);
    return hive_->lastError.ok();
  }

  WString name() override { return listed_.name; }

 private:
  std::shared_ptr<Hive> hive_;
  hive_node_h node_;
  ListedValue listed_;
};

/// Over items that are made when they are asked for.
template <class T, class Item>
class HiveIterator final : public RegKey::Iterator<T> {
 public:
  using Make = std::function<std::unique_ptr<T>(const Item&)>;
  HiveIterator(std::vector<Item> items, Make make) : items_(std::move(items)), make_(std::move(make)) {}
  void next() override { ++index_; }
  bool isValid() override { return index_ < items_.size(); }
  std::unique_ptr<T> current() override { return isValid() ? make_(items_[index_]) : nullptr; }

 private:
  std::vector<Item> items_;
  Make make_;
  std::size_t index_ = 0;
};

/// 0 when there is none.
hive_node_h findChild(hive_h* hive, hive_node_h node, const WString& name) {
  for (const hive_node_h child : toVector(hivex_node_children(hive, node))) {
    if (isSameName(toName(hivex_node_name(hive, child)), name)) return child;
  }
  return 0;
}

/// Windows finds a key by a hash of its name, which the library gets right for ASCII alone.
bool canBeKey(const WString& name) {
  return name.size() <= longestKeyName &&
         std::all_of(name.begin(), name.end(), [](char16_t unit) { return unit < 128; });
}

std::vector<WString> splitPath(WStringView path) {
  std::vector<WString> names;
  while (!path.empty()) {
    const WStringView name = path.substr(0, path.find(u'\\'));
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    if (!name.empty()) names.emplace_back(name);
  }
  return names;
}

}  // namespace

std::unique_ptr<RegKey> HiveKey::openRoot(std::shared_ptr<Hive> hive) {
  const hive_node_h root = hivex_root(hive->handle());
  return std::make_unique<HiveKey>(std::move(hive), root);
}

WString HiveKey::name() {
  const Common::ScopedLock guard(hive_->lock);
  return toName(hivex_node_name(hive_->handle(), node_)).value_or(u"");
}

std::unique_ptr<RegKey::Iterator<RegValue>> HiveKey::valueIterator() {
  const Common::ScopedLock guard(hive_->lock);
  std::vector<ListedValue> values;
  for (const hive_value_h value : toVector(hivex_node_values(hive_->handle(), node_))) {
    if (auto name = toName(hivex_value_key(hive_->handle(), value))) {
      values.push_back({std::move(*name), value, hive_->edition()});
    }
  }
  return std::make_unique<HiveIterator<RegValue, ListedValue>>(std::move(values),
                                                               [hive = hive_, node = node_](const ListedValue& value) {
                                                                 return std::make_unique<HiveValue>(hive, node, value);
                                                               });
}

std::unique_ptr<RegKey::Iterator<RegKey>> HiveKey::keyIterator() {
  const Common::ScopedLock guard(hive_->lock);
  return std::make_unique<HiveIterator<RegKey, hive_node_h>>(
      toVector(hivex_node_children(hive_->handle(), node_)),
      [hive = hive_](hive_node_h node) { return std::make_unique<HiveKey>(hive, node); });
}

std::unique_ptr<RegValue> HiveKey::value(const char16_t* name) {
  return std::make_unique<HiveValue>(hive_, node_, ListedValue{name ? name : u""});
}

bool HiveKey::deleteValue(const char16_t* name) {
  const Common::ScopedLock guard(hive_->lock);
  hive_->lastError = changeValues(*hive_, node_, name, nullptr);
  return hive_->lastError.ok();
}

std::unique_ptr<RegKey> HiveKey::openKey(const char16_t* path) {
  const Common::ScopedLock guard(hive_->lock);
  hive_node_h node = node_;
  for (const WString& name : splitPath(path)) {
    if (node) node = findChild(hive_->handle(), node, name);
  }
  hive_->lastError = node ? Common::Error() : ErrorRecord::create(ErrorCode::fileNotFound);
  return node ? std::make_unique<HiveKey>(hive_, node) : nullptr;
}

std::unique_ptr<RegKey> HiveKey::createKey(const char16_t* path, unsigned) {
  const Common::ScopedLock guard(hive_->lock);
  hive_node_h node = node_;
  const std::vector<WString> names = splitPath(path);
  auto missing = names.begin();
  for (; missing != names.end(); ++missing) {
    const hive_node_h child = findChild(hive_->handle(), node, *missing);
    if (!child) break;
    node = child;
  }
  if (!std::all_of(missing, names.end(), canBeKey)) {
    hive_->lastError = ErrorRecord::create(ErrorCode::fileBadName);
  } else if (missing == names.end()) {
    hive_->lastError = {};
  } else {
    hive_->lastError = hive_->change([&](hive_h* handle) {
      for (; node && missing != names.end(); ++missing) {
        node = hivex_node_add_child(handle, node, Common::toUtf8(*missing).c_str());
      }
      return node != 0;
    });
  }
  return hive_->lastError.ok() ? std::make_unique<HiveKey>(hive_, node) : nullptr;
}

bool HiveKey::remove(const char16_t* path, bool withSubkeys) {
  const Common::ScopedLock guard(hive_->lock);
  const auto key = openKey(path);
  if (!key) return false;
  const hive_node_h node = static_cast<HiveKey&>(*key).node_;
  if (node == node_ || (!withSubkeys && hivex_node_nr_children(hive_->handle(), node) != 0)) {
    hive_->lastError = ErrorRecord::create(ErrorCode::fileIsDirectory);
  } else {
    hive_->lastError = hive_->change([&](hive_h* handle) { return hivex_node_delete_child(handle, node) == 0; });
  }
  return hive_->lastError.ok();
}

bool HiveKey::deleteKey(const char16_t* path) { return remove(path, false); }
bool HiveKey::deleteKeyTree(const char16_t* path, unsigned) { return remove(path, true); }

Common::Error HiveKey::writeTogether(const std::function<void()>& changes) {
  const Common::ScopedLock guard(hive_->lock);
  return hive_->lastError = hive_->writeTogether(changes);
}

Common::Error HiveKey::lastError() const {
  const Common::ScopedLock guard(hive_->lock);
  return hive_->lastError;
}

}  // namespace Fdisk
