// The extended attributes of files and folders. They are read, and removed with their owner.
#pragma once

#include "fsdrivers/hfsplus/btree/special_file_with_btree.h"
#include "fsdrivers/hfsplus/names.h"

namespace hfsplus {

struct AttributeFileKey {
  std::uint32_t fileId = 0;
  HFSPlusString name = {};
  std::uint32_t startBlock = 0;  // of the value, where that is a fork

  static AttributeFileKey read(Common::ByteView bytes);
  /// Throws FileNotSupported for a name that is too long.
  Bytes bytes() const;
};

struct AttributeNameAndTypePair {
  std::uint32_t type;  // of its first record
  HFSPlusString name;
};

class AttributesFile : public SpecialFileWithBTree {
 public:
  AttributesFile(HFSPlusDriver& driver, ForkData& forkData)
      : SpecialFileWithBTree(driver, NodeId::attributesFile, forkData) {}

  std::vector<AttributeNameAndTypePair> ListAttributes(std::uint32_t id);
  // FileNotFound for a name that it hasn't, FileCorrupt for one of the other type.
  Bytes GetInlineAttributeData(std::uint32_t id, const HFSPlusString& name);
  ForkData GetAttributeForkData(std::uint32_t id, const HFSPlusString& name);
  ExtentsDescriptorArray ReadAttributeExtents(std::uint32_t id, const HFSPlusString& name);

  /// Adds their blocks to those that are to be freed.
  void RemoveAttributes(std::uint32_t id, ExtentsDescriptorArray& freed);

 private:
  bool isValidKey(Common::ByteView key) const override;
  std::strong_ordering compare(Common::ByteView first, Common::ByteView second) const override;
  /// What follows the start of a record of that type.
  Bytes FindAttributeRecord(std::uint32_t id, const HFSPlusString& name, std::uint32_t startBlock, std::uint32_t type);
};

}  // namespace hfsplus
