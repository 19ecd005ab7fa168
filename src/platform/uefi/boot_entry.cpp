#include "platform/uefi/boot_entry.h"

#include <cstdio>

namespace Uefi {

using Common::Error;
using Common::ErrorRecord;

BootEntry::BootEntry(std::uint16_t number) : number_(number) {}

Common::WString BootEntry::variableName(bool lowerCase) const {
  char name[16];
  std::snprintf(name, sizeof name, lowerCase ? "Boot%04x" : "Boot%04X", number_);
  return Common::wideDup(name);
}

Error BootEntry::findVariable() {
  if (variable_) return {};
  Error error;
  for (const bool lowerCase : {false, true}) {
    auto variable = Variable::create(globalVariables, variableName(lowerCase), usualAttributes);
    error = variable->read();
    if (error.ok()) {
      variable_ = std::move(variable);
      isLowerCase_ = lowerCase;
    }
    if (error.code() != ErrorCode::notFound) break;
  }
  return error;
}

Error BootEntry::load() {
  if (isLoaded_) return {};
  Error error = findVariable();
  if (error.failed() || !options_->isEmpty()) return error;  // a new entry keeps what it was given
  std::span<const std::byte> data;
  error = variable_->getData(data);
  Common::ByteView bytes(data);
  if (error.ok()) error = options_->parse(bytes);
  if (error.failed()) return error;
  optionalData_.assign(bytes.bytes().begin(), bytes.bytes().end());
  isLoaded_ = true;
  return {};
}

Error BootEntry::loadIfExists() {
  const Error error = load();
  return error.code() == ErrorCode::notFound ? Error() : error;
}

bool BootEntry::exists() { return findVariable().code() != ErrorCode::notFound; }

Error BootEntry::getLoadOptions(std::shared_ptr<LoadOptions>& out) {
  Error error = loadIfExists();
  if (error.ok()) out = options_;
  return error;
}

Error BootEntry::setLoadOptions(const LoadOptions& options) {
  Error error = loadIfExists();
  if (error.ok()) *options_ = options;
  return error;
}

Error BootEntry::getOptionalData(std::vector<std::byte>& out) {
  Error error = load();
  if (error.ok()) out = optionalData_;
  return error;
}

Error BootEntry::setOptionalData(std::vector<std::byte> data) {
  Error error = loadIfExists();
  if (error.ok()) optionalData_ = std::move(data);
  return error;
}

Error BootEntry::copyTo(BootEntry& target) {
  if (load().failed() || target.loadIfExists().failed()) return ErrorRecord::create(ErrorCode::copyFailed);
  *target.options_ = *options_;
  target.optionalData_ = optionalData_;
  return {};
}

Error BootEntry::save() {
  if (Error error = loadIfExists(); error.failed()) return error;
  const bool isTakenMeanwhile = variable_ && !isLoaded_;
  if (isTakenMeanwhile) return ErrorRecord::create(ErrorCode::noNumber);
  if (Error error = options_->validate(); error.failed()) {
    return ErrorRecord::create(ErrorCode::invalidLoadOptions).setCause(error);
  }
  std::vector<std::byte> bytes;
  options_->serialize(bytes);
  bytes.insert(bytes.end(), optionalData_.begin(), optionalData_.end());

  const auto variable = variable_ ? variable_ : Variable::create(globalVariables, variableName(false), usualAttributes);
  if (Error error = variable->setData(bytes); error.failed()) return error;
  variable_ = variable;
  isLoaded_ = true;
  return {};
}

Error BootEntry::rewrite() {
  const Error error = findVariable();
  return error.ok() ? variable_->write() : error;
}

Error BootEntry::remove() {
  const Error error = load();
  return error.ok() ? variable_->remove() : error;
}

std::vector<BootEntryPtr> BootEntry::variants() {
  if (findVariable().failed() || isLowerCase_ || variableName(true) == variableName(false)) return {};
  const auto twin = std::make_shared<BootEntry>(number_);
  twin->variable_ = Variable::create(globalVariables, variableName(true), usualAttributes);
  twin->isLowerCase_ = true;
  if (!twin->variable_->exists()) return {};
  return {twin};
}

}  // namespace Uefi
