#pragma once

#include <napi.h>

#include <functional>
#include <memory>
#include <mutex>

namespace lyr {

/**
 * Leads from any thread back to the thread of JavaScript. That one may end at any moment, and Node then frees its own side of
 * the way whoever still uses it; here such a way only leads nowhere.
 */
class WayBack {
 public:
  /** Every call gets `callback`, which may be empty. */
  WayBack(Napi::Env env, const Napi::Function& callback, const char* name);
  ~WayBack();
  WayBack(const WayBack&) = delete;
  WayBack& operator=(const WayBack&) = delete;

  /** JavaScript may end although calls could still come. */
  void unref(Napi::Env env) { function_.Unref(env); }
  void call(const std::function<void(Napi::Env, Napi::Function)>& call);
  /** False once JavaScript has ended. */
  bool leads() const;

 private:
  struct End {
    std::mutex lock;
    bool reached = false;
  };
  const std::shared_ptr<End> end_ = std::make_shared<End>();
  Napi::ThreadSafeFunction function_;
};

}  // namespace lyr
