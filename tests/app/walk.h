// A user in front of the real program: a screen of its own, keys, a mouse, and eyes.
#pragma once

#include <gtest/gtest.h>
#include <sys/types.h>

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "support/disk_image.h"
#include "support/temporary_folder.h"

/// A command of the shell that runs beside the test, and ends with it.
class Program {
 public:
  explicit Program(const std::string& command, int input = -1);
  ~Program();
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  bool hasEnded();
  int exitCode() const;

 private:
  const pid_t process_;
  int status_ = 0;
  bool ended_ = false;
};

/// Whatever doesn't happen in time ends the test, and says what was on the screen instead. So does a disk image that
/// was written before the user has left the summary by Proceed.
///
/// SALVADEX_PICTURES names a folder for pictures of all that the tests see.
class Walk : public testing::Test {
 protected:
  void SetUp() override;
  void TearDown() override;

  /// Starts the program, or another; the settings are variables of its environment.
  void start(const std::string& settings, const std::string& user = {}, const std::string& program = {});

  /// Waits until the window in front shows the text and takes input.
  void see(const std::string& text);
  bool sees(const std::string& text);
  /// Clicks what has this text, once it can be clicked.
  void press(const std::string& text);
  void type(const std::string& keys);
  /// Any commands of xdotool.
  void act(const std::string& commands);
  /// Moves the pointer onto what has this text, once it can be clicked.
  void pointAt(const std::string& text);
  /// Leaves each page by Next as soon as it shows the text.
  void pass(const std::vector<std::string>& pages);
  /// Goes from the first page to the one behind the places to search, with the first of these chosen.
  void chooseFirstPlace();
  /// Starts the program where scripts/trouble makes this happen. Its disks are disk1.img and so on in the folder.
  void startInTrouble(const std::string& trouble);
  void seeEnd(int exitCode = 0);

  TemporaryFolder folder_;

 private:
  /// A thing in the window in front.
  struct Thing {
    std::string text;
    bool isEnabled;
    std::string place;  // its centre, as xdotool wants it
  };
  void look(const std::string& picture = {});
  /// Whether a disk image has changed since the program was started.
  bool hasWritten() const;
  void waitFor(const std::string& what, const std::function<bool()>& condition);
  std::string describeScreen() const;

  std::string display_;
  std::optional<Program> screen_, windowManager_, program_;
  int onlooker_ = -1;
  std::vector<Thing> things_;
  int pictures_ = 0;
  bool isShown_ = false, hasSeenSummary_ = false;
  std::chrono::milliseconds worked_{}, slept_{};  // the longest that the windows didn't answer
};
