#include "way-back.h"

namespace lyr {

WayBack::WayBack(Napi::Env env, const Napi::Function& callback, const char* name)
    : function_(Napi::ThreadSafeFunction::New(env, callback, name, 0, 1, [end = end_](Napi::Env) {
        std::lock_guard guard(end->lock);
        end->reached = true;
      })) {}

WayBack::~WayBack() {
  std::lock_guard guard(end_->lock);
  if (!end_->reached) function_.Release();
}

void WayBack::call(const std::function<void(Napi::Env, Napi::Function)>& call) {
  std::lock_guard guard(end_->lock);
  if (!end_->reached) function_.NonBlockingCall(call);
}

bool WayBack::leads() const {
  std::lock_guard guard(end_->lock);
  return !end_->reached;
}

}  // namespace lyr
