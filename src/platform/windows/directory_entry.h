// Entries of a directory: how they are identified and what is known of each.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "common/file_object.h"

/// The identity of a directory entry, as its directory understands it.
class file_identifier {
 public:
  virtual ~file_identifier() = default;
  virtual std::unique_ptr<file_identifier> clone() const = 0;
};

/// A name, and the bytes that find the entry where a name alone doesn't. Copies share both.
class the_identifier final : public file_identifier {
 public:
  explicit the_identifier(const char16_t* nameOrNull, const void* key = nullptr, std::size_t size = 0);
  std::unique_ptr<file_identifier> clone() const override { return std::make_unique<the_identifier>(*this); }

  const char16_t* name() const;
  std::span<const std::byte> key() const;

 private:
  struct Contents;
  std::shared_ptr<const Contents> contents_;  // null for the empty identifier
};

/// What i_dir::iterator::type answers.
namespace EntryKind {
inline constexpr std::uint32_t file = 0;
inline constexpr std::uint32_t characterDevice = 1;
inline constexpr std::uint32_t blockDevice = 2;
inline constexpr std::uint32_t fifo = 3;
inline constexpr std::uint32_t socket = 4;
inline constexpr std::uint32_t linkToFile = 5;
inline constexpr std::uint32_t directory = 128;
inline constexpr std::uint32_t junction = 150;
inline constexpr std::uint32_t linkToDirectory = 151;
inline constexpr std::uint32_t systemImageLink = 154;  // reparse tag 0x80000009

// Roots of volumes
inline constexpr std::uint32_t removableRoot = 130;
inline constexpr std::uint32_t fixedRoot = 131;
inline constexpr std::uint32_t networkRoot = 132;
inline constexpr std::uint32_t opticalRoot = 133;
inline constexpr std::uint32_t memoryRoot = 136;
inline constexpr std::uint32_t otherRoot = 137;
}  // namespace EntryKind

/// Bits of i_dir::iterator::attributes and o_dir::setAttributes.
namespace FileAttribute {
inline constexpr std::uint32_t readOnly = 0x1;
inline constexpr std::uint32_t hidden = 0x2;
inline constexpr std::uint32_t system = 0x4;
inline constexpr std::uint32_t directory = 0x10;
inline constexpr std::uint32_t archive = 0x20;
inline constexpr std::uint32_t unknown = 0xFFFFFFFF;
}  // namespace FileAttribute
