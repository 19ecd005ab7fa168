#include "fsdrivers/fat_judges.h"

namespace {

const DriverCase volumes[] = {
    {"Fat12", "mkfs.fat -F 12 -s 2", 4000 << 10, 512, fatJudges},
    {"Fat16", "mkfs.fat -F 16 -s 4 -f 1", 12 << 20, 512, fatJudges},
    {"Fat16LargeSectors", "mkfs.fat -F 16 -S 4096 -s 1", 20 << 20, 4096, fatJudges},
    {"Fat32", "mkfs.fat -F 32 -s 1", 34 << 20, 512, fatJudges},
};
INSTANTIATE_TEST_SUITE_P(Fat, WritingDriver, testing::ValuesIn(volumes), nameOfCase);

}  // namespace
