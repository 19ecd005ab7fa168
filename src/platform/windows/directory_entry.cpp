#include "platform/windows/directory_entry.h"

#include <vector>

struct the_identifier::Contents {
  Common::WString name;
  std::vector<std::byte> key;
};

the_identifier::the_identifier(const char16_t* nameOrNull, const void* key, std::size_t size) {
  const auto* bytes = static_cast<const std::byte*>(key);
  if (!key) size = 0;
  if ((!nameOrNull || !*nameOrNull) && size == 0) return;
  contents_ = std::make_shared<const Contents>(Contents{nameOrNull ? nameOrNull : u"", {bytes, bytes + size}});
}

const char16_t* the_identifier::name() const { return contents_ ? contents_->name.c_str() : u""; }

std::span<const std::byte> the_identifier::key() const {
  return contents_ ? std::span<const std::byte>(contents_->key) : std::span<const std::byte>();
}
