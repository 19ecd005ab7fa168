/*
 * Reads the properties of a provider object and calls its methods, turning both kinds of failure
 * into the program's errors. The property getters go through readProperty, then check the kind of
 * value and convert it, since WMI gives numbers as integers, flags or decimal text. Method calls
 * go through callMethod, which looks at the call itself and then at the value the method returned.
 * The free functions at the end build on these two paths.
 */
#include "fdisk/storage_spaces/storage_object.h"

#include "common/error_codes.h"
#include "common/number.h"
#include "fdisk/storage_spaces/errors.h"
#include "fdisk/storage_spaces/return_codes.h"
#include "texts/storage_spaces.h"

namespace Fdisk::StorageSpaces::Wmi {

namespace {

// The reason given when a property could be read but holds another kind of value than was asked
// for.
constexpr ServiceResult otherKindOfValue = static_cast<ServiceResult>(0x80020005);

WString decimal(std::uint64_t value) { return Common::fromUtf8(std::to_string(value)); }

// An integer passes through 32 unsigned bits first, so -1 becomes 4294967295 and doesn't fill all
// 64 bits. An empty value, a list or an object gives 0.
std::uint64_t numberIn(const Value& value) {
  if (const auto* number = std::get_if<std::int32_t>(&value)) return static_cast<std::uint32_t>(*number);
  if (const auto* flag = std::get_if<bool>(&value)) return *flag;
  std::uint64_t number = 0;
  if (const auto* text = std::get_if<WString>(&value)) Common::parseNumberW(number, text->c_str());
  return number;
}

// An empty value counts as a number, so that a property without a value reads as 0 or false and
// not as an error. Text counts only if it can be parsed.
bool isNumber(const Value& value) {
  std::uint64_t number = 0;
  if (const auto* text = std::get_if<WString>(&value)) return Common::parseNumberW(number, text->c_str());
  return std::holds_alternative<std::monostate>(value) || std::holds_alternative<bool>(value) ||
         std::holds_alternative<std::int32_t>(value);
}

// Numbers become decimal text and true becomes "1", but an empty value becomes empty text, not
// "0".
WString textIn(const Value& value) {
  if (const auto* text = std::get_if<WString>(&value)) return *text;
  return std::holds_alternative<std::monostate>(value) ? WString() : decimal(numberIn(value));
}

/// Identifiers of Windows may hold quotation marks.
WString escaped(const WString& text) {
  // The result goes between quotation marks in a query, where an unescaped mark would end the text
  // early: a"b\c becomes a\"b\\c.
  WString result;
  for (const char16_t character : text) {
    if (character == u'"' || character == u'\\') result += u'\\';
    result += character;
  }
  return result;
}

}  // namespace

Common::Error StorageObjectImpl::unreadable(const WString& property, ServiceResult reason) const {
  Common::Error error = Common::ErrorRecord::createWide(ErrorCode::storagePropertyUnreadable,
                                                        catalogueTexts[Text::storagePropertyUnreadable]);
  return error.setField("wmiClassName", className_).setField("wmiPropertyName", property).addHResult(reason);
}

ErrorAnd<Value> StorageObjectImpl::readProperty(const WString& name) const {
  ServiceAnswer<Value> answer = instance_->get(name);
  if (answer.failed()) return {unreadable(name, answer.result)};
  return {{}, std::move(answer.value)};
}

ErrorAnd<Value> StorageObjectImpl::readNumber(const WString& name) const {
  ErrorAnd<Value> read = readProperty(name);
  // The error of the read isn't looked at here. An empty value passes the check, and the error
  // travels on inside the result.
  if (!isNumber(read.value)) return {unreadable(name, otherKindOfValue)};
  return read;
}

ErrorAnd<Value> StorageObjectImpl::readTextOrNumber(const WString& name) const {
  ErrorAnd<Value> read = readProperty(name);
  if (!isNumber(read.value) && !std::holds_alternative<WString>(read.value))
    return {unreadable(name, otherKindOfValue)};
  return read;
}

ResultWithText StorageObjectImpl::getStringProperty(const WString& name) const {
  const ErrorAnd<Value> read = readTextOrNumber(name);
  return {read.error, textIn(read.value)};
}

ResultWithBool StorageObjectImpl::getBoolProperty(const WString& name) const {
  const ErrorAnd<Value> read = readNumber(name);
  return {read.error, numberIn(read.value) != 0};
}

ResultWithUInt32 StorageObjectImpl::getUInt16Property(const WString& name) const {
  const ErrorAnd<Value> read = readNumber(name);
  // Keeps the low 16 bits, so a value that arrives as -1 reads as 65535.
  return {read.error, static_cast<std::uint16_t>(numberIn(read.value))};
}

ResultWithUInt64 StorageObjectImpl::getUInt64Property(const WString& name) const {
  // WMI hands over 64-bit integers as decimal text, so text must be let through here.
  const ErrorAnd<Value> read = readTextOrNumber(name);
  return {read.error, numberIn(read.value)};
}

ResultWithValueSet StorageObjectImpl::getUInt16ArrayProperty(const WString& name) const {
  const ErrorAnd<Value> read = readProperty(name);
  ResultWithValueSet result{read.error};
  const auto* numbers = std::get_if<Numbers>(&read.value);
  // A property without a value gives an empty set, while a single number or a text is refused.
  // Being a set, the result loses order and duplicates.
  if (!numbers && !std::holds_alternative<std::monostate>(read.value)) return {unreadable(name, otherKindOfValue)};
  for (const std::int32_t number : numbers ? *numbers : Numbers()) {
    result.value.insert(static_cast<std::uint16_t>(number));
  }
  return result;
}

ErrorAnd<InstancePtr> StorageObjectImpl::callMethod(const WString& method,
                                                    const WmiMethodParameters& parameters) const {
  ErrorAnd<InstancePtr> output = binding_.execMethod(*instance_, method, parameters);
  // There is no output to look into when the call itself failed.
  if (output.error.failed()) return output;
  const ServiceAnswer<Value> answer = output.value->get(u"ReturnValue");
  const auto* returned = answer.failed() ? nullptr : std::get_if<std::int32_t>(&answer.value);
  // Stands in when the return value is missing or isn't an integer, so that such an answer can't
  // pass for success. The table has a row for it.
  constexpr std::int32_t unspecifiedFailure = 2;
  const std::int32_t value = returned ? *returned : unspecifiedFailure;
  // Only 0 is success, and the output is then kept for what the method has made. Even 4096, whose
  // text is storageJobStarted, ends as an error.
  if (value == 0) return output;
  WString text;
  const std::uint32_t code = lookupMethodReturnCode(value, &text);
  return {Common::ErrorRecord::createWide(code, text.c_str())};
}

WmiInstanceEnumerator StorageObjectImpl::associators(const WString& resultClass) const {
  const ResultWithText id = ObjectId();
  // Throws instead of returning, because the enumerator has no place for an error. listAssociated
  // catches it and returns it.
  if (id.error.failed()) throw id.error;
  // Names this object by class and key, such as MSFT_StoragePool.ObjectId="...", and asks for the
  // objects of the other class that are linked to it.
  return WmiClassBinding(services_, resultClass)
      .queryAssociators(className_ + u".ObjectId=\"" + escaped(id.value) + u"\"");
}

Value makeDecimalStringVariant(std::uint64_t value) { return decimal(value); }

Common::Error deleteStorageObject(const std::shared_ptr<StorageObject>& object) {
  // The cast gives null for a null pointer as well as for an object of another implementation, so
  // both end in the same error. A static cast can't go down from a virtual base.
  const auto* implementation = dynamic_cast<const StorageObjectImpl*>(object.get());
  return implementation ? implementation->callMethod(u"DeleteObject").error
                        : Common::ErrorRecord::create(Common::ErrorCode::nullReference);
}

UsageResult readUsage(const StorageObjectImpl& object) {
  const ResultWithUInt32 usage = object.getUInt16Property(u"Usage");
  const bool isOther = usage.value == UsageResult::other;
  // The description is read only for usage 1. If it can't be read it is left empty, and the error
  // tells only about the usage itself.
  return {usage.error, usage.value, isOther ? object.getStringProperty(u"OtherUsageDescription").value : WString()};
}

Common::Error writeUsage(const StorageObjectImpl& object, std::uint16_t usage, const WString& otherDescription) {
  WmiMethodParameters parameters = {{u"Usage", makeInt32Variant(usage)}};
  // For any other usage the description is ignored and not sent.
  if (usage == UsageResult::other) parameters[u"OtherUsageDescription"] = makeStringVariant(otherDescription);
  return object.callMethod(u"SetUsage", parameters).error;
}

}  // namespace Fdisk::StorageSpaces::Wmi
