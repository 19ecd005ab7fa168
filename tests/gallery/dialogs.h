// Every dialog of the program with something in it, to look at and to test.
#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/toolkit/fx_top_window.h"

struct SampleDialog {
  std::string_view sheet;  // of the gallery
  std::function<std::unique_ptr<FXTopWindow>()> make;
};

/// In the order in which somebody may meet them.
std::vector<SampleDialog> sampleDialogs();
/// Windows around lists and the controls that go with them.
std::vector<SampleDialog> sampleLists();
