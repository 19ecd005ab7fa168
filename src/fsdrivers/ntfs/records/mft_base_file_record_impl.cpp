/*
 * Fits the attributes of the table's own record, whose Data runs tell where the other records lie:
 * they are divided so that the record with the later runs can be found through the earlier ones.
 */
#include "fsdrivers/ntfs/records/mft_base_file_record_impl.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

bool isData(const Piece& piece) { return piece.attribute->type == AttributeType::Data; }

}  // namespace

void MftBaseFileRecordImpl::MakeRoom(RecordImage& image) {
  const auto data = std::ranges::find_if(image.pieces, isData);
  if (&image != &base() && data != image.pieces.end()) return splitLongRuns(image, *data);
  BaseFileRecordImpl::MakeRoom(image);
}

/// The base record must lead to the system's files, and to the record that tells of the rest.
void MftBaseFileRecordImpl::MoveAttributeOut(RecordImage& image, std::size_t place) {
  if (!isData(image.pieces[place])) return BaseFileRecordImpl::MoveAttributeOut(image, place);
  RecordImage& extension = CreateExtensionRecord();
  const std::uint64_t records = std::max<std::uint64_t>(disk::firstUserFile, extension.reference().record + 1);
  // With records of 1024 bytes and clusters of 4096, an extension at record 40 needs 41 records,
  // or 41984 bytes, ahead of the split, which rounds up to cluster 11.
  splitRuns(image, image.pieces[place], divideUp(records * image.size(), driver_.geometry().clusterSize()), extension);
}

void MftBaseFileRecordImpl::splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension) {
  // Matters for splitLongRuns, which picks the cluster by the room in the record and not by the
  // extension's number.
  const bool hidesItself = (extension.reference().record + 1) * image.size() > vcn * driver_.geometry().clusterSize();
  if (isData(piece) && hidesItself) throw FileDiskFull();
  BaseFileRecordImpl::splitRuns(image, piece, vcn, extension);
}

RecordImage MftBaseFileRecordImpl::AllocateExtensionRecord() {
  return driver_.mft().AllocateOwnExtension(images_.size() == 1);
}

}  // namespace ntfs
