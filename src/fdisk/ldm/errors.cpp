/*
 * Makes the errors of dynamic disks out of a code, a text for the user and a detail for the trace.
 * The longer form of ldmError only writes its number into the detail and calls the shorter one,
 * which traces it, finds the text through textOf and creates the record. A new code needs a place
 * in textOf, or its error comes without a text.
 */
#include "fdisk/ldm/errors.h"

#include <cstdio>

#include "fdisk/ldm/trace.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

// Codes may share a text, so that the text alone doesn't tell the cause. 0 means that there is
// none.
static TextId textOf(std::uint32_t code) {
  switch (code) {
    case ErrorCode::ldmInternal:
      return Text::ldmInternal;
    case ErrorCode::ldmStructureDamaged:
      return Text::ldmStructureDamaged;
    case ErrorCode::ldmTransferFailed:
      return Text::ldmTransferFailed;
    case ErrorCode::ldmVersionUnknown:
      return Text::ldmVersionUnknown;
    case ErrorCode::ldmNoSuchSlot:
    case ErrorCode::ldmNoDiskRecord:
      return Text::ldmRecordMissing;
    case ErrorCode::ldmBadParameter:
      return Text::ldmBadParameter;
    case ErrorCode::ldmDiskStalled:
      return Text::ldmDiskStalled;
    case ErrorCode::ldmNotEnoughSpace:
    case ErrorCode::ldmNoFreeExtent:
      return Text::ldmNotEnoughSpace;
    case ErrorCode::ldmNoSuchDisk:
      return Text::ldmNoSuchDisk;
    case ErrorCode::ldmDiskMissing:
      return Text::ldmDiskMissing;
    case ErrorCode::ldmWrongVolumeType:
      return Text::ldmWrongVolumeType;
    case ErrorCode::ldmVolumeFailed:
      return Text::ldmVolumeFailed;
    case ErrorCode::ldmWayRefused:
      return Text::ldmWayRefused;
    case ErrorCode::ldmWayUnavailable:
      return Text::ldmWayUnavailable;
    case ErrorCode::ldmSeveralGroups:
      return Text::ldmSeveralGroups;
    case ErrorCode::ldmNoSuitableDisks:
      return Text::ldmNoSuitableDisks;
    case ErrorCode::ldmNoGroup:
      return Text::ldmNoGroup;
    case ErrorCode::ldmNoRoomForDatabase:
      return Text::ldmNoRoomForDatabase;
    case ErrorCode::ldmNoReservedPartition:
      return Text::ldmNoReservedPartition;
    case ErrorCode::ldmDiskNotEmpty:
      return Text::ldmDiskNotEmpty;
    case ErrorCode::windowsNeedsRestart:
      return Text::windowsNeedsRestart;
    case ErrorCode::ldmDiskNotDynamic:
      return Text::ldmDiskNotDynamic;
    case ErrorCode::ldmGroupNotUnderstood:
      return Text::ldmGroupNotUnderstood;
    default:
      // Relies on the order of the numbers: a new code between these two gets this text as well,
      // as 0x109028 does.
      if (code >= ErrorCode::ldmNotRootGroup && code <= ErrorCode::ldmTypeNotSupported)
        return Text::ldmRefusedByWindows;
      // Its number, 0x1090B2, lies outside both ranges.
      if (code == ErrorCode::ldmSizeNotAligned) return Text::ldmRefusedByWindows;
      return code >= ErrorCode::vdsNoContext && code <= ErrorCode::vdsNewPackWithoutProvider ? Text::vdsFailed : 0;
  }
}

Common::Error ldmError(std::uint32_t code, const char* detail, Common::Site site) {
  // As an argument and not as the format, so that a percent sign in the detail does no harm.
  if (detail) ldmTrace("%s", detail);
  const TextId text = textOf(code);
  return Common::ErrorRecord::createWide(code, text ? catalogueTexts[text] : nullptr, site);
}

Common::Error ldmError(std::uint32_t code, const char* detail, std::uint64_t number, Common::Site site) {
  char line[256];
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  // Cuts the detail after 255 characters. Only the lower 32 bits of the number are kept, as "%x"
  // reads no more: 0x100000005 is written as 5.
  std::snprintf(line, sizeof line, detail, static_cast<unsigned>(number));
#pragma GCC diagnostic pop
  return ldmError(code, line, site);
}

}  // namespace Fdisk::Ldm
