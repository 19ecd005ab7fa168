#include "platform/uefi/variable.h"

#include "platform/uefi/nt_functions.h"
#include "platform/windows/layer.h"

namespace Uefi {
namespace {

using Common::Error;

class WindowsVariable final : public Variable {
 public:
  WindowsVariable(const Common::Guid& vendor, Common::WString name, std::uint32_t attributes)
      : Variable(vendor, std::move(name), attributes) {}

  Error read() override {
    if (isHeld_) return {};
    static QueryVariable* query = nullptr;
    Call call;
    if (Error error = prepare("NtQuerySystemEnvironmentValueEx", query, call); error.failed()) return error;
    const std::uint32_t status = query(call.name, call.vendor, data_, attributes_);
    isHeld_ = status == Windows::NtStatus::success;
    return isHeld_ ? Error() : statusToError(status, name_);
  }

  Error write() override {
    if (!isHeld_) return Common::ErrorRecord::create(ErrorCode::valueNotHeld);
    static SetVariable* set = nullptr;
    Call call;
    if (Error error = prepare("NtSetSystemEnvironmentValueEx", set, call); error.failed()) return error;
    const std::uint32_t status = set(call.name, call.vendor, data_, attributes_);
    return status == Windows::NtStatus::success ? Error() : statusToError(status, name_);
  }

 private:
  struct Call {
    UnicodeString name;
    Common::Guid vendor;
  };

  /// The function is looked up once in a run.
  template <class Function>
  Error prepare(const char* functionName, Function*& function, Call& call) const {
    Error error;
    if (!function) error = lookupNtFunction(u"ntdll.dll", functionName, function);
    if (error.ok()) error = enableEnvironmentPrivilege();
    if (error.ok()) error = initUnicodeString(call.name, name_);
    copyGuid(call.vendor, vendor_);
    return error;
  }
};

}  // namespace

std::shared_ptr<Variable> Variable::create(const Common::Guid& vendor, Common::WString name, std::uint32_t attributes) {
  return std::make_shared<WindowsVariable>(vendor, std::move(name), attributes);
}

Error Variable::getData(std::span<const std::byte>& data) {
  Error error = read();
  if (error.ok()) data = data_;
  return error;
}

Error Variable::setData(std::span<const std::byte> data) {
  data_ = std::vector(data.begin(), data.end());  // it may be what getData handed out
  isHeld_ = true;
  return write();
}

}  // namespace Uefi
