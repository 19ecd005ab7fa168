#include "boot/grub/grub2/module_list.h"

namespace kel::Grub2 {

std::optional<ModulePayload> findModule(std::string_view bytes, std::uint64_t first, std::uint64_t end,
                                        std::uint32_t type) {
  end = std::min<std::uint64_t>(end, bytes.size());
  for (std::uint64_t place = first; place < end && end - place > sizeof(ModuleHeader);) {
    const auto header = fieldAt<ModuleHeader>(bytes, place);
    const std::uint32_t size = header.size.value();
    if (size < sizeof header || size > end - place) break;
    if (header.type.value() == type) return ModulePayload{place + sizeof header, size - sizeof header};
    place += size;
  }
  return std::nullopt;
}

std::optional<std::size_t> findModuleList(std::string_view part) {
  for (std::size_t place = 0; place + sizeof(ModuleList32) <= part.size(); place += sizeof(le32)) {
    const auto list = fieldAt<ModuleList32>(part, place);
    if (list.magic.value() == moduleListMagic && list.first.value() == sizeof list && list.end.value() >= sizeof list &&
        list.end.value() <= part.size() - place) {
      return place;
    }
  }
  return std::nullopt;
}

}  // namespace kel::Grub2
