/*
 * Turns the number that a provider method returns into the program's own error code and, if the
 * caller wants it, a text from the catalogue. A constant table, sorted by the returned number,
 * holds both, and a binary search finds the row. A number without a row still gives an error code.
 * Success has no row either, so callers must deal with 0 before they ask.
 */
#include "fdisk/storage_spaces/return_codes.h"

#include <algorithm>
#include <iterator>

#include "fdisk/storage_spaces/errors.h"
#include "texts/storage_spaces.h"

namespace Fdisk::StorageSpaces::Wmi {

namespace {

// One row ties a returned number to a code and a text. Rows may share a text, but each has its own
// code.
struct ReturnCode {
  std::int32_t value;
  std::uint32_t code;
  TextId text;
};

// Rows must stay in rising order of value, because the search depends on it. The codes follow no
// such order: 6 has 0x104420, while the later 4097 has 0x104408.
constexpr ReturnCode MethodReturnCodeTable[] = {
    {1, 0x104403, Text::storageNotSupported},
    {2, 0x104404, Text::storageUnknownFailure},
    {3, 0x104405, Text::storageTimeout},
    {4, 0x104406, Text::storageFailed},
    {5, 0x104407, Text::storageBadParameter},
    {6, 0x104420, Text::storageInUse},
    {4096, 0x104421, Text::storageJobStarted},
    {4097, 0x104408, Text::storageSizeRefused},
    {4098, 0x104422, Text::storageTimeout},
    {4099, 0x104423, Text::storageBusy},
    {40000, 0x104409, Text::storageNoSpace},
    {40001, 0x10440A, Text::storageNoAccess},
    {40002, 0x10440B, Text::storageNoResources},
    {40003, 0x10441F, Text::storageCacheOld},
    {40004, 0x104424, Text::storageFailed},
    {40005, 0x10440C, Text::storageNoSize},
    {40006, 0x104425, Text::storageFailed},
    {41000, 0x104426, Text::storageDiskHasNoTable},
    {41001, 0x104427, Text::storageDiskHasTable},
    {41002, 0x104428, Text::storageDiskReadOnly},
    {41003, 0x104429, Text::storageDiskOffline},
    {41004, 0x10442A, Text::storageDiskTableFull},
    {41005, 0x10442B, Text::storageBadAlignment},
    {41006, 0x10442C, Text::storageNotForThisType},
    {41007, 0x10442D, Text::storageDiskHasMakersData},
    {41008, 0x10442E, Text::storageDiskHasData},
    {41009, 0x10442F, Text::storageDiskIsCritical},
    {41010, 0x104430, Text::storageBadPartitionType},
    {41011, 0x104431, Text::storageOnlyTwoTerabytes},
    {41012, 0x104432, Text::storageBadPlace},
    {41013, 0x104433, Text::storageTableInUse},
    {41014, 0x104434, Text::storageDiskTooSmall},
    {46000, 0x10440D, Text::storageNoProvider},
    {46001, 0x10440E, Text::storageNoSubsystem},
    {46002, 0x104435, Text::storageNoProfile},
    {46003, 0x104436, Text::storageNoAssociation},
    {47000, 0x104437, Text::storagePoolRefused},
    {48000, 0x104438, Text::storageIsPrimordial},
    {48001, 0x10440F, Text::storagePoolRefused},
    {48002, 0x104410, Text::storagePoolRefused},
    {48004, 0x104411, Text::storagePoolRefused},
    {48005, 0x104439, Text::storagePoolRefused},
    {48006, 0x104412, Text::storagePoolRefused},
    {48007, 0x104413, Text::storagePoolRefused},
    {48008, 0x10443A, Text::storagePoolRefused},
    {48009, 0x10443B, Text::storagePoolRefused},
    {49000, 0x104414, Text::storageVirtualDiskRefused},
    {49001, 0x104415, Text::storageVirtualDiskRefused},
    {49002, 0x104416, Text::storageVirtualDiskRefused},
    {49003, 0x104417, Text::storageVirtualDiskRefused},
    {49004, 0x104418, Text::storageVirtualDiskRefused},
    {49005, 0x104419, Text::storageVirtualDiskRefused},
    {49006, 0x10441A, Text::storageVirtualDiskRefused},
    {50000, 0x10443C, Text::storageResiliencyRefused},
    {50001, 0x10443D, Text::storageResiliencyRefused},
    {50002, 0x10443E, Text::storageResiliencyRefused},
    {50003, 0x10443F, Text::storageResiliencyRefused},
    {50004, 0x104440, Text::storageResiliencyRefused},
    {51000, 0x10441B, Text::storageDiskUnsuitable},
    {51001, 0x10441C, Text::storageTooFewDisks},
    {51002, 0x10441D, Text::storageDiskTaken},
    {51003, 0x10441E, Text::storageBadSectorSize},
    {51004, 0x104441, Text::storageDiskStillNeeded},
};
// Stops the build when a row is in the wrong place, as the binary search could then miss rows that
// exist. Two rows with the same value would pass, and the search would only find the first.
static_assert(std::ranges::is_sorted(MethodReturnCodeTable, {}, &ReturnCode::value));

}  // namespace

std::uint32_t lookupMethodReturnCode(std::int32_t returnValue, Common::WString* text) {
  // Unsigned, so that a returned -1 is shown as 4294967295.
  const Common::WString number = Common::fromUtf8(std::to_string(static_cast<std::uint32_t>(returnValue)));
  const auto found = std::ranges::lower_bound(MethodReturnCodeTable, returnValue, {}, &ReturnCode::value);
  // The search gives the first row that isn't smaller, which may be another number: 48003 has no
  // row and lands on 48004. Beyond the last row it gives the end, which must be ruled out before
  // the row is read.
  if (found != std::end(MethodReturnCodeTable) && found->value == returnValue) {
    if (text) *text = catalogueTexts[found->text];
    // The count includes the found row, so more than 1 means that another row has the same text.
    // The number then tells them apart: 40004 gets " (40004)" after its text, while 5 gets its
    // text alone.
    const bool isShared = std::ranges::count(MethodReturnCodeTable, found->text, &ReturnCode::text) > 1;
    if (text && isShared) *text += u" (" + number + u")";
    return found->code;
  }
  if (text) *text = catalogueTexts[Text::storageAnswer] + number;
  return ErrorCode::storageUnknownAnswer;
}

}  // namespace Fdisk::StorageSpaces::Wmi
