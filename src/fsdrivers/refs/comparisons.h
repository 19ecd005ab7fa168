// The orders of the keys in the tables of ReFS. A key of the wrong length is FileCorrupt.
#pragma once

#include "fsdrivers/refs/table_cursor.h"

class QWordComparison final : public ReFSDriver::Comparison {
 public:
  explicit QWordComparison(std::uint64_t number) : number_(number) {}
  int compare(Common::ByteView key) const override;

 private:
  std::uint64_t number_;
};

class TreeIDComparison final : public ReFSDriver::Comparison {
 public:
  TreeIDComparison(std::uint64_t first, std::uint64_t second) : id_(first, second) {}
  int compare(Common::ByteView key) const override;

 private:
  std::pair<std::uint64_t, std::uint64_t> id_;
};

/// Matches the run that holds a page of a file.
class RegionComparison final : public ReFSDriver::Comparison {
 public:
  explicit RegionComparison(std::uint64_t position) : position_(position) {}
  int compare(Common::ByteView key) const override;

 private:
  std::uint64_t position_;
};

/// Matches a directory's own row.
class DirectorySelfComparison final : public ReFSDriver::Comparison {
 public:
  int compare(Common::ByteView key) const override;
};

/// Whatever its case.
class FileNameComparison final : public ReFSDriver::Comparison {
 public:
  FileNameComparison(const ReFSDriver& driver, const Common::WString& name)
      : driver_(driver), name_(driver.ToUpper(name)) {}
  int compare(Common::ByteView key) const override;

 private:
  const ReFSDriver& driver_;
  Common::WString name_;
};

/// Of the key of a directory's entry.
Common::WString nameIn(Common::ByteView key);
