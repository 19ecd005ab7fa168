// Writing a small file so that it is never found half written.
#pragma once

#include <span>
#include <string>

#include "common/error.h"

/// Only this user can read the file. A failure leaves the old one.
[[nodiscard]] Common::Error replaceFile(const std::string& path, std::span<const std::byte> contents);
