// Takes a backup's streams apart, and gives each to the one who knows its kind. Those of other kinds are skipped.
#pragma once

#include "fsdrivers/ntfs/backup/restore_objects.h"

namespace ntfs {

/// Restores the streams of one kind.
class RestoreWinStream {
 public:
  explicit RestoreWinStream(NTFSFileObject& file) : file_(file) {}
  virtual ~RestoreWinStream() = default;

  virtual void BeginStream(const Win32StreamHeader& header, const Common::WString& name) = 0;
  virtual void WriteData(ByteSpan data) = 0;
  virtual void EndStream() = 0;

 protected:
  NTFSFileObject& file_;
};

class RestoreWinStreams final : public RestoreSubObject, FileObjectHolder {
 public:
  RestoreWinStreams(const NTFSFileObject& file, std::uint32_t flags);

  std::uint64_t Write(ByteSpan piece) override;
  void Finish() override;

 private:
  bool takeStart(ByteSpan& piece);

  AttributeRef lastData_;  // the stream that was begun last
  std::map<std::uint32_t, std::unique_ptr<RestoreWinStream>> handlers_;
  // Of the stream in hand
  Collector header_{sizeof(Win32StreamHeader)};
  std::optional<Collector> name_;
  RestoreWinStream* handler_ = nullptr;
  std::optional<std::uint64_t> dataLeft_;
};

}  // namespace ntfs
