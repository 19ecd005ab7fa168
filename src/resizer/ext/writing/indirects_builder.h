// Makes the map of an ext file from the list of its blocks: pointers and blocks of pointers, or a tree of extents.
#pragma once

#include <functional>
#include <memory>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/inode.h"

namespace resizer::Ext {

class IndirectsBuilder {
 public:
  /// Gives a block's bytes, all zeros, which need last only until it is asked again.
  using AreaOf = std::function<std::span<std::byte>(std::uint64_t block)>;

  /// The list outlives it.
  IndirectsBuilder(const BlockRunList& data, std::uint32_t blockSize) : data_(data), blockSize_(blockSize) {}
  virtual ~IndirectsBuilder() = default;

  /// The blocks that the map needs beside the inode.
  virtual std::uint64_t IndirectCount() const = 0;
  /// Into the inode and exactly so many blocks.
  virtual void Build(Inode& inode, std::span<const std::uint64_t> blocks, const AreaOf& areaOf) const = 0;

 protected:
  const BlockRunList& data_;
  const std::uint32_t blockSize_;
};

/// For files without holes. It takes its blocks level by level, those that point to data first.
class LegacyIndirectsBuilder : public IndirectsBuilder {
 public:
  LegacyIndirectsBuilder(const BlockRunList& data, std::uint32_t blockSize);
  std::uint64_t IndirectCount() const override;
  void Build(Inode& inode, std::span<const std::uint64_t> blocks, const AreaOf& areaOf) const override;
};

/// Each run becomes an extent.
class ExtentsIndirectsBuilder : public IndirectsBuilder {
 public:
  using IndirectsBuilder::IndirectsBuilder;
  std::uint64_t IndirectCount() const override;
  void Build(Inode& inode, std::span<const std::uint64_t> blocks, const AreaOf& areaOf) const override;
};

/// By the builder that the inode's flags ask for. Without areaOf only the inode is filled.
void BuildIndirects(Inode& inode, const BlockRunList& data, std::span<const std::uint64_t> blocks,
                    std::uint32_t blockSize, const IndirectsBuilder::AreaOf& areaOf = {});
/// The most that a new file of so many blocks takes, wherever they lie.
std::uint64_t BlocksWithIndirects(std::uint64_t blocks, std::uint32_t blockSize, bool hasExtents);
std::uint64_t FileBlocksWithIndirects(const BlockRunList& data, std::uint32_t blockSize, bool hasExtents);

}  // namespace resizer::Ext
