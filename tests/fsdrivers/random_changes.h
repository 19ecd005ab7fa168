// Changes a volume at random, and knows what it must hold afterwards.
#pragma once

#include <random>

#include "fsdrivers/driver_suite.h"

class RandomChanges {
 public:
  /// Works in a new directory of this path, and keeps its files below so many bytes.
  RandomChanges(const VolumeJudges& abilities, std::string directory, std::uint64_t room)
      : abilities_(abilities), top_(std::move(directory)), room_(room) {}

  /// Makes one change, and answers what went wrong; nothing, as a rule.
  std::string step(MountedVolume& volume);
  FileTree expected() const;

 private:
  using Node = std::shared_ptr<std::string>;  // as in a FileTree. Hard links share one.

  std::size_t below(std::size_t limit) { return random_() % limit; }
  std::size_t someSize();
  std::string newPath();
  /// Empty when there is none of these kinds.
  std::string pick(std::string_view kinds);
  bool isFull(const std::string& directory) const;
  std::uint64_t bytesInUse() const;

  // Each answers the code of its error.
  std::uint32_t add(MountedVolume& volume);
  std::uint32_t changeFile(MountedVolume& volume);
  std::uint32_t move(MountedVolume& volume);
  std::uint32_t remove(MountedVolume& volume);

  const VolumeJudges& abilities_;
  const std::string top_;
  const std::uint64_t room_;
  std::map<std::string, Node> nodes_;
  std::mt19937 random_{1};
  unsigned steps_ = 0;
  std::string doing_;
};
