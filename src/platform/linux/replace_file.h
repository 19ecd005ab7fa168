// Files that must never be found half written.
#pragma once

#include <span>
#include <string>

#include "common/file_object.h"

/// What is written to it takes the place of a file with flush(), in one step. Until then, and when anything fails, the
/// old file stays. Only this user can read the new one.
class FileReplacement final : public o_file {
 public:
  explicit FileReplacement(std::string path);
  ~FileReplacement() override;

  void write(const void* buffer, std::size_t size, std::size_t& done) override;
  void flush() override;

 private:
  const std::string path_, unfinished_;
  std::unique_ptr<rio_file> file_;  // until it is in its place
};

Common::Error replaceFile(const std::string& path, std::span<const std::byte> contents);
