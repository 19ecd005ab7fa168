// Requests that files, directories and file-system drivers answer through file_object::control.
#pragma once

#include <cstdint>

#include "common/text.h"

/// The code's bytes spell four letters. A receiver that doesn't know it records 0x4000E.
struct ControlRequest {
  const std::uint32_t code;
};

constexpr std::uint32_t controlCode(const char (&letters)[5]) {
  std::uint32_t code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<unsigned char>(letters[i]);
  return code;
}

/// The name of the file system that holds the object.
struct FileSystemNameRequest : ControlRequest {
  FileSystemNameRequest() : ControlRequest{controlCode("GFST")} {}
  Common::WString name;
};

/// The partition that holds the object.
struct HolderRequest : ControlRequest {
  HolderRequest() : ControlRequest{controlCode("GSYP")} {}
  std::uint32_t holderId = 0;
  std::uint64_t computerKey = 0;
  std::uint64_t position = 0;
  std::uint32_t location[2] = {0, 0};
};

/// Writes back everything that is still held in memory.
struct WriteBackRequest : ControlRequest {
  WriteBackRequest() : ControlRequest{controlCode("DMNT")} {}
};

/// The place of a file's data on its disk.
struct FileSectorsRequest : ControlRequest {
  FileSectorsRequest() : ControlRequest{controlCode("GSEC")} {}
  std::uint64_t sector = 0;
  std::uint64_t count = 0;
  bool flag = false;
};

/// The place of a network folder: its path, and the share that holds it, which may be unknown.
struct NetworkPathRequest : ControlRequest {
  NetworkPathRequest() : ControlRequest{controlCode("GNET")} {}
  Common::WString path;
  Common::WString share;
};

/// Gives a network folder what the user has entered for it. The texts are gone after the call.
struct CredentialsRequest : ControlRequest {
  CredentialsRequest(const char16_t* user, const char16_t* secret)
      : ControlRequest{controlCode("SPWD")}, userName(user), password(secret) {}
  const char16_t* userName;
  const char16_t* password;
};
