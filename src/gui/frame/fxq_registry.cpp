/*
 * Keeps the program's settings in settings.ini in its state folder, by giving FXRegistry the
 * functions that open, read and write the file. Without a state folder the path is empty, and
 * nothing can be opened. The function at the end reads a single text from the Windows registry and
 * shares nothing with that file.
 */
#include "gui/frame/fxq_registry.h"

#include <fcntl.h>

#include <cstring>

#include "platform/linux/replace_file.h"
#include "platform/linux/state_folder.h"
#include "platform/linux/win32_file.h"
#include "platform/windows/registry_settings.h"

static std::string settingsPath() {
  const std::string folder = stateFolder();
  return folder.empty() ? folder : folder + "/settings.ini";
}

FXQRegistry::FXQRegistry(Common::WStringView appName, Common::WStringView vendorName)
    : FXRegistry(appName, vendorName, settingsPath()) {}

std::unique_ptr<ri_file> FXQRegistry::openRead(const std::string& path) {
  UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  return file.isOpen() ? std::make_unique<win32_file>(std::move(file)) : nullptr;
}

std::unique_ptr<o_file> FXQRegistry::openWrite(const std::string& path) {
  return path.empty() ? nullptr : std::make_unique<FileReplacement>(path);
}

// False means that the stream had nothing left; an empty line gives true. size must be at least 2,
// for one byte and the final zero. A longer line comes in pieces: with size 4, "abcdef" gives
// "abc", then "def".
bool FXQRegistry::readLine(char* buffer, std::size_t size, i_file& stream) {
  std::size_t length = 0;
  bool isAnyRead = false;
  while (length + 1 < size) {
    char byte = 0;
    stream.readAll(&byte, 1);  // at the end, the stream keeps that as its error
    if (stream.hasError()) break;
    isAnyRead = true;
    if (byte == '\n') break;
    if (byte != '\r') buffer[length++] = byte;
  }
  buffer[length] = 0;
  return isAnyRead;
}

void FXQRegistry::writeString(const char* text, o_file& stream) { stream.writeAll(text, std::strlen(text)); }
void FXQRegistry::writeNewline(o_file& stream) { writeString("\r\n", stream); }
void FXQRegistry::closeFile(std::unique_ptr<file_object> stream) { stream.reset(); }

Common::WString readRegistryString(const RegistryLocation& location, Common::WStringView subKey,
                                   const char16_t* valueName, Common::WStringView otherwise) {
  return Windows::Registry(location.root, location.path).getString(subKey, valueName, otherwise);
}
