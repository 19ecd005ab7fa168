// The computers and disks of the model, and how to find them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "engine/model/computer.h"

/// Gives the model a computer. It dies by its release().
lu_computer& addComputer(std::unique_ptr<lu_computer> computer);
/// Destroys all computers with their disks.
void destroyComputers();

/// What getOrCreateLocalComputer makes. Tests put their own in its place; an empty function gives back the real one.
void setLocalComputerFactory(std::function<std::unique_ptr<local_computer>()> factory);
/// Makes and starts the local computer at the first call. Its getError() says what went wrong.
local_computer* getOrCreateLocalComputer(std::uint32_t startFlags = 0);
local_computer* getLocalComputer();
bool isLocalComputer(const lu_computer* computer);

// Walks: the next after the given one, the first for null, null at the end.
lu_computer* nextComputer(lu_computer* after, bool (*accept)(const lu_computer&) = nullptr);
stddisk* nextDisk(stddisk* after);
holder* nextHolder(holder* after, lu_computer* computer = nullptr);

struct FdiskDiskFilter {
  virtual ~FdiskDiskFilter() = default;
  virtual bool accept(const stddisk& disk) const = 0;
};

lu_computer* findComputerByNumber(std::uint32_t number);
/// Key 0 gives the fallback.
lu_computer* findComputerByKey(std::uint64_t key, lu_computer* fallback);
/// By the model's number, over all computers. Null for 0.
stddisk* findDiskByNumber(std::uint32_t number);
stddisk* findDiskBySystemNumber(lu_computer* computer, std::uint32_t driveNumber);
stddisk* findComputerDisk(lu_computer* computer, std::uint32_t systemNumber, const FdiskDiskFilter* filter = nullptr);
/// Ambiguous: a second disk has the signature, too.
stddisk* findDiskBySignature(lu_computer* computer, std::uint32_t signature, const FdiskDiskFilter& filter,
                             bool& ambiguous);

// 0 or null for null.
std::uint32_t getDiskNumber(const stddisk* disk);
std::uint32_t getHolderDiskNumber(const holder* item);
std::uint32_t getHolderComputerNumber(const holder* item);
lu_computer* getHolderComputer(const holder* item);
