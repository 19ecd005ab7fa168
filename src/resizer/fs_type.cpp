#include "resizer/fs_type.h"

#include <array>

namespace resizer {

namespace {

enum Family : std::uint8_t {
  Fat = 0x01,
  Windows = 0x02,
  Linux = 0x04,
  Ext = 0x08,
  CommonResize = 0x10,
  Detailed = 0x20,
  FreeSpaceA = 0x40,
  FreeSpaceB = 0x80
};

struct Traits {
  std::uint8_t labelLength = 0;
  std::uint8_t serialLength = 0;
  unsigned families = 0;
};

constexpr unsigned extFamilies = Linux | Ext | CommonResize | Detailed | FreeSpaceA | FreeSpaceB;

/// By the numbers of FSType.
constexpr std::array<Traits, FSType::count> traits = {{
    {},                                                    // none
    {16, 16, Linux | Detailed},                            // 1: Reiser4
    {16, 16, Linux | Detailed | FreeSpaceA | FreeSpaceB},  // reiserFs
    {16, 16, Linux | Detailed | FreeSpaceB},               // 3: JFS
    {16, 16, extFamilies},                                 // ext4
    {16, 16, extFamilies},                                 // ext3
    {16, 16, extFamilies},                                 // ext2
    {32, 8, Detailed | FreeSpaceA},                        // 7: HFS+
    {32, 8, Detailed | FreeSpaceA},                        // 8: HFSX
    {12, 16, Linux | Detailed},                            // 9: XFS
    {32, 8, Windows | CommonResize | Detailed},            // ntfs
    {32, 8, Windows | Detailed},                           // refs
    {11, 4, Windows},                                      // hpfs
    {11, 4, Fat | Windows | CommonResize | Detailed},      // fat16
    {11, 4, Fat | Windows | CommonResize | Detailed},      // fat32
    {0, 4, Fat | Windows},                                 // exFat
    {16, 16, 0},                                           // linuxSwap
    {},                                                    // 17: free
    {0, 16, 0},                                            // lvm
    {},                                                    // oracleAsm
    {0, 16, FreeSpaceB},                                   // vinum
}};

const Traits& of(std::uint32_t type) { return traits[type < traits.size() ? type : 0]; }

}  // namespace

bool IsFATFamily(std::uint32_t type) { return of(type).families & Fat; }
bool IsCommonResizeType(std::uint32_t type) { return of(type).families & CommonResize; }
bool IsLinuxFamily(std::uint32_t type) { return of(type).families & Linux; }
bool IsWindowsFamily(std::uint32_t type) { return of(type).families & Windows; }
bool IsDetailedType(std::uint32_t type) { return of(type).families & Detailed; }
bool IsExtFamily(std::uint32_t type) { return of(type).families & Ext; }
bool IsFreeSpaceTypeA(std::uint32_t type) { return of(type).families & FreeSpaceA; }
bool IsFreeSpaceTypeB(std::uint32_t type) { return of(type).families & FreeSpaceB; }
std::uint32_t MaxLabelLength(std::uint32_t type) { return of(type).labelLength; }
std::uint32_t SerialNumberLength(std::uint32_t type) { return of(type).serialLength; }

}  // namespace resizer
