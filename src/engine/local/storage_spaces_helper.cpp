#include "engine/local/storage_spaces_helper.h"

#include <boost/endian/conversion.hpp>
#include <cstring>
#include <map>
#include <span>
#include <vector>

#include "common/byte_view.h"
#include "platform/windows/layer.h"

using Common::Error;
using Common::ErrorRecord;
using Common::Guid;
using Bytes = std::vector<std::byte>;

namespace {

enum Request : std::uint32_t { listPools = 0xE70004, listSpaces = 0xE70804, describeSpace = 0xE70808 };
namespace Code {
constexpr std::uint32_t listFailed = 0x10047F, noDevice = 0x10C46D, noPools = 0x10C46E, noName = 0x10C470;
}  // namespace Code

constexpr std::size_t sizeOfInput = 40, textOffset = 40;

Error failure(std::uint32_t code, std::uint32_t status) {
  return ErrorRecord::create(code).setCause(ErrorRecord::createSystemStatus(status));
}

/// An answer that lacks room says at this offset how many units it needs.
struct SizeOfAnswer {
  std::size_t offset, unit, header;
};

std::uint32_t ask(Windows::SystemDevice& device, Request request, std::span<const std::byte> input, Bytes& output,
                  SizeOfAnswer size) {
  constexpr std::uint32_t moreData = 234;
  constexpr std::size_t largest = 16 << 20;
  constexpr int tries = 8;  // the list may grow in between
  std::uint32_t status = moreData;
  for (int i = 0; i < tries && status == moreData; ++i) {
    status = device.DeviceIoControl(request, input, output);
    if (status != moreData) break;
    const auto wanted = Common::ByteView(output).at<std::uint32_t>(size.offset);
    const std::size_t room = wanted.value_or(0) * size.unit + size.header;
    if (room > largest || room < size.offset + sizeof(std::uint32_t)) break;
    output.assign(room, {});
  }
  return status;
}

/// Before Windows 8 there were none.
class StorageSpacesHelperPreWin8Impl : public StorageSpacesHelperImpl {
 public:
  Error refresh() override { return {}; }
  bool isStorageSpace(const Guid&) const override { return false; }
  Error getSpaceName(const Guid&, Common::WString& name) override {
    name.clear();
    return {};
  }
};

class StorageSpacesHelperWin8Impl : public StorageSpacesHelperImpl {
 public:
  explicit StorageSpacesHelperWin8Impl(bool isWindows81) : isWindows81_(isWindows81) {}

  Error refresh() override;
  bool isStorageSpace(const Guid& id) const override { return pools_.contains(id); }
  Error getSpaceName(const Guid& id, Common::WString& name) override;

 private:
  Error list(Request request, std::span<const std::byte> input, std::vector<Guid>& found);

  const bool isWindows81_;
  std::unique_ptr<Windows::SystemDevice> device_;
  std::map<Guid, Guid> pools_;  // by the spaces in them
};

Error StorageSpacesHelperWin8Impl::list(Request request, std::span<const std::byte> input, std::vector<Guid>& found) {
  constexpr std::size_t header = sizeof(std::uint32_t);
  Bytes output(header + sizeof(Guid));
  const std::uint32_t status = ask(*device_, request, input, output, {0, sizeof(Guid), header});
  if (status) return failure(Code::listFailed, status);
  const Common::ByteView answer(output);
  const std::uint32_t count = answer.at<std::uint32_t>(0).value_or(0);
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto id = answer.at<Guid>(header + i * sizeof(Guid));
    if (!id) break;
    found.push_back(*id);
  }
  return {};
}

Error StorageSpacesHelperWin8Impl::refresh() {
  if (device_) return {};
  const std::uint32_t status = Windows::LayerNT::instance().openDevice(u"\\\\.\\Spaceport", device_);
  if (status) return failure(Code::noDevice, status);
  std::vector<Guid> pools;
  if (const Error reason = list(listPools, {}, pools); reason.failed()) {
    return ErrorRecord::create(Code::noPools).setCause(reason);
  }
  for (const Guid& pool : pools) {
    std::vector<Guid> spaces;
    // The spaces of the other pools are still known.
    if (list(listSpaces, std::as_bytes(std::span(&pool, 1)), spaces).failed()) continue;
    for (const Guid& space : spaces) pools_.emplace(space, pool);
  }
  return {};
}

Error StorageSpacesHelperWin8Impl::getSpaceName(const Guid& id, Common::WString& name) {
  name.clear();
  const auto pool = pools_.find(id);
  if (pool == pools_.end()) return {};
  std::array<std::byte, sizeOfInput> input{};
  // Later systems want to be told the size of the question first.
  const std::uint32_t size = boost::endian::native_to_little(std::uint32_t{sizeOfInput});
  const std::size_t place = isWindows81_ ? sizeof size : 0;
  std::memcpy(input.data(), &size, place);
  std::memcpy(&input[place], &pool->second, sizeof(Guid));
  std::memcpy(&input[place + sizeof(Guid)], &id, sizeof(Guid));

  constexpr std::size_t usualSize = 2832;
  Bytes output(usualSize);
  const std::uint32_t status = ask(*device_, describeSpace, input, output, {sizeof(std::uint32_t), 1, 0});
  if (status) return failure(Code::noName, status);
  const Common::ByteView answer(output);
  for (std::size_t at = textOffset;; at += sizeof(char16_t)) {
    const char16_t letter = answer.at<char16_t>(at).value_or(0);
    if (!letter) return {};
    name += letter;
  }
}

}  // namespace

StorageSpacesHelper::StorageSpacesHelper() {
  const Windows::SystemVersion version = Windows::LayerNT::instance().systemVersion();
  const auto isAtLeast = [&](std::uint32_t minor) {
    return std::pair(version.major, version.minor) >= std::pair(std::uint32_t{6}, minor);
  };
  if (isAtLeast(2)) {
    impl_ = std::make_unique<StorageSpacesHelperWin8Impl>(isAtLeast(3));
  } else {
    impl_ = std::make_unique<StorageSpacesHelperPreWin8Impl>();
  }
}
