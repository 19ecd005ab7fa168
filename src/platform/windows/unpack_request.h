// NTFS takes no change in the middle of a file that it keeps compressed or with holes. This is the way round that.
#pragma once

#include "common/error_codes.h"
#include "common/file_object.h"

/// Has a file stored as it reads. It keeps its names, its rights and its times; after a failure it is as it was.
struct UnpackRequest : RequestNamed<controlCode("UNPK")> {};

/// Before the first change of a file that isn't written anew. Most files need nothing.
[[nodiscard]] inline Common::Error prepareChangeInPlace(rio_file& file) {
  if (file.hasError()) return file.error();
  UnpackRequest request;
  file.control(request);
  const Common::Error error = file.takeError();
  return error.code() == Common::ErrorCode::fileNotSupported ? Common::Error() : error;
}
