// ext2, ext3 and ext4: one superblock, three types by what its feature bits ask for.
#pragma once

#include "resizer/ext/superblock.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

class ExtProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return type_; }
  void ReadSuperblock() override;
  /// The superblock has said all that a quick look wants. A full check is not offered.
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  bool HasRootFolder() const override;
  void SetVolumeLabel(const DestinationOptions& options) override;

 protected:
  explicit ExtProcessor(std::uint32_t type) : type_(type) {}

 private:
  const std::uint32_t type_;
};

class Ext2fsProcessor : public ExtProcessor {
 public:
  Ext2fsProcessor() : ExtProcessor(FSType::ext2) {}
};

class Ext3fsProcessor : public ExtProcessor {
 public:
  Ext3fsProcessor() : ExtProcessor(FSType::ext3) {}
};

class Ext4fsProcessor : public ExtProcessor {
 public:
  Ext4fsProcessor() : ExtProcessor(FSType::ext4) {}
};

}  // namespace resizer
