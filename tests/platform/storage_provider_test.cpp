// What the running system tells of storage pools, which it has none of.
#include <gmock/gmock.h>

#include "fdisk/storage_spaces/storage_subsystem.h"
#include "platform/voltrax_test_support.h"
#include "support/disk_image.h"

namespace {

using namespace Fdisk::StorageSpaces::Wmi;

TEST(StorageProvider, ShowsTheDisks) {
  const DiskImage first(4096), second(8192);
  const GivenDisks disks(first.path() + ":" + second.path());
  const auto subsystem = StorageSubsystem::create();
  ASSERT_EQ(subsystem.error.code(), 0u);
  PhysicalDiskList all, poolable;
  ASSERT_EQ(subsystem.value->PhysicalDisks(all).code(), 0u);
  ASSERT_EQ(all.size(), 2u);
  // DiskImage counts in sectors of 512 bytes, so the second disk has 8192 * 512 = 4194304 bytes.
  // The list keeps the order of the given paths.
  EXPECT_EQ(all[1]->Size().value, 8192u * 512);
  EXPECT_EQ(all[1]->PhysicalLocation().value, Common::fromUtf8(second.path()));
  // Having nothing to pool is an answer and not an error: both lists stay empty while the calls
  // succeed. Only creating a pool fails, even though it is handed disks that exist.
  EXPECT_EQ(subsystem.value->PoolablePhysicalDisks(poolable).code(), 0u);
  EXPECT_TRUE(poolable.empty());
  std::vector<std::shared_ptr<StoragePool>> pools;
  EXPECT_EQ(subsystem.value->StoragePools(pools).code(), 0u);
  EXPECT_TRUE(pools.empty());
  constexpr std::uint32_t notSupported = 0x104403;
  EXPECT_EQ(subsystem.value->CreateStoragePool(u"Pool", u"", all, 512).error.code(), notSupported);
}

}  // namespace
