#include "boot/detection/partition_helper.h"

#include "boot/detection/linux_names.h"
#include "boot/files/texts.h"
#include "boot/grub/grub_messages.h"
#include "boot/views/errors.h"
#include "resizer/fs_type.h"
#include "texts/grub.h"

namespace kel {
namespace {

namespace FSType = resizer::FSType;

std::string hexOf(std::string_view bytes) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string text;
  for (const unsigned char byte : bytes) text += {digits[byte / 16], digits[byte % 16]};
  return text;
}

std::string hexOfNumber(std::string_view littleEndian) {
  return hexOf(std::string(littleEndian.rbegin(), littleEndian.rend()));
}

}  // namespace

std::string formatNtfsSerial(std::string_view serial) { return hexOfNumber(serial); }
std::string formatFatSerial(std::string_view serial) { return hexOfNumber(serial).insert(serial.size(), 1, '-'); }

std::string formatUuid(std::string_view serial, std::uint32_t type) {
  if (serial.size() == 16) {
    std::string text = lowerCase(hexOf(serial));
    for (const std::size_t place : {20, 16, 12, 8}) text.insert(place, 1, '-');
    return text;
  }
  if (serial.size() == 4 && (type == FSType::fat16 || type == FSType::fat32 || type == FSType::exFat))
    return formatFatSerial(serial);
  return type == FSType::ntfs ? formatNtfsSerial(serial) : hexOf(serial);
}

ComputerPtr PartitionHelper::getComputer() const {
  const DiskPtr disk = partition_->getDisk();
  return disk ? disk->getComputer() : nullptr;
}

rio_dir& PartitionHelper::getRootDirectory() {
  if (root_ && root_->list()) return *root_;
  root_ = partition_->openRootDirectory();
  if (!root_ || !root_->list())
    throw makeFormattedError(DetectionError::unsupported, Text::fileSystemNotOpened, {partition_});
  return *root_;
}

Common::WString PartitionHelper::getLabel() {
  if (label_.empty()) label_ = partition_->getLabel();
  return label_;
}

std::string PartitionHelper::getUuid() {
  if (uuid_.empty()) uuid_ = formatUuid(partition_->getSerialNumber(), getFileSystemType());
  return uuid_;
}

std::uint32_t PartitionHelper::getFileSystemType() {
  if (!fileSystemType_) fileSystemType_ = partition_->getFileSystemType();
  return *fileSystemType_;
}

std::string PartitionHelper::getDeviceName() {
  if (deviceName_.empty()) deviceName_ = linuxDeviceName(partition_);
  return deviceName_;
}

std::string PartitionHelper::getKernelDeviceName() {
  if (kernelDeviceName_.empty()) kernelDeviceName_ = linuxKernelDeviceName(partition_);
  return kernelDeviceName_;
}

bool PartitionHelper::isLinuxRoot() const { return hasLinuxIssueFile(partition_); }

bool PartitionHelper::isSwap() { return getFileSystemType() == FSType::linuxSwap; }

}  // namespace kel
