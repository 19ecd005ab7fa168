/*
 * Moves the engine's selection first and then asks for the current computer, so the answer tells
 * whether the selection worked.
 */
#include "operations/open_computer.h"

#include "engine/lu_api.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace LuProcessor {

std::uint32_t findComputer(std::uint64_t key) {
  lu_api_set(key ? Do::selectComputerByKey : Do::selectLocalComputer, key);
  return static_cast<std::uint32_t>(lu_api_get(Ask::computer));
}

std::uint32_t openComputer(std::uint64_t key, Common::Error& error) {
  // A computer that is open already is returned at once, and error keeps what the caller had in
  // it.
  if (const std::uint32_t known = findComputer(key)) return known;
  lu_api_set(key ? Do::openComputerByHook : Do::openLocalComputer, key);
  lu_api_getLastError(error);
  return static_cast<std::uint32_t>(lu_api_get(Ask::computer));
}

bool closeComputer(std::uint32_t number) {
  lu_api_set(number ? Do::selectComputer : Do::selectLocalComputer, number);
  // Without this check the close command would run with no computer selected.
  if (!lu_api_get(Ask::computer)) return false;
  lu_api_set(Do::closeComputer, 0);
  return true;
}

}  // namespace LuProcessor
