// A target that writes down what it is told.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "platform/toolkit/fx_object.h"

class Listener : public FXObject {
  FXDECLARE(Listener)

 public:
  std::vector<std::pair<unsigned, unsigned>> heard;  // type and identifier
  // While this is empty, each message is answered with 1.
  std::function<long(unsigned type, unsigned id, void* data)> answer;

  // The message is written down before the answer is asked for, so it counts even when the answer
  // throws; tests that wait for a number of messages rely on that.
  long onMessage(FXObject*, FXSelector selector, void* data) {
    heard.emplace_back(fxSelectorType(selector), fxSelectorId(selector));
    return answer ? answer(heard.back().first, heard.back().second, data) : 1;
  }
  int commands() const {
    return static_cast<int>(std::ranges::count(heard, SEL_COMMAND, &std::pair<unsigned, unsigned>::first));
  }
};
