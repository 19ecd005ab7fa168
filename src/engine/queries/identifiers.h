// Texts that name computers, disks and partitions, and lead to them again after a restart. Each part of a text begins
// with a backslash: \local\hd_sign(1A2B3C4D)\part_sn(0123ABCD)start(2048)
#pragma once

#include <cstdint>
#include <span>

#include "common/text.h"
#include "engine/model/model.h"
#include "engine/state/volume_records.h"

/// What a text leads to.
template <class T>
struct Identified {
  T* object = nullptr;
  bool isUncertain = false;  // others fit as well, or only a number tells that it is this one
  bool hasMore = false;      // the text goes on and names something in it
};

// Making a text changes nothing, neither in the model nor on the disk. What two disks have in common, as after a copy,
// is left out. Empty: the object can't be named.
Common::WString formatComputerId(const lu_computer& computer);
Common::WString formatDiskId(const VolumeRecords& records, const stddisk& disk);
Common::WString formatVolumeId(const VolumeRecords& records, const holder& partition);

// "Local" stands for the context computer.
Identified<lu_computer> findComputerById(lu_computer* context, const char16_t* text);
Identified<stddisk> findDiskById(const VolumeRecords& records, lu_computer* context, const char16_t* text);
Identified<holder> parseHolderIdentifier(const VolumeRecords& records, lu_computer* context, const char16_t* text);

/// Four bytes also match the beginning of a longer serial number. Null matches nothing.
bool serialNumberMatches(const PartitionParameters* volume, std::span<const std::uint8_t> bytes);

/// Writes the character as a percent sign and two digits wherever it stands, and back.
std::string escapeIdChar(std::string text, char character);
std::string unescapeIdChar(std::string text, char character);
