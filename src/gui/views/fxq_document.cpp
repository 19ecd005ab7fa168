/*
 * Keeps the set of attached views and passes each notice on to them.
 */
#include "gui/views/fxq_document.h"

namespace {

constexpr FXMapEntry documentMap[] = {
    fxMap<&FXQDocument::onAttach>(SEL_ATTACH, 0),
    fxMap<&FXQDocument::onDetach>(SEL_DETACH, 0),
};

}  // namespace

FXIMPLEMENT(FXQDocument, FXDocument, documentMap)

void FXQDocument::notifyViews(unsigned type, void* data) {
  // Handlers may attach or detach views, so the loop runs over a copy and asks views_ before each
  // message.
  const std::set<FXObject*> views = views_;
  for (FXObject* view : views) {
    if (views_.contains(view)) view->handle(this, fxSelector(type, ID_DOCUMENT), data);
  }
}

long FXQDocument::onAttach(FXObject* sender, FXSelector, void*) {
  views_.insert(sender);
  return 0;
}

long FXQDocument::onDetach(FXObject* sender, FXSelector, void*) {
  views_.erase(sender);
  return 0;
}
