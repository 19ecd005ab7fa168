// What must hold for every driver that writes. A driver joins with a table of its kinds of volumes:
//
//   INSTANTIATE_TEST_SUITE_P(Fat, WritingDriver, testing::Values(DriverCase{…}, …), nameOfCase);
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "fsdrivers/mounted_volume.h"
#include "support/volume.h"

/// Tools of other makers, or what stands in for them.
struct VolumeJudges {
  /// What the checker has to say; empty for a sound volume.
  std::function<std::string(const Volume&)> complaints;
  /// Whether its system would check it before using it.
  std::function<bool(const Volume&)> isMarked;
  /// Reads all its files.
  std::function<FileTree(const Volume&)> read;
  bool hasHardLinks = false, hasSymbolicLinks = false;
  bool decomposesNames = false;
  /// To another directory, with what is in them.
  bool movesFullDirectories = true;
  std::uint32_t errorOfRemovingNothing = Common::ErrorCode::fileNotFound;
};

struct DriverCase {
  std::string name;  // letters and digits
  std::string make;  // as for makeVolume
  /// At least 2 MiB are to be free. Tests fill it up, so keep it small.
  std::uint64_t bytes;
  std::uint32_t sectorSize;
  VolumeJudges judges;
};

inline void PrintTo(const DriverCase& kind, std::ostream* out) { *out << kind.name; }
inline std::string nameOfCase(const testing::TestParamInfo<DriverCase>& info) { return info.param.name; }

class WritingDriver : public testing::TestWithParam<DriverCase> {
 protected:
  const VolumeJudges& judges = GetParam().judges;
  Volume volume{GetParam().make, GetParam().bytes, GetParam().sectorSize};
};
