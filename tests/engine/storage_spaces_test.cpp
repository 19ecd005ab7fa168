/*
 * Checks that storage spaces and their names are found on several versions of Windows, with a fake
 * device in place of the system's. Layer hands out a SpacePort for a device that is opened, fitted
 * to the version set at that moment. SpacePort answers requests for the pools, for the spaces of a
 * pool and for the name of one space with raw bytes, or with an error code if the request or the
 * buffer doesn't suit it. The layer has to stay replaced while the helper works.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <map>

#include "engine/local/storage_spaces_helper.h"
#include "platform/linux/linux_layer.h"

namespace {

using Common::Guid;

constexpr Guid brokenPool{1}, pool{2}, spaces[] = {{11}, {12}, {13}}, otherDisk{14};
constexpr std::uint32_t moreData = 234, refused = 5, listPools = 0xE70004, listSpaces = 0xE70804;
const Common::WString longName(2000, u'x');  // more than the program expects at first

struct SpacePort : Windows::SystemDevice {
  explicit SpacePort(bool wantsSizeFirst) : wantsSizeFirst(wantsSizeFirst) {}
  std::uint32_t DeviceIoControl(std::uint32_t code, std::span<const std::byte> input,
                                std::span<std::byte> output) override {
    const auto isAbout = [&](const Guid& id) { return std::memcmp(input.data(), &id, sizeof id) == 0; };
    if (code == listPools) return answer(output, std::vector{brokenPool, pool});
    if (code == listSpaces) return isAbout(pool) ? answer(output, std::span(spaces)) : refused;
    constexpr std::uint32_t sizeOfInput = 40;
    std::vector<std::byte> wanted(sizeOfInput);
    // From version 6.3 on the request begins with its size in four bytes, which moves the pool's
    // id from offset 0 to 4 and the space's from 16 to 20. The rest stays zero, and one differing
    // byte is enough for a refusal.
    const std::size_t place = wantsSizeFirst ? sizeof sizeOfInput : 0;
    std::memcpy(wanted.data(), &sizeOfInput, place);
    std::memcpy(&wanted[place], &pool, sizeof pool);
    std::memcpy(&wanted[place + sizeof pool], &spaces[2], sizeof spaces[2]);
    if (!std::ranges::equal(input, wanted)) return refused;

    // A header of 40 bytes and 2001 characters of two bytes make 4042. A smaller buffer gets just
    // the beginning, with the full length at offset 4, and the code 234.
    std::vector<std::byte> reply(40 + (longName.size() + 1) * 2);
    const auto length = static_cast<std::uint32_t>(reply.size());
    std::memcpy(&reply[4], &length, sizeof length);
    std::memcpy(&reply[40], longName.c_str(), longName.size() * 2);
    std::copy_n(reply.begin(), std::min(output.size(), reply.size()), output.begin());
    return output.size() < reply.size() ? moreData : 0;
  }

  static std::uint32_t answer(std::span<std::byte> output, std::span<const Guid> ids) {
    const auto count = static_cast<std::uint32_t>(ids.size());
    std::memcpy(output.data(), &count, sizeof count);
    if (output.size() < sizeof count + ids.size_bytes()) return moreData;
    std::memcpy(&output[sizeof count], ids.data(), ids.size_bytes());
    return 0;
  }

  const bool wantsSizeFirst;
};

struct Layer : LinuxLayer {
  Windows::SystemVersion systemVersion() const override { return version; }
  std::uint32_t openDevice(const char16_t*, std::unique_ptr<Windows::SystemDevice>& device) override {
    device = std::make_unique<SpacePort>(std::pair(version.major, version.minor) >=
                                         std::pair(std::uint32_t{6}, std::uint32_t{3}));
    return 0;
  }
  Windows::SystemVersion version{.major = 10};
};

}  // namespace

TEST(StorageSpaces, AreKnownByTheirNames) {
  Layer layer;
  const Windows::LayerNT::Replace guard(layer);
  constexpr std::pair<std::uint32_t, std::uint32_t> versions[] = {{6, 1}, {6, 2}, {6, 3}, {10, 0}};
  for (const auto& [major, minor] : versions) {
    SCOPED_TRACE(major * 10 + minor);
    layer.version.major = major;
    layer.version.minor = minor;
    const bool hasSpaces = major > 6 || minor > 1;
    StorageSpacesHelper helper;
    EXPECT_TRUE(helper.refresh().ok());
    Common::WString name;
    EXPECT_EQ(helper.isStorageSpace(spaces[2]), hasSpaces);
    EXPECT_TRUE(helper.getSpaceName(spaces[2], name).ok());
    EXPECT_EQ(name, hasSpaces ? longName : u"");
    // Where there are spaces, name still holds the long name from before, so asking for an unknown
    // disk has to empty it.
    EXPECT_TRUE(helper.getSpaceName(otherDisk, name).ok());
    EXPECT_EQ(name, u"");
  }
}
