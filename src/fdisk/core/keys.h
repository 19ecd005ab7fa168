// The names of the properties and parameters that the core, its drivers and their callers exchange, with their types.
#pragma once

#include <cstdint>
#include <deque>
#include <string>

#include "common/guid.h"
#include "fdisk/named_vars.h"
#include "fdisk/simple_disk.h"

namespace Fdisk {

// Declared only: the key below holds a pointer, and for that the class needn't be complete.
// Including its header here would go round in a circle, since driver.h includes this one.
class PSDriverFactory;
struct LdmOpRequest;
// With its underlying type given, the enumeration is complete enough to be stored and passed on
// without its enumerators. The type here has to match that of the definition.
enum class LdmVolType : std::uint32_t;
/// The kind of bus, by the numbers of whoever brings the disk.
enum class HDInterfaceType : std::int32_t {};
namespace Mbr {
enum HiddenMode : std::uint32_t;
}

using Parameters = NamedVars::VarContainer;

namespace Keys {

using NamedVars::Key;
using NamedVars::KeyOf;

// What an operation is about, and how it runs.
inline constexpr KeyOf<ULong> stageId{"StageID"};
// PSDriverFactory::makeDriver sets this and the stage id on each driver that it makes, before
// anyone else gets to see the driver.
inline constexpr KeyOf<ULong> computerId{"ComputerID"};
inline constexpr KeyOf<ULong> diskId{"DiskID"};
inline constexpr Key diskGroupId{"DiskGroupID"};
inline constexpr KeyOf<ULong> volumeId{"VolumeID"};
// The key states no type, though PSDriverFactory::getDriver takes the id as a std::uint32_t. Those
// who set it and those who read it have to agree on one.
inline constexpr Key driverId{"DriverID"};
inline constexpr KeyOf<ULong> portionId{"PortionID"};
inline constexpr KeyOf<bool> realOperation{"RealOperation"};
inline constexpr KeyOf<bool> removeCleanup{"RemoveCleanup"};
// The pointer owns nothing. A Computer has its factory as a member, so the value mustn't be used
// after that computer is gone.
inline constexpr KeyOf<PSDriverFactory*> driverFactory{"PSDriverFactory"};

// Properties of disks.
inline constexpr KeyOf<unsigned> diskNumber{"DiskNumber"};
// In bytes, and 0 on a new disk until whoever brings the disk sets it.
// Computer::attachErrorSimulator reads it when the disk is added, so it has to be set by then.
inline constexpr KeyOf<unsigned> sectorSize{"SectorSize"};
// A new disk has one with zero sectors per track and last head 0, which stands for an unknown
// geometry.
inline constexpr KeyOf<AdvancedLocus> advancedLocus{"AdvancedLocus"};
inline constexpr KeyOf<int> biosNumber{"BIOS_NUMBER"};
// Together with host, bus and target this makes up the InterfaceAddress by which Computer looks a
// disk up in its simulation table. All four have to match, and they have to be set before addDisk.
inline constexpr KeyOf<HDInterfaceType> hdInterfaceType{"HDInterfaceType"};
inline constexpr KeyOf<unsigned> hdInterfaceHost{"HDInterfaceHost"};
inline constexpr KeyOf<unsigned> hdInterfaceBus{"HDInterfaceBus"};
inline constexpr KeyOf<unsigned> hdInterfaceTarget{"HDInterfaceTarget"};
// Narrow text, whereas the physical name and the serial number next to it are wide.
inline constexpr KeyOf<std::string> model{"Model"};
inline constexpr KeyOf<Common::WString> physicalName{"PhysicalName"};
inline constexpr KeyOf<Common::WString> hwSerialNumber{"HWSerialNumber"};
inline constexpr KeyOf<unsigned> ntSerial{"NtSerial"};
inline constexpr KeyOf<unsigned> ordinal{"Ordinal"};
inline constexpr Key major{"Major"};
inline constexpr Key minor{"Minor"};
inline constexpr KeyOf<bool> emulated{"Emulated"};
inline constexpr KeyOf<bool> corrupted{"Corrupted"};

// Partitions. Places and sizes count sectors.
inline constexpr KeyOf<std::uint64_t> start{"Start"};
inline constexpr KeyOf<std::uint64_t> size{"Size"};
inline constexpr KeyOf<ULong> type{"Type"};
inline constexpr KeyOf<bool> primaryFlag{"PrimaryFlag"};
// Not a yes or no, despite its name: the value is one of the Mbr::HiddenMode numbers.
inline constexpr KeyOf<Mbr::HiddenMode> hiddenFlag{"HiddenFlag"};
inline constexpr KeyOf<bool> beginAligned{"BeginAligned"};
inline constexpr KeyOf<bool> endAligned{"EndAligned"};
inline constexpr KeyOf<bool> activeBootStatus{"ActiveBootStatus"};

// GPT partitions.
inline constexpr KeyOf<unsigned> index{"Index"};
// A GUID, where the type of the partitions above is a number. The two keys aren't interchangeable.
inline constexpr KeyOf<Common::Guid> partitionType{"PartitionType"};
inline constexpr KeyOf<Common::WString> friendlyName{"FriendlyName"};
inline constexpr KeyOf<bool> flagPartitionAsHardwarePart{"FlagPartitionAsHardwarePart"};

// Dynamic volumes.
inline constexpr KeyOf<LdmVolType> volumeType{"VolumeType"};
inline constexpr KeyOf<std::uint64_t> volumeSize{"VolumeSize"};
inline constexpr KeyOf<ULong> numberOfMirrors{"NumberOfMirrors"};
inline constexpr KeyOf<ULong> stripeSize{"StripeSize"};
// LdmOpRequest is only declared here. Code that merely names the key can do with that, but whoever
// stores or reads the deque needs the full definition.
inline constexpr KeyOf<std::deque<LdmOpRequest>> opRequest{"OpRequest"};
inline constexpr KeyOf<std::string> driveHint{"DriveHint"};
// Has no type, while the keys for adding and removing a mirror are bool.
inline constexpr Key breakMirror{"BreakMirror"};
inline constexpr KeyOf<bool> addMirror{"AddMirror"};
inline constexpr KeyOf<bool> removeMirror{"RemoveMirror"};
inline constexpr KeyOf<bool> replaceColumn{"ReplaceColumn"};
inline constexpr KeyOf<ULong> plexIndex{"PlexIndex"};
inline constexpr KeyOf<ULong> stripeIndex{"StripeIndex"};
inline constexpr KeyOf<bool> modifyVolumeType{"ModifyVolumeType"};
inline constexpr KeyOf<bool> reactivateVolume{"ReactivateVolume"};
inline constexpr KeyOf<bool> windowsLdm{"WindowsLdm"};
inline constexpr KeyOf<bool> initWindowsLdm{"InitWindowsLdm"};
inline constexpr Key importForeign{"ImportForeign"};
inline constexpr Key ldmLuid{"LdmLuid"};
inline constexpr KeyOf<Common::Guid> groupGuid{"GroupGuid"};
inline constexpr Key primaryGroupGuid{"PrimaryGroupGuid"};
inline constexpr Key primaryGroupName{"PrimaryGroupName"};
inline constexpr KeyOf<bool> retainingVolume{"RetainingVolume"};
inline constexpr KeyOf<bool> forceRawMode{"ForceRawMode"};
inline constexpr KeyOf<bool> automaticAlign{"AutomaticAlign"};
inline constexpr KeyOf<bool> automaticLayout{"AutomaticLayout"};
inline constexpr KeyOf<ULong> autoStrategy{"AutoStrategy"};

// Kinds of partition schemes.
inline constexpr Key unsupPs{"UnsupPS"};
inline constexpr Key rawPs{"RawPS"};
inline constexpr Key sfPs{"SFPS"};
inline constexpr Key mbrPs{"MbrPS"};
inline constexpr Key ldmPs{"LdmPS"};
inline constexpr Key gptPs{"GptPS"};
inline constexpr Key applePs{"ApplePS"};
inline constexpr Key mdPs{"MdPS"};

namespace FileSystemInfo {
// What can be told of a file system.
inline constexpr Key fsType{"FSType"};
inline constexpr Key fsSize{"FSSzie"};
inline constexpr Key error{"Error"};
inline constexpr Key blockSize{"BlockSize"};
inline constexpr Key blockCount{"BlockCount"};
inline constexpr Key freeBlockCount{"FreeBlockCount"};
inline constexpr Key reservedSectors{"ReservedSectors"};
inline constexpr Key fsOptions{"FSOptions"};
inline constexpr Key fatSize{"FATSize"};
inline constexpr Key fatCount{"FATCount"};
inline constexpr Key rootSize{"RootSize"};
inline constexpr Key usedRootEntries{"UsedRootEntries"};
inline constexpr Key inodeSize{"InodeSize"};
inline constexpr Key inodeCount{"InodeCount"};
inline constexpr Key bytesPerInode{"BytesPerInode"};
inline constexpr Key volumeLabel{"VolumeLabel"};
inline constexpr Key serialNumber{"SerialNumber"};
inline constexpr Key writeCounter{"WriteCounter"};
inline constexpr Key usefulInformation{"UsefulInformation"};
inline constexpr Key badBlockCount{"BadBlockCount"};
inline constexpr Key freeInodeCount{"FreeInodeCount"};
inline constexpr Key filesCount{"FilesCount"};
inline constexpr Key directoriesCount{"DirectoriesCount"};
inline constexpr Key hardLinkCount{"HardLinkCount"};
inline constexpr Key symLinkCount{"SymLinkCount"};
inline constexpr Key blockDeviceCount{"BlockDeviceCount"};
inline constexpr Key charDeviceCount{"CharDeviceCount"};
inline constexpr Key socketCount{"SocketCount"};
inline constexpr Key fifoCount{"FifoCount"};
inline constexpr Key journalSize{"JournalSize"};
inline constexpr Key safeShrinkSize{"SafeShrinkSize"};
}  // namespace FileSystemInfo

}  // namespace Keys
}  // namespace Fdisk
