// The program's own registry: three hives in its state folder, each made when something is first written to it.
#pragma once

#include <memory>
#include <string>

#include "common/threads.h"
#include "platform/windows/hive/hive.h"
#include "platform/windows/registry.h"

class HostRegistry {
 public:
  /// Without a folder it is the state folder, from the first use on.
  explicit HostRegistry(std::string folder) : folder_(std::move(folder)) {}

  /// Null for a key that doesn't exist, when it is only to be read, and for all that has no hive here.
  std::unique_ptr<Fdisk::RegKey> openKey(std::uint32_t root, const char16_t* path, bool readOnly);

 private:
  std::shared_ptr<Fdisk::Hive> openHive(const char16_t* name, std::weak_ptr<Fdisk::Hive>& open, bool readOnly);

  std::string folder_;
  Common::CriticalSection lock_;
  std::weak_ptr<Fdisk::Hive> system_, software_, user_;  // while keys of theirs are open
};
