#include "boot/menus/bcd_elements.h"

#include <boost/endian/buffers.hpp>
#include <cstdio>

#include "boot/files/texts.h"

namespace kel {

using Common::WString;
using Fdisk::NamedVars::Var;

static WString keyNameOf(std::uint32_t id) {
  char name[9];
  std::snprintf(name, sizeof name, "%08X", id);
  return widenBytes(name);
}

std::unique_ptr<Fdisk::RegKey> BcdElements::openElementKey(std::uint32_t id) const {
  return key_ ? key_->openKey(keyNameOf(id).c_str()) : nullptr;
}

std::unique_ptr<Fdisk::RegKey> BcdElements::createElementKey(std::uint32_t id) {
  return key_ ? key_->createKey(keyNameOf(id).c_str()) : nullptr;
}

bool BcdElements::accessElement(std::uint32_t id, Var& data, ElementAccessMode mode, const char16_t* valueName) {
  const auto key = mode == ElementCreate ? createElementKey(id) : openElementKey(id);
  const auto value = key ? key->value(*valueName ? valueName : currentValue) : nullptr;
  if (!value) return false;
  if (mode != ElementRead) return value->set(data);
  if (data.flag() == 1) throw Fdisk::Error(Common::ErrorCode::valueReadOnly);
  data = value->get();
  return true;
}

bool BcdElements::copyElementValue(std::uint32_t id, const char16_t* from, const char16_t* to) {
  Var data = read(id, from);
  return accessElement(id, data, ElementWrite, to);
}

Var BcdElements::read(std::uint32_t id, const char16_t* valueName) const {
  const auto key = openElementKey(id);
  const auto value = key ? key->value(valueName) : nullptr;
  return value ? value->get() : Var();
}

WString BcdElements::readStringElement(std::uint32_t id) const {
  const Var data = read(id);
  return data.name() == "SZ" ? data.get<WString>() : WString();
}

std::vector<char> BcdElements::readBinaryElement(std::uint32_t id) const {
  const Var data = read(id);
  return data.name() == "BNR" ? data.get<std::vector<char>>() : std::vector<char>();
}

bool BcdElements::writeStringElement(std::uint32_t id, const WString& text) {
  return write(id, {"SZ", text}, ElementCreate);
}

bool BcdElements::writeBinaryElement(std::uint32_t id, const std::vector<char>& bytes) {
  return write(id, {"BNR", bytes}, ElementCreate);
}

std::vector<WString> BcdElements::readObjectList(std::uint32_t id) const {
  const Var data = read(id);
  std::vector<WString> objects;
  if (data.name().empty()) return objects;
  for (Common::WStringView rest = data.get<WString>(); !rest.empty();) {
    const Common::WStringView object = rest.substr(0, rest.find(u'\0'));
    objects.emplace_back(object);
    rest.remove_prefix(std::min(object.size() + 1, rest.size()));
  }
  return objects;
}

bool BcdElements::writeObjectList(std::uint32_t id, const std::vector<WString>& objects, ElementAccessMode mode) {
  WString list;
  for (const WString& object : objects) list += object + u'\0';
  return write(id, {"MSZ", list}, mode);
}

bool BcdElements::appendToObjectList(std::uint32_t id, const WString& object) {
  std::vector<WString> objects = readObjectList(id);
  objects.push_back(object);
  return writeObjectList(id, objects, ElementWrite);
}

bool BcdElements::removeFromObjectList(std::uint32_t id, const WString& object) {
  std::vector<WString> objects = readObjectList(id);
  std::erase_if(objects, [&](const WString& listed) { return equalsIgnoreCaseWide(listed, object); });
  return writeObjectList(id, objects, ElementWrite);
}

bool BcdElements::writeDefaultObject(const WString& object) {
  return write(BcdElement::defaultObject, {"SZ", object}, ElementWrite);
}

bool BcdElements::writeBootSequence(const WString& object) {
  return writeObjectList(BcdElement::bootSequence, {object}, ElementCreate);
}

bool BcdElements::writeTimeoutValue(std::uint32_t seconds) {
  std::vector<char> bytes = readBinaryElement(BcdElement::timeout);
  if (bytes.empty()) return false;
  const boost::endian::little_uint64_buf_t number(seconds);
  std::memcpy(bytes.data(), &number, std::min(bytes.size(), sizeof number));
  return write(BcdElement::timeout, {"BNR", bytes}, ElementWrite);
}

}  // namespace kel
