#include "resizer/framework/fs_processor.h"

#include "fdisk/buffer.h"

namespace resizer {

void FSProcessor::ReadControlStructures(CheckLevel, const GenericPartitionInfo*) { throw UnsupportedFS(); }
void FSProcessor::CalculateParameters(const DestinationOptions&, const FSProcessor* source) {
  if (source) throw ResizeImpossible();
  throw FormatImpossible();
}
void FSProcessor::Resize(FSProcessor&) { throw ResizeImpossible(); }
void FSProcessor::Format() { throw FormatImpossible(); }
void FSProcessor::SetVolumeLabel(const DestinationOptions&) { throw UnableToSetVolumeLabel(); }

void FSProcessor::SetPlacement(const GenericPartitionInfo& place) {
  if (place.sectorSize == 0 && !place.drive) throw internalError("sector size not specified");
  sectorSize_ = place.sectorSize ? place.sectorSize : place.drive->sectorSize();
  if (place.drive && place.drive->sectorSize() != sectorSize_) {
    throw internalError("sector size does not match in SetPlacement");
  }
  drive_ = place.drive;
  start_ = place.start;
  partitionSize_ = fileSystemSize_ = place.size;
  bootRecordCopies_ = place.bootRecordCopies;
  cancelFlag_ = place.cancelFlag;
}

void FSProcessor::checkTransfer(std::uint64_t sector, std::uint64_t count, const void* buffer) const {
  if (count > partitionSize_ || sector > partitionSize_ - count) {
    throw internalError("attempt to reach outside partition");
  }
  if (reinterpret_cast<std::uintptr_t>(buffer) % sectorSize_) throw internalError("unaligned transfer");
}

void FSProcessor::checkCanceled() const {
  if (cancelFlag_ && cancelFlag_->load(std::memory_order_relaxed)) throw Canceled();
}

void FSProcessor::ReadSectors(std::uint64_t sector, std::uint64_t count, void* buffer) const {
  checkTransfer(sector, count, buffer);
  Common::Error result = drive_->io(IoOp::Read, start_ + sector, buffer, count);
  if (result.failed()) throw Common::ErrorRecord::create(ErrorCode::readFailed).setCause(std::move(result));
  checkCanceled();
}

void FSProcessor::WriteSectors(std::uint64_t sector, std::uint64_t count, const void* buffer) {
  checkTransfer(sector, count, buffer);
  Common::Error result = drive_->io(IoOp::Write, start_ + sector, const_cast<void*>(buffer), count);
  if (result.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(result));
  writtenSectors_ += count;
  checkCanceled();
}

void FSProcessor::readBytes(std::uint64_t offset, void* out, std::size_t size) const {
  const std::uint64_t first = offset / sectorSize_, end = (offset + size - 1) / sectorSize_ + 1;
  if (end > partitionSize_) throw InvalidFileSystem();
  Fdisk::AlignedBuffer buffer((end - first) * sectorSize_);
  ReadSectors(first, end - first, buffer.data());
  std::memcpy(out, buffer.data() + offset % sectorSize_, size);
}

void FSProcessor::writeBytes(std::uint64_t offset, const void* bytes, std::size_t size) {
  const std::uint64_t first = offset / sectorSize_, end = (offset + size - 1) / sectorSize_ + 1;
  Fdisk::AlignedBuffer buffer((end - first) * sectorSize_);
  ReadSectors(first, end - first, buffer.data());
  std::memcpy(buffer.data() + offset % sectorSize_, bytes, size);
  WriteSectors(first, end - first, buffer.data());
}

void FSProcessor::checkFileSystemFits() const {
  if (fileSystemSize_ > partitionSize_) throw ErrorInSuperblock(ErrorCode::invalidPartitionSize);
}

void FSProcessor::setLabel(std::u16string_view label) {
  label_ = {};
  label.substr(0, label_.size() - 1).copy(label_.data(), label_.size() - 1);
}

void FSProcessor::setLabelFromUtf8(std::string_view bytes) {
  // Tools cut a label at the field's end, in the middle of a character if need be.
  std::size_t last = bytes.size();
  while (last > 0 && (bytes[last - 1] & 0xC0) == 0x80) --last;
  const auto lead = static_cast<unsigned char>(last > 0 ? bytes[last - 1] : 0);
  const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : lead >= 0xC0 ? 2 : 1;
  if (last > 0 && bytes.size() - (last - 1) < length) bytes = bytes.substr(0, last - 1);

  std::u16string label;
  Common::utf8ToWide(label, bytes.data(), bytes.size());
  setLabel(label);
}

void FSProcessor::putUtf8(std::span<char> field, std::u16string_view text) {
  std::string bytes;
  do {
    Common::wideToUtf8(bytes, text.data(), text.size());
    text = text.substr(0, text.size() - !text.empty());
  } while (bytes.size() > field.size());
  std::ranges::fill(field, '\0');
  std::ranges::copy(bytes, field.begin());
}

void FSProcessor::setLabelFromOem(std::string_view field) {
  std::string text(field);
  std::ranges::replace(text, '\0', ' ');
  text.erase(text.find_last_not_of(' ') + 1);
  std::u16string label;
  if (Common::oemToWide(label, text.data(), text.size())) setLabel(label);
}

void FSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  info.Clear();
  info.drive = drive_;
  info.sectorSize = sectorSize_;
  info.start = start_;
  info.size = partitionSize_;
  info.bootRecordCopies = bootRecordCopies_;
  info.cancelFlag = cancelFlag_;
  info.type = GetType();
  info.processorFlags = processorFlags_;
  info.fileSystemSize = info.bootSectorSize = fileSystemSize_;
  info.sectorsPerBlock = sectorsPerBlock_;
  info.blockCount = blockCount_;
  info.freeBlocks = freeBlocks_;
  info.label = label_;
  info.volumeId = volumeId_;
  info.minimumSize = minimumSize_ < fileSystemSize_ ? minimumSize_ : 0;
  info.processorValues[0] = dataBytes_;
  info.processorValues[1] = badBlocks_;
  info.processorValues[3] = fileCount_;
  info.processorValues[4] = directoryCount_;
}

void FSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  const std::uint64_t bad = info.processorValues[1];
  if (info.sectorSize == 0 || info.fileSystemSize == 0 || info.blockCount == 0 || bad > info.blockCount ||
      info.freeBlocks > info.blockCount - bad) {
    throw internalError("invalid generic partition information");
  }
  sectorSize_ = info.sectorSize;
  fileSystemSize_ = info.fileSystemSize;
  sectorsPerBlock_ = info.sectorsPerBlock;
  blockCount_ = info.blockCount;
  freeBlocks_ = info.freeBlocks;
  badBlocks_ = bad;
  processorFlags_ = info.processorFlags;
  label_ = info.label;
  volumeId_ = info.volumeId;
  minimumSize_ = info.minimumSize;
  dataBytes_ = info.processorValues[0];
  fileCount_ = info.processorValues[3];
  directoryCount_ = info.processorValues[4];
}

}  // namespace resizer
