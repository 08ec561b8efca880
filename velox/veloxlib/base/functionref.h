// A function that the caller lends for one call: a lambda costs nothing to hand over. It may be
// none, and mustn't be kept.
#pragma once

#include <concepts>
#include <memory>
#include <type_traits>
#include <utility>

template <class Signature>
class FunctionRef;

template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
 public:
  FunctionRef() = default;
  template <class Function>
  requires(!std::same_as<Function, FunctionRef> &&
           std::is_invocable_r_v<Result, const Function&, Arguments...>)
      FunctionRef(const Function& function)
      : function_(std::addressof(function)),
        call_([](const void* lent, Arguments... arguments) -> Result {
          return (*static_cast<const Function*>(lent))(std::forward<Arguments>(arguments)...);
        }) {}

  explicit operator bool() const { return call_ != nullptr; }
  Result operator()(Arguments... arguments) const {
    return call_(function_, std::forward<Arguments>(arguments)...);
  }

 private:
  const void* function_ = nullptr;
  Result (*call_)(const void*, Arguments...) = nullptr;
};
