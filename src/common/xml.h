// A small reader for XML documents: no document type, no outside entities, a limit on nesting.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "common/file_object.h"
#include "common/text.h"

class xml_node {
 public:
  explicit xml_node(std::string name) : name(std::move(name)) {}

  /// False for a malformed document, with the place of the fault.
  static bool load(std::unique_ptr<xml_node>& root, i_file& file, unsigned& line, unsigned& column);

  xml_node* findChild(const char* childName);
  xml_node& addChild(std::string childName);

  std::string getAttribute(const char* attribute, std::string fallback = {}) const;
  bool getAttributeWide(Common::WString& out, const char* attribute, Common::WStringView fallback = {}) const;
  std::uint64_t getAttributeUInt(const char* attribute, std::uint64_t fallback = 0) const;
  void setAttributeUInt(const char* attribute, std::uint64_t value);
  void setAttributeWide(const char* attribute, Common::WStringView value);

  std::string name;
  xml_node* parent = nullptr;
  std::vector<std::unique_ptr<xml_node>> children;
  std::vector<Common::WString> texts{1};  // one more than children: before, between and after them
  std::vector<std::pair<std::string, Common::WString>> attributes;
};
