// The sound volumes of a fuzzer: the files in the folder that SALVADEX_FUZZ_VOLUMES names, with sectors of 512 bytes.
#pragma once

#include <boost/interprocess/file_mapping.hpp>
#include <boost/interprocess/mapped_region.hpp>
#include <filesystem>
#include <list>

#include "fuzz/damage.h"

/// Takes memory only for what is read: the smallest ReFS has 512 MiB.
class MappedDisk : public Fdisk::SimpleDisk {
 public:
  explicit MappedDisk(const std::filesystem::path& path)
      : file_(boost::interprocess::file_mapping(path.c_str(), boost::interprocess::read_only),
              boost::interprocess::read_only) {
    sectorSize_ = 512;
    lastSector_ = file_.get_size() / sectorSize_ - 1;
  }

  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    std::memcpy(buffer, static_cast<const char*>(file_.get_address()) + first * sectorSize_, count * sectorSize_);
    return {};
  }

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
