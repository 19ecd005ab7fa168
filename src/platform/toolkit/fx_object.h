// Objects that take messages. A class lists its handlers in a map; what it doesn't list goes to its base class.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "platform/toolkit/fx_messages.h"

class FXObject;

/// Answers whether the message was handled: callers act on a 0.
using FXHandler = long (*)(FXObject* object, FXObject* sender, FXSelector selector, void* data);

struct FXMapEntry {
  FXSelector first;
  FXSelector last;
  FXHandler handler;
};

template <auto Handler>
struct FXHandlerOf;
template <class C, long (C::*Handler)(FXObject*, FXSelector, void*)>
struct FXHandlerOf<Handler> {
  static long call(FXObject* object, FXObject* sender, FXSelector selector, void* data) {
    return (static_cast<C*>(object)->*Handler)(sender, selector, data);
  }
};

/// Entries of a message map, for a range of identifiers or for one: fxMap<&MyList::onMotion>(SEL_MOTION, 0).
template <auto Handler>
constexpr FXMapEntry fxMap(unsigned type, unsigned first, unsigned last) {
  return {fxSelector(type, first), fxSelector(type, last), &FXHandlerOf<Handler>::call};
}
template <auto Handler>
constexpr FXMapEntry fxMap(unsigned type, unsigned id) {
  return fxMap<Handler>(type, id, id);
}

/// Describes a class: constant data, so that classes can refer to each other before main.
struct FXMetaClass {
  using Factory = std::unique_ptr<FXObject> (*)();

  std::string_view name;
  const FXMetaClass* base;
  std::span<const FXMapEntry> map;
  Factory factory = nullptr;

  /// The first entry for the message in this class's map, else in its base's, and so on; null when there is none.
  const FXMapEntry* search(FXSelector selector) const;
  bool isSubClassOf(const FXMetaClass& other) const;

  /// A class by its name; null when the program has none of that name.
  static const FXMetaClass* find(std::string_view name);
  /// A new object without parent, window and document; null for a class without factory.
  std::unique_ptr<FXObject> make() const;
};

template <class C>
std::unique_ptr<FXObject> fxMake() {
  return std::make_unique<C>();
}

/// Makes a class known by its name. FXIMPLEMENT does it.
struct FXMetaClassEntry {
  explicit FXMetaClassEntry(const FXMetaClass& metaClass);
  const FXMetaClass& metaClass;
  const FXMetaClassEntry* next;
};

/// In the class: its metaclass. The section after it is private.
#define FXDECLARE(Class)                                                         \
 public:                                                                         \
  static const FXMetaClass metaClass;                                            \
  const FXMetaClass* getMetaClass() const override { return &Class::metaClass; } \
                                                                                 \
 private:

/// In the source, with the array of the map entries, or with {} for a class that handles nothing itself:
///   constexpr FXMapEntry listMap[] = {fxMap<&MyList::onMotion>(SEL_MOTION, 0)};
///   FXIMPLEMENT(MyList, FXList, listMap)
#define FXIMPLEMENT(Class, Base, Map)                                                          \
  constinit const FXMetaClass Class::metaClass{#Class, &Base::metaClass, Map, &fxMake<Class>}; \
  static const FXMetaClassEntry entryOf##Class(Class::metaClass);

/// The same for a class that can't be made by name.
#define FXIMPLEMENT_ABSTRACT(Class, Base, Map)                                 \
  constinit const FXMetaClass Class::metaClass{#Class, &Base::metaClass, Map}; \
  static const FXMetaClassEntry entryOf##Class(Class::metaClass);

class FXObject {
 public:
  static const FXMetaClass metaClass;

  FXObject() = default;
  FXObject(const FXObject&) {}
  FXObject& operator=(const FXObject&) { return *this; }
  virtual ~FXObject();

  virtual const FXMetaClass* getMetaClass() const { return &metaClass; }
  bool isMemberOf(const FXMetaClass& other) const { return getMetaClass()->isSubClassOf(other); }

  /// Delivers a message and gives back the handler's answer; 0 when nobody handles it.
  virtual long handle(FXObject* sender, FXSelector selector, void* data);
  virtual long onDefault(FXObject* sender, FXSelector selector, void* data);
  /// For map entries that take a message and do nothing.
  long onSwallow(FXObject*, FXSelector, void*) { return 1; }

 private:
  friend class FXApp;
  /// Time-outs or chores were aimed at this object: its end takes them away.
  std::atomic<bool> awaited_ = false;
};

/// Numbers travel in the data pointer of a message.
inline void* fxData(std::intptr_t value) { return reinterpret_cast<void*>(value); }
inline std::intptr_t fxValue(const void* data) { return reinterpret_cast<std::intptr_t>(data); }
