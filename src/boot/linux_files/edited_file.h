// A small text file of a Linux, as its editors see it.
#pragma once

#include "boot/views/views.h"

namespace RestoreAnywhere {

class EditedFile {
 public:
  virtual ~EditedFile() = default;

  virtual Common::Error read(std::string& contents) = 0;
  /// A failure leaves the old contents whole.
  virtual Common::Error replace(const std::string& contents) = 0;
};

/// Reading mounts nothing, and nothing stays open in between. Links to the file stay, and so do its owner and mode.
class PartitionFile final : public EditedFile {
 public:
  PartitionFile(kel::PartitionPtr partition, std::string path)
      : partition_(std::move(partition)), path_(std::move(path)) {}

  Common::Error read(std::string& contents) override;
  /// Refuses when the file is no longer what was read.
  Common::Error replace(const std::string& contents) override;

 private:
  kel::PartitionPtr partition_;
  std::string path_, known_;
};

}  // namespace RestoreAnywhere
