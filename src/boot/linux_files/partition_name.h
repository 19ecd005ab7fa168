// The names that depend on a partition's entry in its table. They are what a recovery can break: a UUID or a label lies
// in the file system, and comes back with it.
#pragma once

#include <optional>

#include "boot/views/views.h"

namespace RestoreAnywhere {

struct PartitionName {
  enum Form {
    none,      // no such name
    device,    // "/dev/sda5", "/dev/nvme0n1p5"
    diskLink,  // "/dev/disk/by-id/…-part5"
    grub,      // "(hd0,5)"
    mbrId,     // "PARTUUID=1234abcd-05"
    gptGuid,   // "PARTUUID=" and a GUID
    gptName,   // "PARTLABEL=root"
  };

  Form form = none;
  std::string disk;          // as the file calls it; of a gptName, the name
  std::uint32_t number = 0;  // from 1; 0 in the forms of a GPT
  std::optional<std::uint32_t> signature;
  std::optional<Common::Guid> guid;

  /// Whether it may well be the disk that a system starts from. "/dev/sdb" is more likely one that is unplugged.
  bool suggestsFirstDisk() const;
  bool operator==(const PartitionName&) const = default;
};

/// Of the first field of fstab, or the value of root=.
PartitionName parsePartitionName(const std::string& spec);
/// The spec in its own form, for that partition. What a foreign system calls the disk is never changed, or made up.
std::string renameSpec(const std::string& spec, const kel::partition_info& partition);
/// Empty where its table gives it none.
std::string partUuidOf(const kel::partition_info& partition);

}  // namespace RestoreAnywhere
