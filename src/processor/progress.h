// What a running operation tells about itself.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "common/xml.h"
#include "processor/interface.h"
#include "processor/string.h"

namespace Processor {

/// The progress of a single operation.
class Progress : public DefineInterface<0x22584A10, Interface> {
 public:
  struct Report {
    enum Flag : std::uint32_t { hasText = 0x1, hasPercent = 0x2, hasTitle = 0x4 };
    std::uint32_t flags = 0;
    std::uint32_t percent = 0;
    String title;
    String text;
  };
  /// False when nobody takes reports.
  virtual bool report(const Report& report) = 0;
};

/// A change in the progress of a commit. Only the fields that the flags name count.
struct ProgressState {
  enum Flag : std::uint32_t {
    hasOverallTotal = 0x1,
    hasOverallValue = 0x2,
    hasTotal = 0x4,
    hasValue = 0x8,
    hasText = 0x10,
    hasSubText = 0x20,
    hasCancelAllowed = 0x40,
    hasSource = 0x80,
    hasState = 0x100,
    hasElapsedSeconds = 0x400,
    hasXmlData = 0x8000,
    isEngineProgress = 0x100000  // names no field
  };
  std::uint32_t flags = 0;
  std::uint32_t overallTotal = 0;
  std::uint32_t overallValue = 0;
  std::uint32_t total = 0;
  std::uint32_t value = 0;
  String text;
  String subText;
  bool cancelAllowed = false;
  std::uint32_t source = 0;
  std::uint32_t state = 0;  // 1 or 2
  std::uint32_t elapsedSeconds = 0;
  std::map<std::string, std::shared_ptr<const xml_node>> xmlData;  // by the element's name

  /// An item of the same name is replaced.
  void addXmlData(std::unique_ptr<xml_node> item);
  /// Takes over the fields that the change names.
  void merge(const ProgressState& change);
};

/// Follows a commit.
class ProgressHandler : public DefineInterface<0x1CC50610, Interface> {
 public:
  /// Comes on the thread that reports the change.
  virtual void handleProgress(const ProgressState& state) = 0;
  virtual void onCancel() {}
};

}  // namespace Processor
