#include <gtest/gtest.h>

#include <cstring>
#include <map>

#include "engine/local/storage_spaces_helper.h"
#include "platform/linux/linux_layer.h"

namespace {

using Common::Guid;

constexpr Guid brokenPool{1}, pool{2}, spaces[] = {{11}, {12}, {13}}, otherDisk{14};
constexpr std::uint32_t moreData = 234, refused = 5, listPools = 0xE70004, listSpaces = 0xE70804;

struct SpacePort : Windows::SystemDevice {
  std::uint32_t DeviceIoControl(std::uint32_t code, std::span<const std::byte> input,
                                std::span<std::byte> output) override {
    const auto isAbout = [&](const Guid& id) { return std::memcmp(input.data(), &id, sizeof id) == 0; };
    if (code == listPools) return answer(output, std::vector{brokenPool, pool});
    if (code == listSpaces) return isAbout(pool) ? answer(output, std::span(spaces)) : refused;
    constexpr char16_t name[] = u"Photos";
    constexpr std::uint32_t length = 40 + sizeof name;
    std::memcpy(&output[4], &length, sizeof length);
    std::memcpy(&output[40], name, sizeof name);
    return 0;
  }

  static std::uint32_t answer(std::span<std::byte> output, std::span<const Guid> ids) {
    const auto count = static_cast<std::uint32_t>(ids.size());
    std::memcpy(output.data(), &count, sizeof count);
    if (output.size() < sizeof count + ids.size_bytes()) return moreData;
    std::memcpy(&output[sizeof count], ids.data(), ids.size_bytes());
    return 0;
  }
};

struct Layer : LinuxLayer {
  Windows::SystemVersion systemVersion() const override { return version; }
  std::uint32_t openDevice(const char16_t*, std::unique_ptr<Windows::SystemDevice>& device) override {
    device = std::make_unique<SpacePort>();
    return 0;
  }
  Windows::SystemVersion version{.major = 10};
};

}  // namespace

TEST(StorageSpaces, AreKnownByTheirNames) {
  Layer layer;
  const Windows::LayerNT::Replace guard(layer);
  for (const std::uint32_t major : {5, 10}) {
    layer.version.major = major;
    StorageSpacesHelper helper;
    EXPECT_TRUE(helper.refresh().ok());
    Common::WString name;
    EXPECT_EQ(helper.isStorageSpace(spaces[2]), major == 10);
    EXPECT_TRUE(helper.getSpaceName(spaces[2], name).ok());
    EXPECT_EQ(name, major == 10 ? u"Photos" : u"");
    EXPECT_TRUE(helper.getSpaceName(otherDisk, name).ok());
    EXPECT_EQ(name, u"");
  }
}
