// Counted objects that are asked for their interfaces by number.
//
//   class Lamp : public DefineInterface<0x12345678, Interface> {         // an interface
//    public:
//     virtual void light() = 0;
//   };
//   class DeskLamp final : public Implement<Lamp, TextInterface> { … };  // an object with two of them
//   if (const CountedPtr<Lamp> lamp = query<Lamp>(object)) lamp->light();
#pragma once

#include <cstdint>
#include <functional>
#include <type_traits>

#include "processor/ref_object.h"

namespace Processor {

class InterfaceRef;

/// What is known about an interface without an object of it.
class MetaClass {
 public:
  virtual std::uint32_t getId() const = 0;
  /// The object itself for the number of this interface; any other number is asked of the object.
  virtual InterfaceRef query(class Interface* object, std::uint32_t id) const = 0;
  /// The object itself for the number of this interface, else empty: the object is never asked.
  virtual InterfaceRef cast(Interface* object, std::uint32_t id) const = 0;
  /// Shows the object to the visitor as each interface that this one extends, the nearest first, until it answers true.
  virtual bool enumerateBases(Interface* object, const std::function<bool(InterfaceRef)>& visitor) const = 0;

 protected:
  ~MetaClass() = default;
};

template <class T>
class InterfaceMetaClass;

class Interface : public virtual RefObject {
 public:
  /// Empty when the object hasn't got the interface with this number.
  virtual InterfaceRef queryInterface(std::uint32_t id) = 0;
  virtual const MetaClass& getMetaClass() const = 0;
};

/// A counted object and the interface that it was asked for.
class InterfaceRef {
 public:
  InterfaceRef() = default;
  template <class T>
  explicit InterfaceRef(T* object)
      : object_(CountedPtr<Interface>::share(object)), metaClass_(&InterfaceMetaClass<T>::instance()) {}

  /// Empty when the object hasn't got the interface T.
  template <class T>
  CountedPtr<T> as() const {
    return CountedPtr<T>::share(dynamic_cast<T*>(object_.get()));
  }
  /// Null for an empty reference.
  const MetaClass* metaClass() const { return metaClass_; }
  explicit operator bool() const { return object_ != nullptr; }

 private:
  CountedPtr<Interface> object_;
  const MetaClass* metaClass_ = nullptr;
};

/// Asks an object, which may be null, for its interface T.
template <class T>
CountedPtr<T> query(Interface* object) {
  return object ? object->queryInterface(T::interfaceId).template as<T>() : nullptr;
}
template <class T, class U>
CountedPtr<T> query(const CountedPtr<U>& object) {
  return query<T>(object.get());
}

/// Base of every interface: its number and the interfaces that it extends.
template <std::uint32_t id, class... Bases>
class DefineInterface : public virtual Bases... {
 public:
  static constexpr std::uint32_t interfaceId = id;

  /// Calls function(static_cast<Base*>(nullptr)) for every extended interface, the nearest first, until it answers
  /// true.
  template <class Function>
  static bool visitBases(const Function& function) {
    return (visitBase<Bases>(function) || ...);
  }

 private:
  template <class Base, class Function>
  static bool visitBase(const Function& function) {
    if constexpr (std::is_same_v<Base, Interface>) {
      return false;
    } else {
      return function(static_cast<Base*>(nullptr)) || Base::visitBases(function);
    }
  }
};

/// The one metaclass of the interface T.
template <class T>
class InterfaceMetaClass final : public MetaClass {
 public:
  static const InterfaceMetaClass& instance() {
    static const InterfaceMetaClass metaClass;
    return metaClass;
  }

  std::uint32_t getId() const override { return T::interfaceId; }
  InterfaceRef query(Interface* object, std::uint32_t id) const override {
    if (!object) return {};
    return id == T::interfaceId ? cast(object, id) : object->queryInterface(id);
  }
  InterfaceRef cast(Interface* object, std::uint32_t id) const override {
    return id == T::interfaceId ? InterfaceRef(dynamic_cast<T*>(object)) : InterfaceRef();
  }
  bool enumerateBases(Interface* object, const std::function<bool(InterfaceRef)>& visitor) const override {
    return T::visitBases([&]<class Base>(Base*) { return visitor(InterfaceRef(dynamic_cast<Base*>(object))); });
  }
};

/// The object as the first of these interfaces, or of those they extend, that has the number.
template <class... Faces, class Object>
InterfaceRef findInterface(Object* object, std::uint32_t id) {
  InterfaceRef found;
  const auto answers = [&]<class Face>(Face*) {
    if (id != Face::interfaceId) return false;
    found = InterfaceRef(static_cast<Face*>(object));
    return true;
  };
  ((answers(static_cast<Faces*>(nullptr)) || Faces::visitBases(answers)) || ...);
  return found;
}

/// Base of an object that has these interfaces. A class that adds more answers for them first and then asks its base.
template <class First, class... Others>
class Implement : public virtual First, public virtual Others... {
 public:
  InterfaceRef queryInterface(std::uint32_t id) override { return findInterface<First, Others...>(this, id); }
  const MetaClass& getMetaClass() const override { return InterfaceMetaClass<First>::instance(); }
};

}  // namespace Processor
