// How the GPT driver, and others who deal with its portions, look at locations.
#pragma once

#include "fdisk/core/locations.h"
#include "fdisk/format/mbr.h"

namespace Fdisk {

class IsEfiTypeVisitor : public LocationVisitor {
 public:
  enum Category : std::uint32_t { other, protectiveEntry, unallocated };

  void visitMbr(MbrLocation& location) override {
    category = location.type == Format::MbrEntry::protectiveType ? protectiveEntry : other;
    diskId = location.diskId;
    start = location.start;
    length = location.length;
    count = location.count;
  }
  void visitGpt(GptLocation& location) override {
    // Some tools leave a partition without a GUID of its own.
    category = location.getPartitionGuid().isZero() && location.getTypeGuid().isZero() ? unallocated : other;
    diskId = location.diskId;
    start = location.start;
    length = location.size;
    count = 0;
  }

  Category category = other;
  std::uint32_t diskId = 0;
  std::uint64_t start = 0, length = 0;
  std::uint64_t count = 0;  // as an MBR entry says it
};

class GetGptIdVisitor : public LocationVisitor {
 public:
  void visitGpt(GptLocation& location) override {
    guid = location.getPartitionGuid();
    diskId = location.diskId;
    start = location.start;
    size = location.size;
    found = true;
  }

  Common::Guid guid;
  std::uint32_t diskId = 0;
  std::uint64_t start = 0, size = 0;
  bool found = false;
};

/// The location's window stays where it was: nothing may be read or written through it afterwards.
class ChangeGptLocation : public LocationVisitor {
 public:
  ChangeGptLocation(std::uint64_t start, std::uint64_t size) : start_(start), size_(size) {}
  void visitGpt(GptLocation& location) override {
    location.size = size_;
    location.start = start_;
  }

 private:
  std::uint64_t start_, size_;
};

}  // namespace Fdisk
