// What all objects of storage pools have in common, and how they read their properties and call their methods.
#pragma once

#include <set>

#include "fdisk/storage_spaces/wmi_client.h"

namespace Fdisk::StorageSpaces::Wmi {

// The value is empty, 0 or false when there is an error.
using ResultWithText = ErrorAnd<WString>;
using ResultWithBool = ErrorAnd<bool>;
using ResultWithUInt32 = ErrorAnd<std::uint32_t>;
using ResultWithUInt64 = ErrorAnd<std::uint64_t>;
using ResultWithValueSet = ErrorAnd<std::set<std::int32_t>>;
template <class Object>
using ErrorAndSharedRef = ErrorAnd<std::shared_ptr<Object>>;

class StorageObject {
 public:
  virtual ~StorageObject() = default;
  virtual ResultWithText ObjectId() const = 0;
  virtual ResultWithText UniqueId() const = 0;
};

class StorageSpaceObject : public virtual StorageObject {
 public:
  virtual ResultWithUInt32 HealthStatus() const = 0;
  virtual ResultWithValueSet OperationalStatus() const = 0;
  virtual ResultWithText FriendlyName() const = 0;
};

/// Wraps an object of the provider. Properties are what they were when the object was asked for.
class StorageObjectImpl : public virtual StorageObject {
 public:
  StorageObjectImpl(std::shared_ptr<Services> services, InstancePtr instance, const WString& className)
      : services_(std::move(services)),
        instance_(std::move(instance)),
        className_(className),
        binding_(services_, className) {}
  StorageObjectImpl(const StorageObjectImpl&) = delete;
  StorageObjectImpl& operator=(const StorageObjectImpl&) = delete;

  virtual const InstancePtr& wmiObject() const { return instance_; }
  ResultWithText ObjectId() const override { return getStringProperty(u"ObjectId"); }
  ResultWithText UniqueId() const override { return getStringProperty(u"UniqueId"); }

  // A property without a value is no error.
  ErrorAnd<Value> readProperty(const WString& name) const;
  ResultWithText getStringProperty(const WString& name) const;
  ResultWithBool getBoolProperty(const WString& name) const;
  ResultWithUInt32 getUInt16Property(const WString& name) const;
  ResultWithUInt64 getUInt64Property(const WString& name) const;
  ResultWithValueSet getUInt16ArrayProperty(const WString& name) const;

  /// Fails also when the method answers that it didn't do its work.
  ErrorAnd<InstancePtr> callMethod(const WString& method, const WmiMethodParameters& parameters = {}) const;

 protected:
  /// Appends an object for each instance of the class that goes with this one. Those before a failure stay.
  template <class Object, class List>
  Common::Error listAssociated(const WString& className, List& list) const {
    try {
      WmiInstanceEnumerator found = associators(className);
      while (InstancePtr instance = found.next())
        list.push_back(std::make_shared<Object>(services_, std::move(instance)));
      return {};
    } catch (const Common::Error& error) {
      return error;
    }
  }
  /// The object that a method has made, by the name of its output.
  template <class Object>
  std::shared_ptr<Object> takeCreated(const Instance& output, const WString& name) const {
    const ServiceAnswer<Value> answer = output.get(name);
    const auto* created = answer.failed() ? nullptr : std::get_if<InstancePtr>(&answer.value);
    return created && *created ? std::make_shared<Object>(services_, *created) : nullptr;
  }

 private:
  WmiInstanceEnumerator associators(const WString& resultClass) const;
  Common::Error unreadable(const WString& property, ServiceResult reason) const;
  /// Fails also for a value that is none.
  ErrorAnd<Value> readNumber(const WString& name) const;
  /// No list and no object.
  ErrorAnd<Value> readTextOrNumber(const WString& name) const;

  std::shared_ptr<Services> services_;
  InstancePtr instance_;
  WString className_;
  WmiClassBinding binding_;
};

class StorageSpaceObjectImpl : public virtual StorageSpaceObject, public StorageObjectImpl {
 public:
  using StorageObjectImpl::StorageObjectImpl;
  ResultWithUInt32 HealthStatus() const override { return getUInt16Property(u"HealthStatus"); }
  ResultWithValueSet OperationalStatus() const override { return getUInt16ArrayProperty(u"OperationalStatus"); }
  ResultWithText FriendlyName() const override { return getStringProperty(u"FriendlyName"); }
};

// Values of parameters.
inline Value makeInt32Variant(std::uint16_t value) { return std::int32_t{value}; }
inline Value makeBoolVariant(bool value) { return value; }
inline Value makeStringVariant(const WString& value) { return value; }
Value makeDecimalStringVariant(std::uint64_t value);

/// The method that every object has, on the object itself.
Common::Error deleteStorageObject(const std::shared_ptr<StorageObject>& object);

/// What an object is for. One that is for something else describes it.
struct UsageResult {
  static constexpr std::uint32_t other = 1;

  Common::Error error;
  std::uint32_t usage = 0;
  WString otherUsageDescription;
};
UsageResult readUsage(const StorageObjectImpl& object);
Common::Error writeUsage(const StorageObjectImpl& object, std::uint16_t usage, const WString& otherDescription);

}  // namespace Fdisk::StorageSpaces::Wmi
