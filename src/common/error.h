// The one way in which failures travel through the program.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "common/text.h"

namespace Common {

/// Where an error was raised: a number that is the same in every build of the same source.
struct Site {
  std::uint64_t id;

  constexpr Site(const char* file = __builtin_FILE(), int line = __builtin_LINE()) : id(0xCBF29CE484222325) {
    const char* name = file;
    for (const char* c = file; *c; ++c) {
      if (*c == '/') name = c + 1;
    }
    for (; *name; ++name) id = (id ^ static_cast<unsigned char>(*name)) * 0x100000001B3;
    id = (id ^ static_cast<unsigned>(line)) * 0x100000001B3;
  }
};

/// One pointer to an immutable, counted chain of records. No error is an empty handle with code 0.
class Error {
 public:
  Error() noexcept = default;
  Error(const Error& other) noexcept;
  Error(Error&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  Error& operator=(Error other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  virtual ~Error();

  std::uint32_t code() const noexcept;
  bool ok() const noexcept { return code() == 0; }
  bool failed() const noexcept { return code() != 0; }

  Error cause() const;
  std::uint64_t site() const;
  /// The first record's own text.
  WString describe() const;

  /// Puts a cause behind the last record of this chain; an empty handle takes the chain itself.
  Error& setCause(Error cause);
  Error& addWin32Error(std::uint32_t number);
  Error& addHResult(std::int32_t result);
  Error& addNtStatus(std::uint32_t status);
  Error& addErrno(int number);

  /// The first record of the chain with this code, with its causes; empty when there is none.
  Error find(std::uint32_t code) const;

  using Field = std::variant<std::int64_t, std::string, WString>;
  const Field* field(std::string_view name) const;
  Error& setField(std::string_view name, Field value);

 private:
  friend struct ErrorRecord;
  struct Record;
  explicit Error(Record* record) noexcept : record_(record) {}
  Record& own();

  Record* record_ = nullptr;
};

/// Makes error records. Code 0 makes none.
struct ErrorRecord {
  static Error create(std::uint32_t code, Site site = {});
  static Error createNarrow(std::uint32_t code, std::string_view text, Site site = {});
  static Error createWide(std::uint32_t code, const char16_t* textOrNull, Site site = {});
  /// Code 9 with the operating system's number as its cause.
  static Error createSystemStatus(std::uint32_t status, Site site = {});
  /// The record 0xFFF2, which is there even when no memory is left.
  static const Error& outOfMemory();
};

inline const Error noErrorRecord;
inline Error returnNoError() { return {}; }
/// For what goes on after a failure and reports it in the end.
inline void keepFirst(Error& first, Error next) {
  if (first.ok()) first = std::move(next);
}

/// The number by which the platform layer reports a system error.
std::uint32_t errnoToWin32(int number);
/// The file error that stands for such a number, or the fallback where it has none.
std::uint32_t win32ToFileError(std::uint32_t number, std::uint32_t fallback);

}  // namespace Common
