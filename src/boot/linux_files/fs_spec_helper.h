// The kinds of name by which fstab and the kernel's command line say what is to be mounted.
#pragma once

#include <cstdint>
#include <string>

namespace RestoreAnywhere {

class FSSpecHelper {
 public:
  enum Kind : std::uint32_t {
    unknown = 0,
    other = 1,       // "proc", "none"
    devicePath = 2,  // "/dev/sda1", "/dev/mapper/vg0-root"
    labelPath = 3,   // "/dev/disk/by-label/…"
    uuidPath = 4,
    idPath = 5,
    busPath = 6,
    labelTag = 7,  // "LABEL=…"
    uuidTag = 8,
    network = 9,  // "host:path"
    partUuidPath = 10,
    partUuidTag = 11,
    partLabelPath = 12,
    partLabelTag = 13,
  };

  explicit FSSpecHelper(std::string text) : spec(std::move(text)) { classify(); }

  bool isUuid() const { return kind == uuidPath || kind == uuidTag; }
  bool isLabel() const { return kind == labelPath || kind == labelTag; }
  // Both throw for another kind.
  const std::string& uuid() const;
  const std::string& label() const;
  /// The same form, with another value.
  std::string withValue(const std::string& replacement) const;

  std::string spec;
  Kind kind = unknown;
  std::string value;  // without its quotes, but still escaped

 private:
  void classify();
  void classifyPath();
};

/// Without one pair of single or double quotes around it.
std::string stripQuotes(const std::string& text);
/// Decodes "\040" of fstab and "\x20" of udev.
std::string unescapeName(const std::string& text);

}  // namespace RestoreAnywhere
