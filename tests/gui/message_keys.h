// Whether a class takes the messages it should.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <sstream>

#include "platform/toolkit/fx_object.h"

/// The keys are "type:identifier" or "type:first-last", with spaces between them. One handler takes a whole range.
inline void expectKeys(const FXMetaClass& metaClass, const std::string& expected) {
  std::istringstream keys(expected);
  for (std::string key; keys >> key;) {
    unsigned type = 0, first = 0, last = 0;
    if (std::sscanf(key.c_str(), "%u:%u-%u", &type, &first, &last) < 3) last = first;
    const FXMapEntry* entry = metaClass.search(fxSelector(type, first));
    EXPECT_TRUE(entry && entry == metaClass.search(fxSelector(type, last))) << metaClass.name << " " << key;
  }
}
