// Named values of fixed type: properties of disks and partitions, parameters of operations, registry values.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>

#include "fdisk/error.h"

namespace Fdisk {

/// A 32-bit number that is another type than unsigned int: named values tell the two apart.
class ULong {
 public:
  ULong(std::uint32_t value = 0) : value_(value) {}
  operator std::uint32_t() const { return value_; }

 private:
  std::uint32_t value_;
};

namespace NamedVars {

class Error : public Fdisk::Error {
  using Fdisk::Error::Error;
};

/// The name is the identity. The flag goes into a value that is stored under it for the first time.
struct Key {
  std::string_view name;
  std::uint32_t flag = 0;
};

/// A key that knows the type of its value, so that no caller can store or ask for another by mistake.
template <class T>
struct KeyOf : Key {
  constexpr explicit KeyOf(std::string_view keyName) : Key{keyName} {}
};

/// A value with its name. Flag 1 makes it read-only.
class VarBase {
 public:
  VarBase(std::string name, std::uint32_t flag) : name(std::move(name)), flag(flag) {}
  virtual ~VarBase() = default;
  virtual std::unique_ptr<VarBase> clone() const = 0;
  virtual const std::type_info& valueType() const = 0;
  virtual const void* valueAddress() const = 0;

  std::string name;
  std::uint32_t flag;
};

template <class T>
class FdiskNamedVarsVarT : public VarBase {
 public:
  FdiskNamedVarsVarT(std::string name, std::uint32_t flag, T value)
      : VarBase(std::move(name), flag), value(std::move(value)) {}
  std::unique_ptr<VarBase> clone() const override { return std::make_unique<FdiskNamedVarsVarT>(*this); }
  const std::type_info& valueType() const override { return typeid(T); }
  const void* valueAddress() const override { return &value; }

  T value;
};

template <class T>
using VarT = FdiskNamedVarsVarT<T>;

/// Owns one value; copies never share it.
class Var {
 public:
  Var() : Var(std::make_unique<VarT<int>>(std::string(), 0, 0)) {}
  explicit Var(std::unique_ptr<VarBase> value) : value_(std::move(value)) {}
  template <class T>
  Var(std::string name, T value) : value_(std::make_unique<VarT<T>>(std::move(name), 0, std::move(value))) {}
  Var(const Var& other) : value_(other.value_->clone()) {}
  Var(Var&&) noexcept = default;
  Var& operator=(Var other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }
  virtual ~Var() = default;

  const std::string& name() const { return value_->name; }
  std::uint32_t flag() const { return value_->flag; }

  template <class T>
  bool holds() const {
    return value_->valueType() == typeid(T);
  }

  template <class T>
  const T& get() const {
    if (!holds<T>()) throw Error(Common::ErrorCode::valueWrongType);
    return *static_cast<const T*>(value_->valueAddress());
  }

  template <class T>
  void set(T value) {
    if (flag() == 1) throw Error(Common::ErrorCode::valueReadOnly);
    value_ = std::make_unique<VarT<T>>(name(), 0, std::move(value));
  }

 private:
  std::unique_ptr<VarBase> value_;
};

class VarContainer {
 public:
  using Map = std::map<std::string, Var, std::less<>>;

  virtual ~VarContainer() = default;
  VarContainer() = default;
  VarContainer(const VarContainer&) = default;
  VarContainer& operator=(const VarContainer&) = default;

  /// Makes an int 0 with an empty name when there is no such value.
  Var& operator[](const Key& key) { return vars_[std::string(key.name)]; }
  bool contains(const Key& key) const { return vars_.contains(key.name); }

  template <class T>
  T get(const Key& key) const {
    const auto found = vars_.find(key.name);
    if (found == vars_.end()) throw Error(Common::ErrorCode::valueMissing);
    return found->second.get<T>();
  }

  template <class T>
  T getOr(const Key& key, T fallback) const {
    return vars_.contains(key.name) ? get<T>(key) : fallback;
  }

  template <class T>
  T getRequired(const Key& key) const {
    if (!vars_.contains(key.name)) throw Fdisk::Error(Common::ErrorCode::parameterMissing);
    return get<T>(key);
  }

  template <class T>
  Common::Error set(const Key& key, T value) {
    const auto found = vars_.find(key.name);
    if (found == vars_.end()) {
      vars_.emplace(key.name, Var(std::make_unique<VarT<T>>(std::string(key.name), key.flag, std::move(value))));
    } else if (found->second.flag() == 1) {
      return coreError(Common::ErrorCode::valueReadOnly);
    } else {
      found->second.set(std::move(value));
    }
    return {};
  }

  template <class T>
  Common::Error set(std::string_view name, T value) {
    return set<T>(Key{name}, std::move(value));
  }

  // With the type that the key names.
  template <class T>
  T get(const KeyOf<T>& key) const {
    return get<T>(Key(key));
  }
  template <class T, class Value>
  T getOr(const KeyOf<T>& key, Value&& fallback) const {
    return getOr<T>(Key(key), static_cast<T>(std::forward<Value>(fallback)));
  }
  template <class T>
  T getRequired(const KeyOf<T>& key) const {
    return getRequired<T>(Key(key));
  }
  template <class T, class Value>
  Common::Error set(const KeyOf<T>& key, Value&& value) {
    return set<T>(Key(key), static_cast<T>(std::forward<Value>(value)));
  }

  /// Throws if one of these is there with another type, also where it won't be read.
  template <class... T>
  void requireTypes(const KeyOf<T>&... keys) const {
    (static_cast<void>(getOr<T>(Key(keys), T())), ...);
  }

  Map::iterator find(const Key& key) { return vars_.find(key.name); }
  Map::iterator begin() { return vars_.begin(); }
  Map::iterator end() { return vars_.end(); }
  void erase(Map::iterator position);
  void erase(Map::iterator first, Map::iterator last) { vars_.erase(first, last); }
  void clear() { vars_.clear(); }

 private:
  Map vars_;
};

}  // namespace NamedVars
}  // namespace Fdisk
