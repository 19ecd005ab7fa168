/*
 * Removes one named value by its iterator, refusing the end iterator with std::out_of_range.
 */
#include "fdisk/named_vars.h"

#include <stdexcept>

namespace Fdisk::NamedVars {

void VarContainer::erase(Map::iterator position) {
  if (position == vars_.end()) throw std::out_of_range("invalid map/set<T> iterator");
  vars_.erase(position);
}

}  // namespace Fdisk::NamedVars
