#include "fdisk/storage_spaces/object_table.h"

#include <algorithm>

namespace Fdisk::StorageSpaces::Wmi {

namespace {

constexpr const char16_t* storageSpace = u"Root\\Microsoft\\Windows\\Storage";
constexpr ServiceResult typeMismatch = static_cast<ServiceResult>(0x80041005);
constexpr ServiceResult badQuery = static_cast<ServiceResult>(0x80041017);

enum class Type : std::size_t { flag = 1, number, text, objects = 5 };  // as in Value
constexpr Type longNumber = Type::text;

struct Parameter {
  const char16_t* name;
  Type type;
};
struct Method {
  const char16_t *className, *name;
  std::vector<Parameter> parameters;
};

/// What Windows documents of its classes.
const std::vector<Method>& methods() {
  static const Parameter friendlyName{u"FriendlyName", Type::text}, disks{u"PhysicalDisks", Type::objects},
      usage{u"Usage", Type::number}, otherUsage{u"OtherUsageDescription", Type::text};
  static const std::vector<Method> all = {
      {u"MSFT_StorageSubSystem",
       u"CreateStoragePool",
       {friendlyName,
        usage,
        otherUsage,
        disks,
        {u"ResiliencySettingNameDefault", Type::text},
        {u"ProvisioningTypeDefault", Type::number},
        {u"LogicalSectorSizeDefault", longNumber}}},
      {u"MSFT_StoragePool", u"SetFriendlyName", {friendlyName}},
      {u"MSFT_StoragePool", u"SetUsage", {usage, otherUsage}},
      {u"MSFT_StoragePool", u"SetAttributes", {{u"IsReadOnly", Type::flag}}},
      {u"MSFT_StoragePool", u"AddPhysicalDisk", {disks, usage}},
      {u"MSFT_StoragePool", u"RemovePhysicalDisk", {disks}},
      {u"MSFT_StoragePool",
       u"CreateVirtualDisk",
       {friendlyName,
        usage,
        otherUsage,
        {u"ResiliencySettingName", Type::text},
        {u"Size", longNumber},
        {u"UseMaximumSize", Type::flag},
        {u"ProvisioningType", Type::number},
        {u"PhysicalDisksToUse", Type::objects},
        {u"PhysicalDiskRedundancy", Type::number},
        {u"NumberOfColumns", Type::number},
        {u"AutoNumberOfColumns", Type::flag},
        {u"Interleave", longNumber},
        {u"NumberOfDataCopies", Type::number}}},
      {u"MSFT_StoragePool", u"DeleteObject", {}},
      {u"MSFT_PhysicalDisk", u"SetUsage", {usage}},
      {u"MSFT_PhysicalDisk", u"SetDescription", {{u"Description", Type::text}}},
      {u"MSFT_PhysicalDisk", u"SetFriendlyName", {friendlyName}},
      {u"MSFT_PhysicalDisk", u"Maintenance", {{u"EnableIndication", Type::flag}}},
      {u"MSFT_PhysicalDisk", u"Reset", {}},
      {u"MSFT_VirtualDisk", u"SetFriendlyName", {friendlyName}},
      {u"MSFT_VirtualDisk", u"SetUsage", {usage, otherUsage}},
      {u"MSFT_VirtualDisk", u"SetAttributes", {{u"IsManualAttach", Type::flag}, {u"Access", Type::number}}},
      {u"MSFT_VirtualDisk", u"AddPhysicalDisk", {disks, usage}},
      {u"MSFT_VirtualDisk", u"RemovePhysicalDisk", {disks}},
      {u"MSFT_VirtualDisk", u"Attach", {}},
      {u"MSFT_VirtualDisk", u"Detach", {}},
      {u"MSFT_VirtualDisk", u"Repair", {}},
      {u"MSFT_VirtualDisk", u"Resize", {{u"Size", longNumber}}},
      {u"MSFT_VirtualDisk", u"DeleteObject", {}},
      {u"MSFT_ResiliencySetting",
       u"SetDefaults",
       {{u"NumberOfDataCopiesDefault", Type::number},
        {u"PhysicalDiskRedundancyDefault", Type::number},
        {u"NumberOfColumnsDefault", Type::number},
        {u"AutoNumberOfColumns", Type::flag},
        {u"InterleaveDefault", longNumber}}}};
  return all;
}

class TableInput final : public MethodInput {
 public:
  explicit TableInput(const Method& method) : method_(method) {}
  ServiceResult put(const WString& name, const Value& value) override {
    const auto found = std::ranges::find(method_.parameters, name, &Parameter::name);
    if (found == method_.parameters.end()) return ServiceResults::notFound;
    if (value.index() != static_cast<std::size_t>(found->type)) return typeMismatch;
    values[name] = value;
    return ServiceResults::ok;
  }

  Properties values;

 private:
  const Method& method_;
};

class TableEnumeration final : public Enumeration {
 public:
  explicit TableEnumeration(std::vector<TableObjectPtr> objects) : objects_(std::move(objects)) {}
  ServiceAnswer<InstancePtr> next() override {
    if (next_ == objects_.size()) return {ServiceResults::nothing};
    return {ServiceResults::ok, std::make_shared<TableObject>(*objects_[next_++])};
  }

 private:
  std::vector<TableObjectPtr> objects_;
  std::size_t next_ = 0;
};

class TableCall final : public MethodCall {
 public:
  explicit TableCall(ObjectTable::Outcome outcome) : outcome_(std::move(outcome)) {}
  ServiceAnswer<InstancePtr> getResultObject() override {
    outcome_.output[u"ReturnValue"] = outcome_.returnValue;
    return {ServiceResults::ok, std::make_shared<TableObject>(u"__PARAMETERS", outcome_.output)};
  }

 private:
  ObjectTable::Outcome outcome_;
};

class TableServices final : public Services {
 public:
  explicit TableServices(ObjectTable& table) : table_(table) {}

  ServiceAnswer<std::shared_ptr<Enumeration>> enumerate(const WString& className) override {
    std::vector<TableObjectPtr> found;
    for (const TableObjectPtr& object : table_.objects()) {
      if (object->className == className) found.push_back(object);
    }
    return {ServiceResults::ok, std::make_shared<TableEnumeration>(std::move(found))};
  }

  ServiceAnswer<std::shared_ptr<Enumeration>> associators(const WString& path, const WString& resultClass,
                                                          const WString& extraClause) override {
    const TableObjectPtr object = findByPath(path);
    if (!object || !extraClause.empty()) return {badQuery};
    return {ServiceResults::ok, std::make_shared<TableEnumeration>(table_.linkedTo(*object, resultClass))};
  }

  ServiceAnswer<std::shared_ptr<MethodInput>> spawnInput(const WString& className, const WString& method) override {
    const auto found = std::ranges::find_if(
        methods(), [&](const Method& known) { return known.className == className && known.name == method; });
    if (found == methods().end()) return {ServiceResults::notFound};
    return {ServiceResults::ok, found->parameters.empty() ? nullptr : std::make_shared<TableInput>(*found)};
  }

  ServiceAnswer<std::shared_ptr<MethodCall>> execute(const WString& relativePath, const WString& method,
                                                     const std::shared_ptr<MethodInput>& input) override {
    const TableObjectPtr object = findByPath(relativePath);
    if (!object) return {ServiceResults::notFound};
    const auto* given = dynamic_cast<const TableInput*>(input.get());
    return {ServiceResults::ok,
            std::make_shared<TableCall>(table_.call(*object, method, given ? given->values : Properties()))};
  }

 private:
  /// Such as MSFT_StoragePool.ObjectId="{1}". A backslash makes the next character an ordinary one.
  TableObjectPtr findByPath(const WString& path) const {
    const std::size_t start = path.find(u".ObjectId=\"");
    if (start == path.npos) return nullptr;
    WString id;
    for (std::size_t i = start + 11; i < path.size() && path[i] != u'"'; ++i) {
      if (path[i] == u'\\') ++i;
      if (i < path.size()) id += path[i];
    }
    const TableObjectPtr object = table_.find(id);
    return object && object->className == path.substr(0, start) ? object : nullptr;
  }

  ObjectTable& table_;
};

WString pathOf(const TableObject& object) {
  WString path = object.className + u".ObjectId=\"";
  const auto id = object.properties.find(u"ObjectId");
  const auto* text = id == object.properties.end() ? nullptr : std::get_if<WString>(&id->second);
  for (const char16_t character : text ? *text : WString()) {
    if (character == u'"' || character == u'\\') path += u'\\';
    path += character;
  }
  return path + u"\"";
}

const Value& idOf(const TableObject& object) { return object.properties.at(u"ObjectId"); }

}  // namespace

ServiceAnswer<Value> TableObject::get(const WString& property) const {
  if (property == u"__RELPATH") return {ServiceResults::ok, pathOf(*this)};
  const auto found = properties.find(property);
  if (found == properties.end()) return {ServiceResults::notFound};
  return {ServiceResults::ok, found->second};
}

TableObjectPtr ObjectTable::add(const WString& className, Properties properties) {
  return objects_.emplace_back(std::make_shared<TableObject>(className, std::move(properties)));
}

void ObjectTable::remove(const TableObject& object) {
  const Value id = idOf(object);
  std::erase_if(links_, [&](const auto& link) { return link.first == id || link.second == id; });
  std::erase_if(objects_, [&](const TableObjectPtr& other) { return idOf(*other) == id; });
}

void ObjectTable::link(const TableObject& one, const TableObject& other) {
  links_.emplace_back(idOf(one), idOf(other));
}

void ObjectTable::unlink(const TableObject& one, const TableObject& other) {
  std::erase_if(links_, [&](const auto& link) {
    return link == std::pair(idOf(one), idOf(other)) || link == std::pair(idOf(other), idOf(one));
  });
}

TableObjectPtr ObjectTable::find(const Value& objectId) const {
  const auto found =
      std::ranges::find_if(objects_, [&](const TableObjectPtr& object) { return idOf(*object) == objectId; });
  return found == objects_.end() ? nullptr : *found;
}

std::vector<TableObjectPtr> ObjectTable::linkedTo(const TableObject& object, const WString& className) const {
  std::vector<TableObjectPtr> found;
  for (const auto& [one, other] : links_) {
    const bool isFirst = one == idOf(object);
    const TableObjectPtr linked = isFirst || other == idOf(object) ? find(isFirst ? other : one) : nullptr;
    if (linked && linked->className == className) found.push_back(linked);
  }
  return found;
}

ServiceAnswer<std::shared_ptr<Services>> ObjectTable::connectServer(const WString& path, const Login& login) {
  if (path != storageSpace) return {ServiceResults::notFound};
  if (!login.user.empty()) return {localCredentials};
  return {ServiceResults::ok, std::make_shared<TableServices>(*this)};
}

}  // namespace Fdisk::StorageSpaces::Wmi
