// The safe way to change a file that must keep all that is its own: a registry hive, above all.
#pragma once

#include <span>

#include "common/file_object.h"

/// Gives an open file other contents in one step: they are written beside the old ones, and one write switches over.
/// A power cut, or a disk that dies, leaves the file as it was or as it is to be. It keeps its names, rights and
/// streams. Without room for that, nothing changes (fileNoSpace); fileNotSupported where it can't be done.
struct RewriteRequest : RequestNamed<controlCode("RWRT")> {
  std::span<const std::byte> contents;
};
