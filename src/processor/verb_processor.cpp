#include "processor/verb_processor.h"

namespace Processor {

unsigned VerbProcessorImpl::addVerb(const std::string& name, std::unique_ptr<VerbHandler> handler) {
  const unsigned verb = getVerbId(name);
  verbs_[verb - 1].handler = std::move(handler);
  return verb;
}

unsigned VerbProcessorImpl::getVerbId(const std::string& name) {
  const auto [found, isNew] = ids_.try_emplace(name, static_cast<unsigned>(verbs_.size() + 1));
  if (isNew) verbs_.push_back({name, nullptr});
  return found->second;
}

int VerbProcessorImpl::execute(unsigned verb, const String& parameter) {
  const Verb known = find(verb);
  if (delegate_ && !known.name.empty()) return delegate_->execute(known.name, parameter);
  return known.handler ? known.handler->execute(parameter) : 0;
}

int VerbProcessorImpl::execute(const std::string& name, const String& parameter) {
  return execute(getVerbId(name), parameter);
}

void VerbProcessorImpl::update(unsigned verb, VerbControl& control) {
  const Verb known = find(verb);
  if (delegate_ && !known.name.empty()) {
    delegate_->update(known.name, control);
  } else if (known.handler) {
    known.handler->update(control);
  } else if (!delegate_) {
    control.enable(false);
  }
}

void VerbProcessorImpl::update(const std::string& name, VerbControl& control) { update(getVerbId(name), control); }

void VerbProcessorImpl::setDelegate(CountedPtr<VerbProcessor> delegate) { delegate_ = std::move(delegate); }

}  // namespace Processor
