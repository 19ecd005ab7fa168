// The file of the MFT itself. Each of its records must be found through the runs in those before it.
#pragma once

#include "fsdrivers/ntfs/records/base_file_record_impl.h"

namespace ntfs {

class MftBaseFileRecordImpl final : public BaseFileRecordImpl {
 public:
  using BaseFileRecordImpl::BaseFileRecordImpl;

 private:
  void MakeRoom(RecordImage& image) override;
  void MoveAttributeOut(RecordImage& image, std::size_t place) override;
  void SplitRecord(RecordImage&) override { throw FileCorrupt(); }
  void splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension) override;
  RecordImage AllocateExtensionRecord() override;
  /// They only ever gain runs.
  bool canMoveExtensions() const override { return false; }
};

}  // namespace ntfs
