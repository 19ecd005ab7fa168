// Files that tests need and that are no part of the project: samples that other systems made, kernels, boot loaders.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

/// A file below SALVADEX_SAMPLES, such as "windows/BCD.xz". Without it the test is to be skipped.
std::optional<std::filesystem::path> findSample(const std::filesystem::path& name);

/// The folder with the files of a Debian package, which is fetched at its first use and never installed.
std::filesystem::path unpackedPackage(const std::string& name);
