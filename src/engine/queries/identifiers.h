// Texts that name computers, disks and partitions, and lead to them again after a restart. Each part of a text begins
// with a backslash: \local\hd_sign(1A2B3C4D)\part_sn(0123ABCD)start(2048)
#pragma once

#include <cstdint>
#include <span>

#include "common/text.h"
#include "engine/archive/archive_computer.h"
#include "engine/state/volume_records.h"

/// What a text leads to.
template <class T>
struct Identified {
  T* object = nullptr;
  bool isUncertain = false;  // others fit as well, or only a number tells that it is this one
  bool hasMore = false;      // the text goes on and names something in it
};

/// Of an archive, the text may name the pit as well.
struct IdentifiedComputer : Identified<lu_computer> {
  std::uint32_t pit = noArchivePit;
};

// Making a text changes nothing, neither in the model nor on the disk. What two disks have in common, as after a copy,
// is left out. Empty: the object can't be named.
/// An archive is named by the pit alone: of which archive it is, the caller knows.
Common::WString formatComputerId(const lu_computer& computer, std::uint32_t archivePit = noArchivePit);
Common::WString formatDiskId(const VolumeRecords& records, const stddisk& disk);
Common::WString formatVolumeId(const VolumeRecords& records, const holder& partition);

// "Local" stands for the context computer.
IdentifiedComputer findComputerById(lu_computer* context, const char16_t* text);
Identified<stddisk> findDiskById(const VolumeRecords& records, lu_computer* context, const char16_t* text);
Identified<holder> parseHolderIdentifier(const VolumeRecords& records, lu_computer* context, const char16_t* text);

/// False for a computer that is no archive. All ones when it has no disks of that pit.
bool findArchivePitIndexById(const lu_computer& computer, const Common::Guid& id, std::uint32_t& pit);

/// Four bytes also match the beginning of a longer serial number. Null matches nothing.
bool serialNumberMatches(const PartitionParameters* volume, std::span<const std::uint8_t> bytes);

/// Writes the character as a percent sign and two digits wherever it stands, and back.
std::string escapeIdChar(std::string text, char character);
std::string unescapeIdChar(std::string text, char character);
