// The road to the Storage Management provider of Windows. Elsewhere another provider answers in its place.
#pragma once

#include <map>
#include <memory>
#include <variant>
#include <vector>

#include "common/text.h"
#include "fdisk/service_answer.h"

namespace Fdisk::StorageSpaces::Wmi {

using Common::WString;

class Instance;
using InstancePtr = std::shared_ptr<Instance>;
using Numbers = std::vector<std::int32_t>;
using Instances = std::vector<InstancePtr>;
/// Numbers of 64 bits travel as text.
using Value = std::variant<std::monostate, bool, std::int32_t, WString, Numbers, Instances, InstancePtr>;

/// An object of a class, as it was when it was asked for. Each has "__RELPATH" beside the properties of its class.
class Instance {
 public:
  virtual ~Instance() = default;
  virtual ServiceAnswer<Value> get(const WString& property) const = 0;
};

class Enumeration {
 public:
  virtual ~Enumeration() = default;
  /// Null at the end.
  virtual ServiceAnswer<InstancePtr> next() = 0;
};

/// What goes into a method.
class MethodInput {
 public:
  virtual ~MethodInput() = default;
  /// Fails for a name or a type that the method doesn't have.
  virtual ServiceResult put(const WString& name, const Value& value) = 0;
};

class MethodCall {
 public:
  virtual ~MethodCall() = default;
  /// Waits for the end. "ReturnValue" is 0 if the method did its work.
  virtual ServiceAnswer<InstancePtr> getResultObject() = 0;
};

class Services {
 public:
  virtual ~Services() = default;
  virtual ServiceAnswer<std::shared_ptr<Enumeration>> enumerate(const WString& className) = 0;
  /// The path names an object by its class and ObjectId.
  virtual ServiceAnswer<std::shared_ptr<Enumeration>> associators(const WString& path, const WString& resultClass,
                                                                  const WString& extraClause) = 0;
  /// Null for a method that takes nothing.
  virtual ServiceAnswer<std::shared_ptr<MethodInput>> spawnInput(const WString& className, const WString& method) = 0;
  virtual ServiceAnswer<std::shared_ptr<MethodCall>> execute(const WString& relativePath, const WString& method,
                                                             const std::shared_ptr<MethodInput>& input) = 0;
};

struct Login {
  WString user, password;
};

/// The system's own has no provider.
class Broker {
 public:
  /// Credentials were given for this computer, which takes none.
  static constexpr ServiceResult localCredentials = static_cast<ServiceResult>(0x80041064);

  virtual ~Broker() = default;
  /// On each thread that uses it.
  virtual ServiceResult initialize() { return ServiceResults::ok; }
  virtual ServiceAnswer<std::shared_ptr<Services>> connectServer(const WString& /*path*/, const Login& /*login*/) {
    return {ServiceResults::classNotRegistered};
  }
};

Broker& broker();
/// Null puts the one without a provider back.
void setBroker(Broker* broker);

}  // namespace Fdisk::StorageSpaces::Wmi
