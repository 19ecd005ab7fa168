// A disk whose partitions are formatted, resized, moved, copied and merged through lu_api.h alone.
#pragma once

#include <iosfwd>
#include <memory>
#include <string>
#include <vector>

#include "engine/marked_partitions.h"
#include "support/volume.h"

inline constexpr std::uint64_t MiB = 1 << 20;

/// In bytes, so that a test holds for every size of sectors.
struct Place {
  std::uint64_t start, size;

  bool operator==(const Place&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Place& place);

/// Has an MBR with primary partitions. A partition is named by the byte at which it starts.
///
/// Each operation starts the engine, queues one step and commits it. It answers why the step was refused, or else how
/// the commit ended. The commands in `more` are further parameters, given before length and start.
class WorkDisk : public DiskImage {
 public:
  /// As a size: the engine raises it to the least that the volume needs.
  static constexpr std::uint64_t minimum = 1;

  explicit WorkDisk(std::uint64_t bytes, std::uint32_t sectorSize = 512);

  /// A new partition as large as the volume, with its contents. The type is in hexadecimal digits.
  void add(const Volume& volume, std::uint64_t start, const std::string& type = "83");

  Common::Error format(Place place, std::uint32_t fileSystem, const char16_t* label, const Commands& more = {});
  Common::Error reformat(std::uint64_t partition, std::uint32_t fileSystem, const char16_t* label,
                         const Commands& more = {});
  Common::Error resize(std::uint64_t partition, std::uint64_t size, const Commands& more = {});
  Common::Error move(std::uint64_t partition, Place to, const Commands& more = {});
  /// Such as {{setFileSystem, fat32}} or {{setSectorsPerBlock, 8}, {setKeepStart, 1}}.
  Common::Error convert(std::uint64_t partition, const Commands& parameters);
  /// Without another disk: to this one.
  Common::Error copy(std::uint64_t partition, Place to, const Commands& more = {}, const WorkDisk* other = nullptr);
  Common::Error moveSectors(std::uint64_t partition, std::uint64_t start);
  Common::Error copySectors(std::uint64_t partition, std::uint64_t start);
  Common::Error merge(std::uint64_t first, std::uint64_t second, const char16_t* folder, std::uint64_t size,
                      const Commands& more = {});
  /// Any other step. Its commands count in sectors.
  Common::Error commit(const Commands& commands, const WorkDisk* other = nullptr);
  /// What the engine answers after the commands, which are not carried out.
  std::uint64_t ask(const Commands& commands, std::uint32_t query) const;

  // What befalls the operations from now on.

  /// As in SALVADEX_FAULTS. This disk is disk 1, and accesses are counted anew for each operation.
  std::string faults;
  /// The user cancels as soon as there is progress to see.
  bool cancels = false;
  /// The user has unreadable sectors ignored.
  bool ignoresErrors = false;

  /// As sfdisk reads them, by their numbers.
  std::vector<Place> partitions() const;
  /// The type of the partition's entry, as add takes it.
  std::string typeOf(std::uint64_t partition) const;
  /// A copy of the partition, for the tools that check it. Throws when the table has none that starts there.
  std::unique_ptr<Volume> cutOut(std::uint64_t partition) const;
  /// Changes with any byte of the place, or of the whole disk.
  std::string digest(Place place) const;
  std::string digest() const { return digest({0, sectorsOnDisk() * sectorSize()}); }

  std::uint64_t sectorsIn(std::uint64_t bytes) const { return (bytes + sectorSize() - 1) / sectorSize(); }

 private:
  std::uint64_t sectorsOnDisk() const { return lastSector() + 1; }
  std::string name() const { return path() + "," + std::to_string(sectorSize()); }
  Commands select(std::uint64_t partition, std::uint32_t operation) const;
  Commands lengthAndStart(Place place) const;
  MarkedPartition entryOf(std::uint64_t partition) const;
};

/// A text as the argument of a command.
inline std::uint64_t textArgument(const char16_t* text) { return reinterpret_cast<std::uint64_t>(text); }

/// Its text with the codes of all its causes; empty for none.
std::string withCauses(const Common::Error& error);

#define EXPECT_DONE(operation) EXPECT_EQ(withCauses(operation), "")
#define ASSERT_DONE(operation) ASSERT_EQ(withCauses(operation), "")
/// The code is that of the error or of one of its causes.
#define EXPECT_ENDS_WITH(operation, code)                                                 \
  do {                                                                                    \
    const Common::Error end = (operation);                                                \
    EXPECT_TRUE(end.find(code).failed()) << "it ended with \"" << withCauses(end) << '"'; \
  } while (false)
