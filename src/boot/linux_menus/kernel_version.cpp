/*
 * Finds the version of a kernel in its image or its name, and compares versions by their first
 * three numbers. readKernelVersion() reads the header at the start of the file, checks its marks,
 * then follows an offset in it to the version text. A version that can't be told comes out as an
 * empty text or "Unknown", and versionAtLeast() answers false for both.
 */
#include "boot/linux_menus/kernel_version.h"

#include <array>
#include <boost/endian/buffers.hpp>
#include <charconv>
#include <optional>

namespace RestoreAnywhere {
namespace {

using boost::endian::little_uint16_buf_t;

/// The beginning of a kernel image, by the x86 boot protocol.
struct SetupHeader {
  static constexpr std::uint64_t setupStart = 0x200;

  std::array<std::byte, 0x1FE> bootSector;
  little_uint16_buf_t bootSignature;
  little_uint16_buf_t jump;
  std::array<char, 4> magic;
  little_uint16_buf_t protocol;
  std::array<std::byte, 6> loaderHooks;
  little_uint16_buf_t versionText;  // from setupStart
  std::array<std::byte, 2> loaderTypeAndFlags;
};
// The struct is filled straight from the file's bytes, so it must have no padding: 510 + 2 + 2 + 4
// + 2 + 6 + 2 + 2 = 530.
static_assert(sizeof(SetupHeader) == 530);

constexpr std::uint16_t bootSignature = 0xAA55, oldestProtocol = 0x01FF;

void readExactly(ri_file& file, void* buffer, std::size_t size) {
  file.readAll(buffer, size);
  if (file.hasError()) throw file.takeError();
}

std::optional<std::array<unsigned, 3>> parseVersion(const std::string& text) {
  std::array<unsigned, 3> numbers{};
  const char *next = text.data(), *const end = next + text.size();
  for (std::size_t i = 0; i < 2; ++i) {
    next = std::from_chars(next, end, numbers[i]).ptr;
    if (next == end || *next++ != '.') return std::nullopt;
  }
  // A third number that is missing stays 0. "2.6.18-92.el5" gives 2, 6 and 18; "5.4" has no second
  // dot and gives nothing.
  std::from_chars(next, end, numbers[2]);
  return numbers;
}

}  // namespace

std::string readKernelVersion(ri_file& image, const std::string& name) {
  if (name.find("xen") != name.npos) return kernelVersionFromName(name);
  SetupHeader header;
  readExactly(image, &header, sizeof header);
  if (std::string_view(header.magic.data(), header.magic.size()) != "HdrS") return {};
  if (header.bootSignature.value() != bootSignature) return {};
  if (header.protocol.value() < oldestProtocol) return "Unknown";

  std::string text(512, '\0');
  image.seek(SetupHeader::setupStart + header.versionText.value());
  readExactly(image, text.data(), text.size());
  const std::size_t end = text.find(' ');
  return end == text.npos ? "Unknown" : text.substr(0, end);
}

std::string kernelVersionFromName(const std::string& name) {
  const std::size_t dot = name.find('.');
  // "vmlinuz-2.6.18" gives "2.6.18". Where the name starts with the number, no other character is
  // found before the dot: npos + 1 is 0, and the whole name is taken.
  return dot == 0 || dot == name.npos ? "" : name.substr(name.find_last_not_of("0123456789", dot - 1) + 1);
}

bool versionAtLeast(const std::string& version, const std::string& reference) {
  const auto own = parseVersion(version), other = parseVersion(reference);
  return own && other && *own >= *other;
}

bool isOldKernel(const std::string& version) {
  // Without the first test a version that can't be parsed would count as old.
  return versionAtLeast(version, "0.0.1") && !versionAtLeast(version, "2.6.18");
}

}  // namespace RestoreAnywhere
