/*
 * Reaches Windows Management Instrumentation through a replaceable broker and turns what it
 * answers into objects or errors with a text. connectWmi yields the services that a
 * WmiClassBinding works with; the binding lists the objects of its class, follows associations to
 * them and runs their methods. Connecting, reading a property and running a method return the
 * error beside the value, whereas the two queries and the stepping through their results throw it.
 */
#include "fdisk/storage_spaces/wmi_client.h"

#include "common/trace.h"
#include "fdisk/format_message.h"
#include "fdisk/storage_spaces/errors.h"
#include "texts/storage_spaces.h"

namespace Fdisk::StorageSpaces::Wmi {

namespace {

// Stays in place until setBroker gives another, so broker() never has a null pointer to follow.
Broker withoutProvider;
Broker* currentBroker = &withoutProvider;

// The names fill the text in the order of the list. A result of 0 adds no HRESULT, as for a
// property of the wrong type, where the service itself reported no failure.
Common::Error failure(std::uint32_t code, TextId text, std::initializer_list<WString> names, ServiceResult result = 0,
                      Common::Site site = {}) {
  FormatMessage message(catalogueTexts[text]);
  for (const WString& name : names) message.arg(name);
  Common::Error error = Common::ErrorRecord::createWide(code, message.text().c_str(), site);
  if (result != 0) error.addHResult(result);
  return error;
}

/// Callers may go on without the object or the change.
Common::Error traceWmiFailure(Common::Error error) {
  traceText(1, error);
  return error;
}

}  // namespace

Broker& broker() { return *currentBroker; }
// The pointer is kept but not owned, so the broker must live until another is set. Null brings
// back the default.
void setBroker(Broker* broker) { currentBroker = broker ? broker : &withoutProvider; }

ErrorAnd<std::shared_ptr<Services>> connectWmi(const WmiConnection& connection) {
  // Server "PC1" and space "Root\Microsoft" give "\\PC1\Root\Microsoft"; without a server the
  // space stands alone.
  const WString path =
      connection.server.empty() ? connection.space : u"\\\\" + connection.server + u"\\" + connection.space;
  const Login login{connection.user, connection.password};
  ServiceAnswer<std::shared_ptr<Services>> answer = broker().connectServer(path, login);
  // WMI refuses explicit credentials for the computer it runs on. The second try leaves them out
  // and so runs as the current user; its answer replaces the first for the checks below.
  if (answer.result == Broker::localCredentials) answer = broker().connectServer(path, {});
  if (answer.result == ServiceResults::classNotRegistered) {
    return {failure(ErrorCode::wmiNoLocator, Text::wmiNoLocator, {}, answer.result)};
  }
  if (answer.failed()) return {failure(ErrorCode::wmiNotConnected, Text::wmiNotConnected, {}, answer.result)};
  return {{}, answer.value};
}

ErrorAnd<WString> getWmiStringProperty(const Instance& instance, const WString& property) {
  const ServiceAnswer<Value> answer = instance.get(property);
  if (answer.failed()) {
    return {failure(ErrorCode::wmiCallFailed, Text::wmiPropertyUnreadable, {property}, answer.result)};
  }
  if (const auto* text = std::get_if<WString>(&answer.value)) return {{}, *text};
  // A property without a value is a success with an empty text, but a number or another type is an
  // error, for nothing is converted here.
  if (std::holds_alternative<std::monostate>(answer.value)) return {};
  return {failure(ErrorCode::wmiCallFailed, Text::wmiPropertyNoText, {property})};
}

InstancePtr WmiInstanceEnumerator::next() {
  // A null enumeration counts as an empty list.
  if (!enumeration_) return nullptr;
  const ServiceAnswer<InstancePtr> answer = enumeration_->next();
  if (!answer.failed()) return answer.value;
  Common::Error error =
      traceWmiFailure(failure(ErrorCode::wmiIterationFailed, Text::wmiIterationFailed, {}, answer.result));
  throw error.setField("Query", query_);
}

WmiInstanceEnumerator WmiClassBinding::enumerateInstances() const {
  const auto answer = services_->enumerate(className_);
  if (answer.failed()) throw failure(ErrorCode::wmiEnumerationFailed, Text::wmiEnumerationFailed, {}, answer.result);
  return {answer.value, u"SELECT * FROM " + className_};
}

WmiInstanceEnumerator WmiClassBinding::queryAssociators(const WString& path, const WString& extraClause) const {
  const auto answer = services_->associators(path, className_, extraClause);
  if (answer.failed()) {
    // The error's code is the service's result itself, unlike in enumerateInstances, so whoever
    // compares codes must look for that value here.
    throw failure(static_cast<std::uint32_t>(answer.result), Text::wmiEnumerationFailed, {}, answer.result);
  }
  const WString query = u"ASSOCIATORS OF {" + path + u"} WHERE RESULTCLASS=" + className_;
  return {answer.value, extraClause.empty() ? query : query + u" " + extraClause};
}

ErrorAnd<InstancePtr> WmiClassBinding::execMethod(const Instance& instance, const WString& method,
                                                  const WmiMethodParameters& parameters) const {
  // The method is run on the object that this path names, so an instance whose path can't be read
  // fails before anything is started.
  const ErrorAnd<WString> path = getWmiStringProperty(instance, u"__RELPATH");
  if (path.error.failed()) return {path.error};
  const auto input = spawnMethodParameters(method);
  if (input.failed()) {
    return {traceWmiFailure(
        failure(ErrorCode::wmiNoMethodInput, Text::wmiNoMethodInput, {className_, method}, input.result))};
  }
  for (const auto& [name, value] : parameters) {
    // A method without input has a null value here. It may still run with no parameters, but the
    // first one given ends as notFound.
    const ServiceResult result = input.value ? input.value->put(name, value) : ServiceResults::notFound;
    if (result >= 0) continue;
    return {traceWmiFailure(
        failure(ErrorCode::wmiParameterRefused, Text::wmiParameterRefused, {name, className_, method}, result))};
  }
  const auto call = services_->execute(path.value, method, input.value);
  // A success without a call object counts as a failure too, since there would be nothing to wait
  // on for the result.
  if (call.failed() || !call.value) {
    return {failure(ErrorCode::wmiCallFailed, Text::wmiMethodFailed, {method, path.value}, call.result)};
  }
  // The method has been started by now, so an error from here on doesn't mean that nothing
  // changed. A success says only that a result object came back: the method's own return value is
  // not looked at here.
  const auto result = call.value->getResultObject();
  if (!result.failed() && result.value) return {{}, result.value};
  return {traceWmiFailure(
      failure(ErrorCode::wmiNoMethodResult, Text::wmiNoMethodResult, {className_, method}, result.result))};
}

}  // namespace Fdisk::StorageSpaces::Wmi
