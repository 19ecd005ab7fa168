// The editor of /etc/fstab. What it isn't told to change comes back byte for byte.
#pragma once

#include "boot/linux_files/edited_file.h"

namespace RestoreAnywhere {

inline constexpr char fstabPath[] = "etc/fstab";

/// Only the mount point is decoded. The other texts stand as in the file, with "\040" for a blank.
struct FstabEntry {
  std::string spec, file, vfstype, mntops;
  std::uint32_t freq = 0, passno = 0;

  bool operator==(const FstabEntry&) const = default;
};

class FstabInvalidFileFormatError : public Common::Error {
 public:
  explicit FstabInvalidFileFormatError(Common::Error error) : Error(std::move(error)) {}
};

/// Entries are the lines of three to six fields, counted from 0. Nothing is written before save.
class FstabConfig {
 public:
  /// A file that can't be read has no lines, and isn't saved.
  static std::unique_ptr<FstabConfig> create(std::unique_ptr<EditedFile> file);
  virtual ~FstabConfig() = default;

  virtual const Common::Error& readError() const = 0;
  virtual std::uint32_t entryCount() const = 0;
  /// Throws FstabInvalidFileFormatError when its fifth or sixth field is no number.
  virtual FstabEntry entry(std::uint32_t number) const = 0;
  /// Replaces the first field, and keeps the rest of the line.
  virtual void setSpec(std::uint32_t number, const std::string& spec) = 0;
  // These two write a whole line in the normal form.
  virtual void setEntry(std::uint32_t number, const FstabEntry& entry) = 0;
  virtual void addEntry(const FstabEntry& entry) = 0;
  virtual Common::Error save() = 0;
  /// Puts a copy of its line before it, as a comment.
  virtual void autoSaveLine(std::uint32_t number) = 0;

  /// Of the comment that marks a file as rewritten; empty without one.
  virtual std::string changeId() const = 0;
  virtual void setChangeId(const std::string& id) = 0;
};

/// The six fields, with one blank behind each.
std::string formatFstabLine(const FstabEntry& entry);

}  // namespace RestoreAnywhere
