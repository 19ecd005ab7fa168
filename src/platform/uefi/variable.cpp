#include "platform/uefi/variable.h"

#include "platform/windows/layer.h"

namespace Uefi {
namespace {

using Common::Error;
using Windows::LayerNT;

class WindowsVariable final : public Variable {
 public:
  WindowsVariable(const Common::Guid& vendor, Common::WString name, std::uint32_t attributes)
      : Variable(vendor, std::move(name), attributes) {}

  Error read() override {
    if (isHeld_) return {};
    if (Error error = enableEnvironmentPrivilege(); error.failed()) return error;
    const std::uint32_t status =
        LayerNT::instance().NtQuerySystemEnvironmentValueEx(name_, vendor_, data_, attributes_);
    isHeld_ = status == Windows::NtStatus::success;
    return isHeld_ ? Error() : statusToError(status, name_);
  }

  Error write() override {
    if (!isHeld_) return Common::ErrorRecord::create(ErrorCode::valueNotHeld);
    if (Error error = enableEnvironmentPrivilege(); error.failed()) return error;
    const std::uint32_t status = LayerNT::instance().NtSetSystemEnvironmentValueEx(name_, vendor_, data_, attributes_);
    return status == Windows::NtStatus::success ? Error() : statusToError(status, name_);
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
