/*
 * Delivers messages by way of the class maps and finds classes by name. FXObject::handle()
 * searches from the object's own class up through its bases and calls the handler found, else
 * onDefault(). Static FXMetaClassEntry objects link the classes into one list, so a search by name
 * is complete only after static initialisation.
 */
#include "platform/toolkit/fx_object.h"

#include "platform/toolkit/fx_app.h"

namespace {
// Null before any constructor runs, so entries of different source files can join in any order.
constinit const FXMetaClassEntry* allClasses = nullptr;
}

constinit const FXMetaClass FXObject::metaClass{"FXObject", nullptr, {}};

const FXMapEntry* FXMetaClass::search(FXSelector selector) const {
  for (const FXMetaClass* c = this; c; c = c->base) {
    for (const FXMapEntry& entry : c->map) {
      // Both ends count and the first match wins, so a class's own entry hides its base's.
      if (entry.first <= selector && selector <= entry.last) return &entry;
    }
  }
  return nullptr;
}

bool FXMetaClass::isSubClassOf(const FXMetaClass& other) const {
  for (const FXMetaClass* c = this; c; c = c->base) {
    if (c == &other) return true;
  }
  return false;
}

const FXMetaClass* FXMetaClass::find(std::string_view name) {
  for (const FXMetaClassEntry* entry = allClasses; entry; entry = entry->next) {
    if (entry->metaClass.name == name) return &entry->metaClass;
  }
  return nullptr;
}

std::unique_ptr<FXObject> FXMetaClass::make() const { return factory ? factory() : nullptr; }

// Joins at the front. Nothing is ever unlinked, so an entry must last as long as the program.
FXMetaClassEntry::FXMetaClassEntry(const FXMetaClass& described) : metaClass(described), next(allClasses) {
  allClasses = this;
}

FXObject::~FXObject() {
  if (FXApp* app = awaited_ ? FXApp::instance() : nullptr) app->removeTarget(this);
}

long FXObject::handle(FXObject* sender, FXSelector selector, void* data) {
  const FXMapEntry* entry = getMetaClass()->search(selector);
  return entry ? entry->handler(this, sender, selector, data) : onDefault(sender, selector, data);
}

long FXObject::onDefault(FXObject*, FXSelector, void*) { return 0; }
