#include "fsdrivers/ext_judges.h"

namespace {

const std::string ext4 = "mkfs.ext4 -q -N 2048 -O ^metadata_csum,uninit_bg";

const DriverCase volumes[] = {
    {"Ext2FirstRevision", "mkfs.ext2 -q -N 2048 -r 0 -b 1024", 9 << 20, 512, extJudges},
    {"Ext3LargeSectors", "mkfs.ext3 -q -N 2048 -b 4096", 16 << 20, 4096, extJudges},
    {"Ext4", ext4 + " -b 1024 -g 1024", 10 << 20, 512, extJudges},
    {"Ext4MetaGroups", ext4 + ",^64bit,^resize_inode,meta_bg -b 2048 -g 256 -G 1", 20 << 20, 2048, extJudges},
};
INSTANTIATE_TEST_SUITE_P(Ext, WritingDriver, testing::ValuesIn(volumes), nameOfCase);

}  // namespace
