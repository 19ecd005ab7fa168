// Queues finds to be restored, and tells which of the others still fit beside them.
#pragma once

#include <functional>
#include <set>
#include <utility>
#include <vector>

#include "app/recovery/found_partition.h"

/// False, with the find marked as conflicting and nothing queued, when there is no room for it.
bool queueFoundPartition(FoundPartition& find);

/// The automatic way: queues the finds that are certain. False when the user has to decide: some of them exclude
/// others, or there are only doubtful ones.
bool queueChosenPartitions(std::vector<FoundPartition>& finds);

/// Queues the chosen ones beside those that are queued, as the kinds of partitions that let most of them fit, and marks
/// what no longer does.
void applyChosenPartitions(std::vector<FoundPartition>& finds,
                           const std::function<bool(const FoundPartition&)>& isChosen);

/// Marks the finds that no longer fit beside those that are queued.
void markConflicts(std::vector<FoundPartition>& finds);

/// Whether the tables that are queued for the disk go over bytes that are neither zeros nor remains of a table.
bool tableReplacesForeignBytes(std::uint64_t disk);
/// Whether its first sector can't be read. Any table of it writes that anew.
bool isStartUnread(std::uint64_t disk);
/// Of what can't be read at the start of these disks, may hide a partition, and is written anew with their tables.
std::uint64_t countUnreadStartBytes(const std::set<std::uint64_t>& disks);
/// Whether its table will be a GPT, with all that is queued.
bool becomesGpt(std::uint64_t disk);
/// Whether the second copy of its GPT won't lie at the disk's end, because something else does or may.
bool isTableCopyElsewhere(std::uint64_t disk);

/// First sector and end of what a hybrid MBR names and the GPT that comes back doesn't, since others lie there.
std::vector<std::pair<std::uint64_t, std::uint64_t>> findPlacesLeftOut(std::uint64_t disk);
/// First sector and end of what comes back with a lost GPT though it isn't queued.
std::vector<std::pair<std::uint64_t, std::uint64_t>> findOldEntries(std::uint64_t disk);

/// Takes back all that was queued, and forgets conflicts.
void unqueueChosenPartitions(std::vector<FoundPartition>& finds);
