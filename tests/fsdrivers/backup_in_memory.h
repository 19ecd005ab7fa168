// The streams of a file's backup, kept in memory.
#pragma once

#include <deque>

#include "fsdrivers/mounted_volume.h"
#include "platform/windows/directory_requests.h"

/// Gives its streams back in pieces that end anywhere.
struct Backup : file_backup_writer, file_backup_reader {
  // Appends to a string that belongs to streams, so it must not outlive that entry.
  struct Stream : file_backup_stream {
    explicit Stream(std::string& target) : bytes(target) {}
    std::unique_ptr<RawData> allocate(std::uint64_t size) override {
      return std::make_unique<RawData>(RawData{std::make_unique<std::byte[]>(size), 0, 0, size});
    }
    void write(std::unique_ptr<RawData> record) override {
      bytes.append(reinterpret_cast<const char*>(&record->data[record->offset]), record->used);
    }
    std::string& bytes;
  };

  std::unique_ptr<file_backup_stream> open(std::uint8_t kind) override {
    return std::make_unique<Stream>(streams.emplace_back(kind, "").second);
  }
  std::unique_ptr<i_file> next(std::uint8_t& kind) override {
    // A stream that was used up is dropped only at the next call. Reading thus consumes the
    // backup, which can be restored once.
    if (!streams.empty() && taken == streams.front().second.size()) {
      streams.pop_front();
      taken = 0;
    }
    if (streams.empty()) return nullptr;
    kind = streams.front().first;
    // Pieces of 7 bytes until 1000 are passed, then of up to 30,001: a stream of 40,000 bytes
    // comes as 143 * 7 = 1001 bytes, then 30,001, then 8998. Each piece repeats the stream's kind.
    const std::string_view piece = std::string_view(streams.front().second).substr(taken, taken < 1000 ? 7 : 30'001);
    taken += piece.size();
    return makeBufferFile(piece.data(), piece.size());
  }

  // Fills streams with the backup of one entry and returns the code of the error that control left
  // at the root. The request only points to entry and to this object, so both must live through
  // control.
  std::uint32_t from(MountedVolume& files, const std::string& name, std::uint32_t flags = 0) {
    const the_identifier entry(Common::fromUtf8(name).c_str());
    BackupRequest request;
    request.writer = this;
    request.entry = &entry;
    request.flags = flags;
    files.root().control(request);
    return files.root().takeError().code();
  }
  std::uint32_t to(MountedVolume& files, const std::string& name) {
    RestoreRequest request;
    request.reader = this;
    request.name = Common::fromUtf8(name);
    files.root().control(request);
    return files.root().takeError().code();
  }

  // A deque, because growing at its end leaves references to older entries valid, and each Stream
  // holds one.
  std::deque<std::pair<std::uint8_t, std::string>> streams;
  std::size_t taken = 0;
};
