// A column of a plex, and the message by which it tells that one of its sub-disks has failed.
#pragma once

#include <list>
#include <memory>
#include <vector>

#include "fdisk/mapper/mapper_io.h"

namespace Fdisk::DM {

/// A sub-disk.
struct ExtentRecord {
  std::uint32_t column = 0;
  std::uint64_t diskOffset = 0;
  std::uint64_t length = 0;
  std::uint32_t diskId = 0;
  std::uint32_t failed = 0;  // for good: what it holds may be out of date from then on
  std::uint32_t reported = 0;
};

class SubDiskErrorMessage;

class MessageVisitor {
 public:
  virtual ~MessageVisitor() = default;
  virtual void visitSubDiskError(const SubDiskErrorMessage& message) = 0;
};

class Message {
 public:
  virtual ~Message() = default;
  virtual void accept(MessageVisitor& visitor) const = 0;
  virtual std::unique_ptr<Message> clone() const = 0;
};

class SubDiskErrorMessage final : public Message {
 public:
  SubDiskErrorMessage(const ExtentRecord& subDisk, Common::Error reason) : extent(subDisk), error(std::move(reason)) {}
  void accept(MessageVisitor& visitor) const override { visitor.visitSubDiskError(*this); }
  std::unique_ptr<Message> clone() const override { return std::make_unique<SubDiskErrorMessage>(*this); }

  ExtentRecord extent;
  Common::Error error;  // the disk's own
};

/// Is called on the thread whose transfer failed, and must not use the volume meanwhile. Columns with parity are read
/// by several threads, which may call it at once.
class Listener {
 public:
  virtual ~Listener() = default;
  virtual void onMessage(const Message& message) = 0;
};
using Listeners = std::list<std::weak_ptr<Listener>>;

class SubIO : public DeviceMapperIO {};

class SubDiskUnion final : public SubIO {
 public:
  /// The extents are those of the whole plex. It owns none of the three.
  SubDiskUnion(const Listeners& listeners, std::vector<ExtentRecord>& extents, const SectorDisks& disks,
               std::uint32_t column, bool hasParity)
      : listeners_(listeners), extents_(extents), disks_(disks), column_(column), hasParity_(hasParity) {}

  /// A write goes on behind a sub-disk that has failed: the others will be read again, and must not fall behind.
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint64_t length() const;

 private:
  struct Place {
    std::size_t extent;
    std::uint64_t sector;
  };
  Place locate(std::uint64_t sector) const;
  Common::Error transfer(IoOp operation, ExtentRecord& extent, std::uint64_t first, void* buffer, std::uint64_t count);
  void reportFailure(ExtentRecord& extent, const Common::Error& error);

  const Listeners& listeners_;
  std::vector<ExtentRecord>& extents_;
  const SectorDisks& disks_;
  std::uint32_t column_;
  bool hasParity_;
};

/// By their numbers, from 0.
using Columns = std::map<std::uint32_t, std::unique_ptr<SubDiskUnion>>;

}  // namespace Fdisk::DM
