// Named operations that buttons, menus and links run.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "processor/interface.h"
#include "processor/string.h"

namespace Processor {

/// Through it a verb sets the state of one widget.
class VerbControl {
 public:
  virtual ~VerbControl() = default;
  virtual int enable(bool on) = 0;
  virtual int check(bool on) = 0;
  virtual int setThirdState(bool on) = 0;
  virtual int show(bool on) = 0;
  virtual int setText(const char16_t* text) = 0;
};

class VerbHandler {
 public:
  virtual ~VerbHandler() = default;
  virtual int execute(const String& parameter) = 0;
  virtual void update(VerbControl& control) { control.enable(true); }
};

class VerbProcessor : public DefineInterface<0x250A0610, Interface> {
 public:
  /// The verb's number. A handler that was there before is destroyed.
  virtual unsigned addVerb(const std::string& name, std::unique_ptr<VerbHandler> handler) = 0;
  /// Names get the numbers 1, 2, 3 … in the order in which they are first seen.
  virtual unsigned getVerbId(const std::string& name) = 0;
  /// 0 for a verb that nobody knows.
  virtual int execute(unsigned verb, const String& parameter) = 0;
  virtual int execute(const std::string& name, const String& parameter) = 0;
  /// A verb that nobody knows disables the widget.
  virtual void update(unsigned verb, VerbControl& control) = 0;
  virtual void update(const std::string& name, VerbControl& control) = 0;
  /// All verbs go to the delegate, by name.
  virtual void setDelegate(CountedPtr<VerbProcessor> delegate) = 0;
};

class VerbProcessorImpl final : public Implement<VerbProcessor> {
 public:
  unsigned addVerb(const std::string& name, std::unique_ptr<VerbHandler> handler) override;
  unsigned getVerbId(const std::string& name) override;
  int execute(unsigned verb, const String& parameter) override;
  int execute(const std::string& name, const String& parameter) override;
  void update(unsigned verb, VerbControl& control) override;
  void update(const std::string& name, VerbControl& control) override;
  void setDelegate(CountedPtr<VerbProcessor> delegate) override;

 private:
  struct Verb {
    std::string name;
    std::shared_ptr<VerbHandler> handler;
  };
  /// A copy, since a handler may register verbs. Empty for an unknown number.
  Verb find(unsigned verb) const { return verb - 1 < verbs_.size() ? verbs_[verb - 1] : Verb(); }

  std::map<std::string, unsigned, std::less<>> ids_;
  std::vector<Verb> verbs_;
  CountedPtr<VerbProcessor> delegate_;
};

}  // namespace Processor
