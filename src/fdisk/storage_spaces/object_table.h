// A provider whose objects are kept in memory. By itself it refuses every change; whoever can change pools derives from
// it.
#pragma once

#include "fdisk/storage_spaces/broker.h"

namespace Fdisk::StorageSpaces::Wmi {

using Properties = std::map<WString, Value>;

/// Stays what it was when somebody asked for it.
class TableObject final : public Instance {
 public:
  TableObject(WString className, Properties properties)
      : className(std::move(className)), properties(std::move(properties)) {}
  ServiceAnswer<Value> get(const WString& property) const override;

  WString className;
  Properties properties;
};
using TableObjectPtr = std::shared_ptr<TableObject>;

class ObjectTable : public Broker {
 public:
  /// What a method answers, and what it gives back.
  struct Outcome {
    std::int32_t returnValue = notSupported;
    Properties output;
  };
  static constexpr std::int32_t notSupported = 1;

  /// Each needs an ObjectId of its own.
  TableObjectPtr add(const WString& className, Properties properties);
  void remove(const TableObject& object);
  /// Both belong together, whichever is asked.
  void link(const TableObject& one, const TableObject& other);
  void unlink(const TableObject& one, const TableObject& other);
  TableObjectPtr find(const Value& objectId) const;
  std::vector<TableObjectPtr> linkedTo(const TableObject& object, const WString& className) const;
  const std::vector<TableObjectPtr>& objects() const { return objects_; }

  ServiceAnswer<std::shared_ptr<Services>> connectServer(const WString& path, const Login& login) override;
  /// Called with what the method takes, and nothing else.
  virtual Outcome call(TableObject& /*object*/, const WString& /*method*/, const Properties& /*parameters*/) {
    return {};
  }

 private:
  std::vector<TableObjectPtr> objects_;
  std::vector<std::pair<Value, Value>> links_;  // of ObjectIds
};

}  // namespace Fdisk::StorageSpaces::Wmi
