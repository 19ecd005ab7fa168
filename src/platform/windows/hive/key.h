// Keys and values of a hive.
#pragma once

#include "platform/windows/hive/hive.h"
#include "platform/windows/registry.h"

namespace Fdisk {

class HiveKey final : public RegKey {
 public:
  HiveKey(std::shared_ptr<Hive> hive, hive_node_h node) : hive_(std::move(hive)), node_(node) {}
  static std::unique_ptr<RegKey> openRoot(std::shared_ptr<Hive> hive);

  Common::WString name() override;
  std::unique_ptr<Iterator<RegValue>> valueIterator() override;
  std::unique_ptr<Iterator<RegKey>> keyIterator() override;
  std::unique_ptr<RegValue> value(const char16_t* name) override;
  bool deleteValue(const char16_t* name) override;
  std::unique_ptr<RegKey> createKey(const char16_t* path, unsigned options = 0) override;
  std::unique_ptr<RegKey> openKey(const char16_t* path) override;
  bool deleteKey(const char16_t* name) override;
  bool deleteKeyTree(const char16_t* name, unsigned flags = 0) override;
  Common::Error writeTogether(const std::function<void()>& changes) override;
  Common::Error lastError() const override;

 private:
  bool remove(const char16_t* path, bool withSubkeys);

  std::shared_ptr<Hive> hive_;
  hive_node_h node_;
};

}  // namespace Fdisk
