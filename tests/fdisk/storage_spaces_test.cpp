// Storage pools, asked and changed through a provider that keeps them in memory.
#include <gmock/gmock.h>

#include "fdisk/storage_spaces/errors.h"
#include "fdisk/storage_spaces/object_table.h"
#include "fdisk/storage_spaces/return_codes.h"
#include "fdisk/storage_spaces/storage_subsystem.h"

namespace {

using namespace Fdisk::StorageSpaces::Wmi;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// The values test how the readers cope: the id holds a backslash and a quotation mark, the status
// has 2 twice, and the last property is present but empty.
Properties propertiesOf(const WString& id) {
  return {{u"ObjectId", u"{1}\\\"" + id + u"\""},  // as Windows has them, with quotation marks
          {u"UniqueId", id},
          {u"FriendlyName", id},
          {u"HealthStatus", 0},
          {u"OperationalStatus", Numbers{2, 2, 53264}},
          {u"Usage", 2},
          {u"OtherUsageDescription", {}}};
}

/// Does what is asked as far as its objects tell it, and notes each call.
class PoolProvider : public ObjectTable {
 public:
  // The order matters to TellWhyTheyRefuse, which takes objects()[1] as the primordial pool: the
  // subsystem has to be added first and this pool next.
  PoolProvider() {
    subsystem = add(u"MSFT_StorageSubSystem", propertiesOf(u"Storage"));
    addPool(u"Primordial", true);
    for (int i = 1; i <= 3; ++i) {
      Properties disk = propertiesOf(u"Disk" + WString(1, static_cast<char16_t>(u'0' + i)));
      // Only Disk2 may not be pooled. Its reasons repeat 1, and the description is given to all
      // three disks, so a reader has to drop the duplicate and show the text just where reason 1
      // is present. The 64-bit sizes are strings, the form in which WMI hands over such numbers.
      disk.insert({{u"DeviceId", u"7"},
                   {u"BusType", 11},
                   {u"PhysicalLocation", u"Bay 2"},
                   {u"CanPool", i != 2},
                   {u"CannotPoolReason", i == 2 ? Numbers{1, 1, 4} : Numbers{4}},
                   {u"OtherCannotPoolReasonDescription", u"busy"},
                   {u"Size", u"1099511627776"},
                   {u"AllocatedSize", {}},
                   {u"LogicalSectorSize", u"512"},
                   {u"Manufacturer", u"M"},
                   {u"Model", u"X"},
                   {u"SupportedUsages", Numbers{1, 2}},
                   {u"Description", {}}});
      link(*subsystem, *add(u"MSFT_PhysicalDisk", disk));
    }
  }

  // The call is noted first, then a nonzero answer ends it before any object changes. Creating and
  // deleting return early; the other methods go on to the loop at the end.
  Outcome call(TableObject& object, const WString& method, const Properties& parameters) override {
    calls.push_back(method);
    given = parameters;
    if (answer != 0) return {answer};
    if (method == u"CreateStoragePool") {
      // at() and get() throw if a parameter is absent or of another type, so a wrapper that
      // forgets the name or the disks is noticed here.
      const TableObjectPtr pool = addPool(std::get<WString>(parameters.at(u"FriendlyName")), false);
      linkDisks(*pool, parameters.at(u"PhysicalDisks"));
      return {0, {{u"CreatedStoragePool", InstancePtr(pool)}}};
    }
    if (method == u"CreateVirtualDisk")
      return {0, {{u"CreatedVirtualDisk", InstancePtr(addVirtualDisk(object, parameters))}}};
    if (method == u"AddPhysicalDisk") linkDisks(object, parameters.at(u"PhysicalDisks"));
    if (method == u"RemovePhysicalDisk") {
      // The cast needs the disks to be objects of this table, as those the tests pass on are.
      for (const InstancePtr& disk : std::get<Instances>(parameters.at(u"PhysicalDisks"))) {
        unlink(object, static_cast<const TableObject&>(*disk));
      }
    }
    if (method == u"DeleteObject") {
      // A copy is passed because the argument refers to the very object that the table is about to
      // drop. Returning at once also keeps the loop below from writing to it.
      remove(TableObject(object));
      return {0};
    }
    if (method == u"Attach") object.properties[u"OperationalStatus"] = Numbers{2};
    // 32770 is what IsDetached is expected to find; Attach replaces the whole list, so it
    // disappears again.
    if (method == u"Detach") object.properties[u"OperationalStatus"] = Numbers{2, 32770};
    // Setters work through this loop because their parameters bear the names of the properties
    // they change: Resize passes Size, and the next query shows the new value. Parameters that are
    // no real property, such as PhysicalDisks, are stored too.
    for (const auto& [name, value] : parameters) object.properties[name] = value;
    return {0};
  }

  TableObjectPtr subsystem;
  // Returned by each call; anything but 0 makes the provider refuse without changing an object.
  std::int32_t answer = 0;
  std::vector<WString> calls;
  // Holds the parameters of the latest call alone, so a test must look at them before it calls the
  // next method.
  Properties given;

 private:
  TableObjectPtr addPool(const WString& name, bool isPrimordial) {
    Properties pool = propertiesOf(name);
    // The reason is 5 although the pool is not read-only, which lets a test see that IsReadOnly
    // passes it on only when the answer is true.
    pool.insert({{u"IsPrimordial", isPrimordial},
                 {u"IsReadOnly", false},
                 {u"ReadOnlyReason", 5},
                 {u"Size", u"4096"},
                 {u"AllocatedSize", u"1024"},
                 {u"LogicalSectorSize", u"512"},
                 {u"PhysicalSectorSize", u"4096"},
                 {u"SupportedProvisioningTypes", Numbers{1, 2}}});
    const TableObjectPtr added = add(u"MSFT_StoragePool", pool);
    link(*subsystem, *added);
    Properties setting = propertiesOf(u"Setting of " + name);
    // Of the upper limits just InterleaveMax is there, so reading the Max values has to fail part
    // of the way through.
    setting.insert({{u"Name", u"Mirror"},
                    {u"Description", u"Two copies"},
                    {u"ParityLayout", 1},
                    {u"RequestNoSinglePointOfFailure", true},
                    {u"InterleaveMin", u"65536"},
                    {u"NumberOfDataCopiesMin", 2},
                    {u"NumberOfColumnsMin", 1},
                    {u"PhysicalDiskRedundancyMin", 1},
                    {u"InterleaveDefault", u"262144"},
                    {u"NumberOfDataCopiesDefault", 2},
                    {u"NumberOfColumnsDefault", 1},
                    {u"PhysicalDiskRedundancyDefault", 1},
                    {u"InterleaveMax", u"1"}});
    link(*added, *add(u"MSFT_ResiliencySetting", setting));
    return added;
  }
  TableObjectPtr addVirtualDisk(const TableObject& pool, const Properties& parameters) {
    Properties disk = propertiesOf(std::get<WString>(parameters.at(u"FriendlyName")));
    // What the caller gave replaces the general values first. The insert below leaves existing
    // keys alone, so it fills in only what was not given. Disks named in the request become a
    // property and are not linked to the new disk.
    for (const auto& [name, value] : parameters) disk[name] = value;
    disk.insert({{u"Access", 3},
                 {u"IsManualAttach", false},
                 {u"DetachedReason", 0},
                 {u"AllocatedSize", u"10"},
                 {u"FootprintOnPool", u"20"},
                 {u"LogicalSectorSize", u"512"},
                 {u"PhysicalSectorSize", u"4096"},
                 {u"ParityLayout", 1},
                 {u"RequestNoSinglePointOfFailure", false}});
    const TableObjectPtr added = add(u"MSFT_VirtualDisk", disk);
    link(pool, *added);
    return added;
  }
  // The disks keep their link to the subsystem, so it still lists all three after some have joined
  // a pool.
  void linkDisks(const TableObject& object, const Value& disks) {
    for (const InstancePtr& disk : std::get<Instances>(disks)) link(object, static_cast<const TableObject&>(*disk));
  }
};

class StoragePools : public testing::Test {
 protected:
  StoragePools() {
    // The broker has to be set before create, which connects through it; without one, create fails
    // with wmiNoLocator.
    setBroker(&provider_);
    subsystem_ = StorageSubsystem::create().value;
  }
  // The body runs before the members are destroyed, so the broker is taken away while provider_
  // still exists.
  ~StoragePools() override { setBroker(nullptr); }

  // Takes Disk1 and Disk3, the two that can be pooled, and leaves all three in disks_ for the
  // test. EXPECT is used because ASSERT would need a function that returns void.
  std::shared_ptr<StoragePool> makePool() {
    disks_.clear();
    EXPECT_EQ(subsystem_->PhysicalDisks(disks_).code(), 0u);
    const auto pool = subsystem_->CreateStoragePool(u"Pool", u"", {disks_[0], disks_[2]}, 4096);
    EXPECT_EQ(pool.error.code(), 0u);
    return pool.value;
  }
  std::vector<WString> givenNames() const {
    std::vector<WString> names;
    for (const auto& [name, value] : provider_.given) names.push_back(name);
    return names;
  }

  // Declared first and so destroyed last, after the subsystem and the disks that were obtained
  // through it.
  PoolProvider provider_;
  std::shared_ptr<StorageSubsystem> subsystem_;
  PhysicalDiskList disks_;
};

TEST_F(StoragePools, AreMadeAndDeleted) {
  std::vector<std::shared_ptr<StoragePool>> pools;
  EXPECT_EQ(subsystem_->StoragePools(pools).code(), 0u);
  EXPECT_TRUE(pools.empty()) << "the primordial one is none";
  PhysicalDiskList poolable;
  EXPECT_EQ(subsystem_->PoolablePhysicalDisks(poolable).code(), 0u);
  EXPECT_EQ(poolable.size(), 2u);

  const std::shared_ptr<StoragePool> pool = makePool();
  // The number 4096 has to arrive as text, like the other 64-bit values.
  EXPECT_EQ(provider_.given.at(u"LogicalSectorSizeDefault"), Value(u"4096"));
  EXPECT_EQ(subsystem_->StoragePools(pools).code(), 0u);
  ASSERT_EQ(pools.size(), 1u);
  EXPECT_EQ(pools[0]->FriendlyName().value, u"Pool");
  PhysicalDiskList members;
  EXPECT_EQ(pool->PhysicalDisks(members).code(), 0u);
  EXPECT_EQ(members.size(), 2u);
  // The pool starts with Disk1 and Disk3. Taking out the first and adding Disk2 leaves Disk3 and
  // Disk2, so the new one is expected at index 1. The provider does not look at CanPool here.
  EXPECT_EQ(pool->RemovePhysicalDisk({disks_[0]}).code(), 0u);
  EXPECT_EQ(pool->AddPhysicalDisk({disks_[1]}, 1).code(), 0u);
  members.clear();
  EXPECT_EQ(pool->PhysicalDisks(members).code(), 0u);
  ASSERT_EQ(members.size(), 2u);
  EXPECT_EQ(members[1]->UniqueId().value, u"Disk2");

  EXPECT_EQ(subsystem_->DeleteObject(pool).code(), 0u);
  pools.clear();
  EXPECT_EQ(subsystem_->StoragePools(pools).code(), 0u);
  EXPECT_TRUE(pools.empty());
}

TEST_F(StoragePools, TellWhatTheyAre) {
  const std::shared_ptr<StoragePool> pool = makePool();
  // The provider holds 2, 2, 53264; the repeated 2 must be dropped and the order kept.
  EXPECT_THAT(pool->OperationalStatus().value, ElementsAre(2, 53264));
  EXPECT_EQ(pool->Size().value + pool->AllocatedSize().value, 5120u);
  EXPECT_EQ(pool->LogicalSectorSize().value + pool->PhysicalSectorSize().value, 4608u);
  EXPECT_TRUE(pool->IsProvisioningTypeSupported(2).value);
  EXPECT_FALSE(pool->IsProvisioningTypeSupported(3).value);
  // 9 is a marker: it must survive a pool that is not read-only, although the provider has 5 as
  // its reason.
  std::uint32_t reason = 9;
  EXPECT_FALSE(pool->IsReadOnly(&reason).value);
  EXPECT_EQ(reason, 9u);
  EXPECT_EQ(pool->SetReadOnly(true).code(), 0u);
  // The description counts only with usage 1. With usage 2 it must not be sent at all, as the
  // names of the parameters show.
  EXPECT_EQ(pool->SetUsage(2, u"nothing").code(), 0u);
  EXPECT_THAT(givenNames(), ElementsAre(u"Usage"));
  EXPECT_EQ(pool->SetUsage(1, u"games").code(), 0u);
  EXPECT_EQ(pool->SetFriendlyName(u"New").code(), 0u);

  // What was changed shows when the pool is asked for anew.
  std::vector<std::shared_ptr<StoragePool>> pools;
  EXPECT_EQ(subsystem_->StoragePools(pools).code(), 0u);
  ASSERT_EQ(pools.size(), 1u);
  EXPECT_TRUE(pools[0]->IsReadOnly(&reason).value);
  EXPECT_EQ(reason, 5u);
  EXPECT_EQ(pools[0]->Usage().otherUsageDescription, u"games");
  EXPECT_EQ(pools[0]->FriendlyName().value, u"New");

  std::vector<std::shared_ptr<ResiliencySetting>> settings;
  EXPECT_EQ(pool->ResiliencySettings(settings).code(), 0u);
  ASSERT_EQ(settings.size(), 1u);
  EXPECT_EQ(settings[0]->Name().value + settings[0]->Description().value, u"MirrorTwo copies");
  EXPECT_EQ(settings[0]->ParityLayout().value, 1u);
  EXPECT_TRUE(settings[0]->RequestNoSinglePointOfFailure().value);
  ResiliencyValues values;
  EXPECT_EQ(settings[0]->Min(values).code(), 0u);
  EXPECT_EQ(values, (ResiliencyValues{65536, 1, 2, 1}));
  EXPECT_EQ(settings[0]->Default(values).code(), 0u);
  EXPECT_EQ(settings[0]->Max(values).code(), Fdisk::ErrorCode::storagePropertyUnreadable);
  // The failed read leaves a mixture: the interleave is the new 1, the data copies are reset to 0,
  // and the columns and redundancy keep the 1 and 1 from Default.
  EXPECT_EQ(values, (ResiliencyValues{1, 1, 0, 1}));
  // With true the number of columns is left to the provider, so the 2 must not be sent; with false
  // it must.
  EXPECT_EQ(settings[0]->SetDefaults({262144, 2, 2, 1}, true).code(), 0u);
  EXPECT_FALSE(provider_.given.contains(u"NumberOfColumnsDefault"));
  EXPECT_EQ(settings[0]->SetDefaults({262144, 2, 2, 1}, false).code(), 0u);
  EXPECT_EQ(provider_.given.at(u"NumberOfColumnsDefault"), Value(2));
}

TEST_F(StoragePools, HoldVirtualDisks) {
  const std::shared_ptr<StoragePool> pool = makePool();
  const ResiliencyValues resiliency{65536, 2, 1, 0};
  NewVirtualDisk wanted{.friendlyName = u"Space", .resiliencySettingName = u"Simple", .size = 1ull << 40};
  ASSERT_NE(pool->CreateVirtualDisk(wanted).value, nullptr);
  EXPECT_EQ(provider_.given.size(), 6u);
  // These are pointers, so the list and the values must outlive the call. The fuller request sends
  // five parameters more than the first one, 11 instead of 6.
  wanted.disksToUse = &disks_;
  wanted.resiliency = &resiliency;
  wanted.autoNumberOfColumns = false;
  wanted.friendlyName = u"Second";
  const std::shared_ptr<VirtualDisk> disk = pool->CreateVirtualDisk(wanted).value;
  EXPECT_EQ(provider_.given.size(), 11u);
  ASSERT_NE(disk, nullptr);

  EXPECT_EQ(disk->Size().value, 1ull << 40);
  EXPECT_EQ(disk->AllocatedSize().value + disk->FootprintOnPool().value, 30u);
  EXPECT_EQ(disk->LogicalSectorSize().value + disk->PhysicalSectorSize().value, 4608u);
  EXPECT_EQ(disk->ProvisioningType().value + disk->DetachedReason().value, 0u);
  // Sums check two properties at once: here 3 for the access and 1 for the parity layout.
  EXPECT_EQ(disk->Access().value + disk->ParityLayout().value, 4u);
  EXPECT_EQ(disk->ResiliencySettingName().value, u"Simple");
  EXPECT_FALSE(disk->IsManualAttach().value || disk->RequestNoSinglePointOfFailure().value);
  ResiliencyValues values;
  EXPECT_EQ(disk->GetResiliencyValues(values).code(), 0u);
  EXPECT_EQ(values, resiliency);

  // The disks named at creation were not linked, so the count starts at none: two are added, one
  // is removed, and one is left.
  EXPECT_EQ(disk->AddPhysicalDisk({disks_[0], disks_[1]}, 1).code(), 0u);
  EXPECT_EQ(disk->RemovePhysicalDisk({disks_[0]}).code(), 0u);
  PhysicalDiskList members;
  EXPECT_EQ(disk->PhysicalDisks(members).code(), 0u);
  EXPECT_EQ(members.size(), 1u);
  EXPECT_EQ(disk->Resize(10ull << 30).code(), 0u);
  EXPECT_EQ(provider_.given.at(u"Size"), Value(u"10737418240"));
  EXPECT_EQ(disk->Detach().code(), 0u);
  EXPECT_EQ(disk->SetAccess(1).code(), 0u);
  EXPECT_EQ(disk->SetManualAttach(true).code(), 0u);
  EXPECT_EQ(disk->SetUsage(1, u"other").code(), 0u);
  EXPECT_EQ(disk->SetFriendlyName(u"Third").code(), 0u);

  std::vector<std::shared_ptr<VirtualDisk>> all;
  EXPECT_EQ(pool->VirtualDisks(all).code(), 0u);
  ASSERT_EQ(all.size(), 2u);
  // The disk was made second, so it comes at index 1. Both answers rest on what Detach and
  // SetManualAttach left in the provider; the first disk shows that a status without 32770 counts
  // as attached.
  EXPECT_TRUE(all[1]->IsDetached().value && all[1]->IsManualAttach().value);
  EXPECT_FALSE(all[0]->IsDetached().value);
  EXPECT_EQ(all[1]->Access().value + all[1]->Usage().usage, 2u);
  EXPECT_EQ(all[1]->FriendlyName().value, u"Third");
  EXPECT_EQ(disk->Attach().code(), 0u);
  EXPECT_EQ(disk->Repair().code(), 0u);
  EXPECT_EQ(pool->DeleteObject(disk).code(), 0u);
  all.clear();
  EXPECT_EQ(pool->VirtualDisks(all).code(), 0u);
  EXPECT_EQ(all.size(), 1u);
}

TEST_F(StoragePools, KnowTheirDisks) {
  EXPECT_EQ(subsystem_->PhysicalDisks(disks_).code(), 0u);
  PhysicalDisk& disk = *disks_[1];
  EXPECT_EQ(disk.DeviceId().value + disk.PhysicalLocation().value, u"7Bay 2");
  // The description is present but empty and must read as an empty text, not as an error. The
  // empty AllocatedSize below likewise reads as 0.
  EXPECT_EQ(disk.Manufacturer().value + disk.Model().value + disk.Description().value, u"MX");
  EXPECT_EQ(disk.BusType().value + disk.Usage().value + disk.HealthStatus().value, 13u);
  EXPECT_EQ(disk.Size().value, 1ull << 40);
  EXPECT_EQ(disk.AllocatedSize().value, 0u);
  EXPECT_EQ(disk.LogicalSectorSize().value, 512u);
  EXPECT_THAT(disk.CannotPoolReason().reasons, ElementsAre(1, 4));
  EXPECT_EQ(disk.CannotPoolReason().otherReasonDescription, u"busy");
  EXPECT_EQ(disks_[0]->CannotPoolReason().otherReasonDescription, u"");
  EXPECT_TRUE(disk.IsUsageSupported(2).value);
  EXPECT_FALSE(disk.IsUsageSupported(3).value);
  // The operands of + may be evaluated in any order, so nothing here may depend on which setter
  // ran last.
  EXPECT_EQ(disk.SetUsage(1).code() + disk.SetDescription(u"d").code() + disk.SetFriendlyName(u"n").code(), 0u);
  EXPECT_EQ(disk.Maintenance(false).code(), 0u);
  EXPECT_EQ(provider_.given.at(u"EnableIndication"), Value(false));
  EXPECT_EQ(disk.Reset().code(), 0u);
  EXPECT_TRUE(provider_.given.empty());
}

TEST_F(StoragePools, TellWhyTheyRefuse) {
  const std::shared_ptr<StoragePool> pool = makePool();
  // Set after makePool, which needs its calls to succeed. It stays for the rest of the test, so
  // each later method call that reaches the provider is refused.
  provider_.answer = 40001;
  const Common::Error refused = pool->AddPhysicalDisk({}, 1);
  EXPECT_EQ(refused.code(), 0x10440Au);
  WString text;
  EXPECT_EQ(lookupMethodReturnCode(40001, &text), 0x10440Au);
  EXPECT_EQ(refused.describe(), text);
  EXPECT_EQ(pool->CreateVirtualDisk({}).value, nullptr);
  // A number missing from the table still gives a usable text, with the number itself at its end.
  EXPECT_EQ(lookupMethodReturnCode(48003, &text), Fdisk::ErrorCode::storageUnknownAnswer);
  EXPECT_TRUE(text.ends_with(u"48003"));

  // The provider knows its methods, and what they take.
  const auto services = connectWmi({.user = u"me", .space = u"Root\\Microsoft\\Windows\\Storage"});
  ASSERT_EQ(services.error.code(), 0u) << "this computer takes no credentials";
  const StoragePoolImpl object(services.value, provider_.objects()[1]);
  // The provider would answer 40001, so these two different codes show that an unknown method and
  // a text in place of a number are stopped before call.
  EXPECT_EQ(object.callMethod(u"Explode").error.code(), Fdisk::ErrorCode::wmiNoMethodInput);
  EXPECT_EQ(object.callMethod(u"SetUsage", {{u"Usage", WString(u"1")}}).error.code(),
            Fdisk::ErrorCode::wmiParameterRefused);
  const ResultWithText missing = object.getStringProperty(u"Colour");
  EXPECT_EQ(missing.error.code(), Fdisk::ErrorCode::storagePropertyUnreadable);
  EXPECT_EQ(std::get<WString>(*missing.error.field("wmiPropertyName")), u"Colour");

  // Each property exists but is asked for as the wrong kind: text as a number or a bool, a number
  // as an array, and an array as text or a number.
  for (const auto& read :
       {object.getUInt16Property(u"FriendlyName").error, object.getBoolProperty(u"UniqueId").error,
        object.getUInt16ArrayProperty(u"Usage").error, object.getStringProperty(u"OperationalStatus").error,
        object.getUInt64Property(u"OperationalStatus").error}) {
    EXPECT_EQ(read.code(), Fdisk::ErrorCode::storagePropertyUnreadable) << "it has a value of another kind";
  }

  // Again a copy, since the table drops the original. The connection still works, but create finds
  // no subsystem and has to report that.
  provider_.remove(TableObject(*provider_.subsystem));
  EXPECT_EQ(StorageSubsystem::create().error.code(), Fdisk::ErrorCode::storagePropertyUnreadable);
  EXPECT_EQ(connectWmi({.space = u"Elsewhere"}).error.code(), Fdisk::ErrorCode::wmiNotConnected);
  setBroker(nullptr);
  EXPECT_EQ(StorageSubsystem::create().error.code(), Fdisk::ErrorCode::wmiNoLocator);
}

}  // namespace
