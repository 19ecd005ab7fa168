// Lets the program run once for each user: a second start hands its arguments over and ends.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/linux/unique_fd.h"

class InstanceSocket {
 public:
  using Arguments = std::vector<std::string>;
  /// Called on a thread of its own. The second start waits until it is back.
  using Handler = std::function<void(const Arguments&)>;

  /// Null when an instance of this name runs already: it has been told.
  static std::unique_ptr<InstanceSocket> open(const std::string& name, const Arguments& arguments, Handler handler);
  /// Tells a running instance of the user, whatever its rights. False when there is none.
  static bool tellRunning(const std::string& name, const Arguments& arguments);

  ~InstanceSocket();

 private:
  InstanceSocket() = default;
  void serve(const Handler& handler);
  void answer(int connection, const Handler& handler);

  UniqueFd lock_, socket_;
  std::string path_;
  std::thread thread_;
};
