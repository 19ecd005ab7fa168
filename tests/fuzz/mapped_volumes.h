// The sound volumes of a fuzzer: the files in the folder that SALVADEX_FUZZ_VOLUMES names, with sectors of 512 bytes.
#pragma once

#include <algorithm>
#include <boost/interprocess/file_mapping.hpp>
#include <boost/interprocess/mapped_region.hpp>
#include <filesystem>
#include <list>

#include "fuzz/damage.h"

/// Takes memory only for what is touched: the smallest ReFS has 512 MiB. What is written never reaches the file.
class MappedDisk : public Fdisk::SimpleDisk {
 public:
  explicit MappedDisk(const std::filesystem::path& file)
      : path(file),
        file_(boost::interprocess::file_mapping(file.c_str(), boost::interprocess::read_only),
              boost::interprocess::copy_on_write) {
    sectorSize_ = 512;
    lastSector_ = file_.get_size() / sectorSize_ - 1;
  }

  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (first > lastSector_ || count > lastSector_ + 1 - first) throw std::logic_error("a transfer leaves the volume");
    char* place = static_cast<char*>(file_.get_address()) + first * sectorSize_;
    const std::uint64_t size = count * sectorSize_;  // 0, with no buffer, for an empty block of a journal
    if (operation == IoOp::Read) std::copy_n(place, size, static_cast<char*>(buffer));
    if (operation == IoOp::Write) std::copy_n(static_cast<const char*>(buffer), size, place);
    writes += operation == IoOp::Write;
    return {};
  }

  const std::filesystem::path path;
  std::uint64_t writes = 0;

 private:
  boost::interprocess::mapped_region file_;
};

/// Asked once, by the one source file of a fuzzer.
inline std::list<MappedDisk>& mappedVolumes() {
  const char* folder = std::getenv("SALVADEX_FUZZ_VOLUMES");
  if (!folder) throw std::runtime_error("SALVADEX_FUZZ_VOLUMES names no folder");
  const std::set<std::filesystem::path> paths(std::filesystem::directory_iterator(folder), {});
  static std::list<MappedDisk> disks(paths.begin(), paths.end());
  return disks;
}

/// With the usual 256 MiB of freed memory held back, two thirds of the time go into touching fresh pages.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=16:malloc_context_size=2"; }
