// An open file of a ReFS volume: its unnamed stream.
#pragma once

#include "fsdrivers/refs/table_cursor.h"
#include "resizer/refs/directory_rows.h"

class ReFSDriver::ReFSFile final : public FileObject {
 public:
  ReFSFile(ReFSDriver& driver, TableCursor runs, const resizer::Refs::StreamInformation& stream);

  std::uint64_t GetSize() override { return size_; }
  SectorRun MapOffset(std::uint64_t offset) override;
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) override;
  void Write(std::span<const std::byte>, std::uint64_t, std::size_t&) override { refuseChange(); }
  void SetSize(std::uint64_t) override { refuseChange(); }
  void SetTimes(const FileTimes&) override { refuseChange(); }
  void Flush() override {}

  /// Throws FileNotSupported when nothing is stored.
  std::uint64_t GetFirstSector();

 private:
  struct Extent {
    std::uint64_t first, end;  // pages of the file
    std::uint64_t page;        // of the volume
    Common::ByteView checksums;
  };

  const Extent& SeekExtent(std::uint64_t pageInFile);
  /// As much of the stored bytes as can be had in one piece.
  std::size_t ReadPiece(std::span<std::byte> buffer, std::uint64_t offset);

  ReFSDriver& driver_;
  TableCursor runs_;
  std::optional<Extent> extent_;  // on which the cursor stands
  const std::uint64_t size_, storedSize_;
};
