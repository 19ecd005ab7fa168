// What Linux calls a disk or a partition, without "/dev/". A name that can't be told is empty.
#pragma once

#include "boot/views/finders.h"

namespace kel {

/// That of its node, else the kernel's.
std::string linuxDeviceName(const PartitionPtr& partition);
/// The one that is known, else the one that its place gives it.
std::string linuxKernelDeviceName(const PartitionPtr& partition);

// By the disk's place on its bus: "hdc", "sda1".
std::string linuxPartitionDeviceName(const PartitionPtr& partition);
std::string linuxDiskName(const DiskPtr& disk);

/// Fails with DetectionError::noMatch.
Common::Error findPartitionByDeviceName(const ComputerSlice& slice, const std::string& name, PartitionPtr& partition);

/// Whether it holds "etc/issue", as the root of a Linux does.
bool hasLinuxIssueFile(const PartitionPtr& partition);

/// For the user: the Linux whose root is the partition, or the only one on its disk.
Common::WString nameOfLinuxOn(const PartitionPtr& partition, const Common::WString& unknown = u"Linux");

}  // namespace kel
