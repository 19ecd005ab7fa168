// What speaks for and against the GPT of a disk: the volumes that were met, and the entries of a hybrid MBR.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "engine/model/disk_layout.h"

class stddisk;

/// Whether a GPT is planned only for a copy that was left on the disk, and the volumes say that it is older than they.
bool isGptRefuted(const stddisk& disk, unsigned layout = currentLayout);
/// The layout's style, or the one that takes the place of a GPT that is refuted.
std::uint32_t getStyleToBe(const stddisk& disk, unsigned layout = currentLayout);

using SectorRange = std::pair<std::uint64_t, std::uint64_t>;  // the first one and the end
/// The partitions that a hybrid MBR names beside a GPT that was lost, or that begin where a sound one has none or a
/// shorter one.
std::vector<SectorRange> partitionsBesideGpt(const stddisk& disk);
