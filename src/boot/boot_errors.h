// What can fail while a system is made to start again.
#pragma once

#include <cstdint>

#include "common/error.h"

namespace kel {

namespace BootError {
// The registry
inline constexpr std::uint32_t keyMissing = 0x390000;
inline constexpr std::uint32_t valueMissing = 0x390001;
inline constexpr std::uint32_t valueOfOtherType = 0x390002;
inline constexpr std::uint32_t mountPointsUnknown = 0x390020;
inline constexpr std::uint32_t hiveNotOpened = 0x390051;
inline constexpr std::uint32_t hiveNotChanged = 0x390052;

// Detection
inline constexpr std::uint32_t noSingleSystem = 0x390008;
inline constexpr std::uint32_t noLetter = 0x390021;
inline constexpr std::uint32_t letterStep = 0x3901F4;  // no failure: it marks lines of the trace log
inline constexpr std::uint32_t storedSystemDamaged = 0x39002A;
inline constexpr std::uint32_t noStoredSystems = 0x39002B;

// Partitions and their files
inline constexpr std::uint32_t bootPartitionUnusable = 0x39000A;
inline constexpr std::uint32_t unknownScheme = 0x39000B;
inline constexpr std::uint32_t notOpened = 0x39000E;  // a file system, or a folder or loader in it
inline constexpr std::uint32_t bootSectorFailed = 0x390011;
inline constexpr std::uint32_t loaderNotActivated = 0x390022;  // the maker's
inline constexpr std::uint32_t disksNotListed = 0x390023;
inline constexpr std::uint32_t fileMissing = 0x390015;
inline constexpr std::uint32_t hibernated = 0x390050;
inline constexpr std::uint32_t leftUnclean = 0x390053;
inline constexpr std::uint32_t loaderDamaged = 0x390054;
inline constexpr std::uint32_t startedByNoMenu = 0x390055;
inline constexpr std::uint32_t needsMbr = 0x390056;
inline constexpr std::uint32_t otherIsActive = 0x390057;

/// The text says what the user can do, in place of the usual advice.
inline constexpr std::uint32_t advice = 0x390058;

// The firmware's entries
inline constexpr std::uint32_t noLoadOptions = 0x39000C;
inline constexpr std::uint32_t bootEntryNotWritten = 0x390012;
inline constexpr std::uint32_t bootVariablesFailed = 0x390016;
inline constexpr std::uint32_t espFixerFailed = 0x39001D;

// Windows' menus
inline constexpr std::uint32_t storeNotOpened = 0x390013;
inline constexpr std::uint32_t noStore = 0x390014;
inline constexpr std::uint32_t notInBootIni = 0x390017;  // an operation that only a BCD store has
inline constexpr std::uint32_t partitionNotFound = 0x390018;
inline constexpr std::uint32_t deviceNotUpdated = 0x390019;
inline constexpr std::uint32_t menuUnusable = 0x39001A;
inline constexpr std::uint32_t nothingToChange = 0x39001B;
inline constexpr std::uint32_t entryNotCreated = 0x39001C;
inline constexpr std::uint32_t noBiosTarget = 0x390025;
inline constexpr std::uint32_t noEfiTarget = 0x390026;
inline constexpr std::uint32_t entryNotRemoved = 0x390027;
inline constexpr std::uint32_t entryNotReplaced = 0x390028;
inline constexpr std::uint32_t fieldNotInBootIni = 0x39002F;
inline constexpr std::uint32_t deviceHoldsNoPlace = 0x390030;
inline constexpr std::uint32_t deviceDamaged = 0x390031;
inline constexpr std::uint32_t fieldNotInDevice = 0x390032;
inline constexpr std::uint32_t fieldOfOtherStyle = 0x390033;
}  // namespace BootError

/// With the text that the catalogue has for the code, if it has one.
Common::Error bootError(std::uint32_t code, const Common::Error& cause = {}, Common::Site site = {});

/// How the repair of one thing ended. A part of it may have been written though the rest failed.
struct Repair {
  Common::Error error;
  bool changed = false;

  /// Goes on with another repair unless this one has failed.
  template <class Step>
  Repair then(Step step) const {
    if (error.failed()) return *this;
    const Repair next = step();
    return {next.error, changed || next.changed};
  }
};

/// Of a change that is made whole or not at all.
inline Repair changedUnless(const Common::Error& error) { return {error, error.ok()}; }

}  // namespace kel
