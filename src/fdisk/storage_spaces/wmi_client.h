// Asks the broker for objects and calls their methods. Every failure is an error with a text.
#pragma once

#include "common/error.h"
#include "fdisk/storage_spaces/broker.h"

namespace Fdisk::StorageSpaces::Wmi {

/// Goes by the names. One that is there keeps its first value.
using WmiMethodParameters = std::map<WString, Value>;

template <class Result>
struct ErrorAnd {
  Common::Error error;
  Result value{};
};

struct WmiConnection {
  WString server, user, password;  // empty: this computer, and whoever runs the program
  WString space;                   // such as "Root\Microsoft\Windows\Storage"
};
ErrorAnd<std::shared_ptr<Services>> connectWmi(const WmiConnection& connection);

/// An empty text where the property has no value.
ErrorAnd<WString> getWmiStringProperty(const Instance& instance, const WString& property);

class WmiInstanceEnumerator {
 public:
  WmiInstanceEnumerator(std::shared_ptr<Enumeration> enumeration, WString query)
      : enumeration_(std::move(enumeration)), query_(std::move(query)) {}
  /// Null at the end. Throws.
  InstancePtr next();

 private:
  std::shared_ptr<Enumeration> enumeration_;
  WString query_;  // for the error alone
};

/// The view of one class.
class WmiClassBinding {
 public:
  WmiClassBinding(std::shared_ptr<Services> services, WString className)
      : services_(std::move(services)), className_(std::move(className)) {}

  // Both throw.
  WmiInstanceEnumerator enumerateInstances() const;
  WmiInstanceEnumerator queryAssociators(const WString& path, const WString& extraClause = {}) const;

  /// Null for a method that takes nothing.
  ServiceAnswer<std::shared_ptr<MethodInput>> spawnMethodParameters(const WString& method) const {
    return services_->spawnInput(className_, method);
  }
  /// Waits until the method has ended, and answers what it gave back.
  ErrorAnd<InstancePtr> execMethod(const Instance& instance, const WString& method,
                                   const WmiMethodParameters& parameters) const;

 private:
  std::shared_ptr<Services> services_;
  WString className_;
};

}  // namespace Fdisk::StorageSpaces::Wmi
