// The extended attributes of an ext inode, under the names and in the form that programs know.
#pragma once

#include "fsdrivers/ext/ext_inode.h"

namespace extfs {

struct ExtendedAttribute {
  std::string name;  // with its prefix, such as "user."
  std::vector<std::byte> value;
};

bool hasExtendedAttributes(const ExtfsInode& inode);
/// Those in the inode, then those in its block.
std::vector<ExtendedAttribute> readExtendedAttributes(ExtfsDriver& driver, const ExtfsInode& inode);

}  // namespace extfs
