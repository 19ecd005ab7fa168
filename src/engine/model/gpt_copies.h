// Where the two copies of a GPT lie, and what else was met there.
#pragma once

#include <cstdint>

class stddisk;
struct LostVolume;

/// Of each copy, with its header.
std::uint64_t gptSectors(const stddisk& disk);
/// Whether it reaches the disk's end, where a GPT has its second copy.
bool reachesGptCopy(const stddisk& disk, const LostVolume& volume);
/// Whether it lies where either copy usually does.
bool liesWhereGptDoes(const stddisk& disk, const LostVolume& volume);

/// Whether a partition of its GPT lies where the second copy usually does. That is elsewhere then.
bool hasPartitionOverGptCopy(const stddisk& disk);
/// Whether a partition, or anything that was met, lies at the disk's end, where a GPT has its second copy.
bool isEndTaken(const stddisk& disk);
/// Where the header of the second copy belongs on a disk that had a smaller one's GPT, or none and can have no MBR, if
/// something that was met reaches the end: where it still is, or in front of all partitions. 0: at the end.
std::uint64_t placeInFront(const stddisk& disk);
/// Whether the second copy will lie elsewhere than at the disk's end, because something else does.
bool isGptCopyKeptOffEnd(const stddisk& disk);
/// Of a disk without a table: whether a GPT would lie on no boot loader and in no volume.
bool hasRoomForGpt(const stddisk& disk);
