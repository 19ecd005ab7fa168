// The names by which a Linux knows one partition. Each is asked for once.
#pragma once

#include <optional>

#include "boot/views/views.h"

namespace kel {

class PartitionHelper {
 public:
  static std::unique_ptr<PartitionHelper> create(PartitionPtr partition) {
    return std::make_unique<PartitionHelper>(std::move(partition));
  }
  explicit PartitionHelper(PartitionPtr partition) : partition_(std::move(partition)) {}

  ComputerPtr getComputer() const;
  /// For reading. Throws DetectionError::unsupported when the file system can't be opened. A change of the partition
  /// may end the directory: ask anew then.
  rio_dir& getRootDirectory();
  Common::WString getLabel();
  /// As blkid prints it.
  std::string getUuid();
  std::uint32_t getFileSystemType();
  std::string getDeviceName();
  std::string getKernelDeviceName();
  bool isLinuxRoot() const;
  /// A label that was read stays the answer.
  Common::Error setLabel(const Common::WString& label) { return partition_->setLabel(label); }
  bool isSwap();

 private:
  const PartitionPtr partition_;
  std::shared_ptr<rio_dir> root_;
  std::optional<std::uint32_t> fileSystemType_;
  // Empty until they are known.
  Common::WString label_;
  std::string uuid_, deviceName_, kernelDeviceName_;
};

/// As blkid prints it. The type is one of resizer::FSType.
std::string formatUuid(std::string_view serial, std::uint32_t type);
/// Its four bytes, as "CDAB-3412".
std::string formatFatSerial(std::string_view serial);
std::string formatNtfsSerial(std::string_view serial);

}  // namespace kel
