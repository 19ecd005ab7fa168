// Requests that files, directories and file-system drivers answer through file_object::control.
#pragma once

#include <cstdint>
#include <vector>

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

template <std::uint32_t letters>
struct RequestNamed : ControlRequest {
  static constexpr std::uint32_t ownCode = letters;
  RequestNamed() : ControlRequest{letters} {}
};

/// Null when it is another request.
template <class Request>
Request* requestAs(ControlRequest& request) {
  return request.code == Request::ownCode ? static_cast<Request*>(&request) : nullptr;
}

/// The name of the file system that holds the object.
struct FileSystemNameRequest : RequestNamed<controlCode("GFST")> {
  Common::WString name;
};

/// The partition that holds the object.
struct HolderRequest : RequestNamed<controlCode("GSYP")> {
  std::uint32_t holderId = 0;
  std::uint64_t computerKey = 0;
  std::uint64_t position = 0;
  std::uint32_t location[2] = {0, 0};
};

/// Writes back everything that is still held in memory.
struct WriteBackRequest : RequestNamed<controlCode("DMNT")> {};

/// The sectors that follow each other from a file's position on. They count from the volume's start, with the flag from
/// that of its clusters.
struct FileSectorsRequest : RequestNamed<controlCode("GSEC")> {
  std::uint64_t sector = 0;
  std::uint64_t count = 0;
  bool flag = false;
};

/// In bytes.
struct FileRange {
  std::uint64_t offset = 0, length = 0;
  bool operator==(const FileRange&) const = default;
};

/// The parts of a range of a file that are no holes.
struct AllocationMapRequest : RequestNamed<controlCode("ALCM")> {
  FileRange range;
  std::vector<FileRange> allocated;
};

/// Milliseconds since 1970, UTC.
struct FileTimes {
  std::uint64_t modification = 0, creation = 0, access = 0;
};

struct FileTimesRequest : RequestNamed<controlCode("SFTM")> {
  FileTimes times;
};

/// Moves the beginning of a file into one piece, for boot code that can't follow a chain.
struct DefragmentRequest : RequestNamed<controlCode("DFRG")> {
  std::uint64_t length = 0;
};

/// Reads everything of a file but its contents.
struct ReadAttributesRequest : RequestNamed<controlCode("IBSI")> {};

/// The place of a network folder: its path, and the share that holds it, which may be unknown.
struct NetworkPathRequest : RequestNamed<controlCode("GNET")> {
  Common::WString path;
  Common::WString share;
};

/// Gives a network folder what the user has entered for it. The texts are gone after the call.
struct CredentialsRequest : RequestNamed<controlCode("SPWD")> {
  CredentialsRequest(const char16_t* user, const char16_t* secret) : userName(user), password(secret) {}
  const char16_t* userName;
  const char16_t* password;
};
