#include "background.h"

#include <memory>

#include "picture/team.h"

namespace lyr {
namespace {

struct Task {
  Napi::Promise::Deferred deferred;
  std::function<Answer()> work;
  Napi::ThreadSafeFunction road;
  Answer answer;
  std::string code;
  std::string message;
};

void settle(Napi::Env env, Task& task) {
  Napi::HandleScope scope(env);
  try {
    if (task.answer) return task.deferred.Resolve(task.answer(env));
  } catch (const Napi::Error& error) {
    return task.deferred.Reject(error.Value());
  }
  Napi::Error error = Napi::Error::New(env, task.message);
  if (!task.code.empty()) error.Set("code", Napi::String::New(env, task.code));
  task.deferred.Reject(error.Value());
}

}  // namespace

Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work) {
  auto task = std::make_shared<Task>(Napi::Promise::Deferred::New(env), std::move(work));
  task->road = Napi::ThreadSafeFunction::New(env, Napi::Function(), "native picture task", 0, 1);
  Team::shared().post([task] {
    try {
      task->answer = task->work();
    } catch (const CodedError& error) {
      task->code = error.code();
      task->message = error.what();
    } catch (const std::exception& error) {
      task->message = error.what();
    }
    task->work = nullptr;
    // When the page of JavaScript that asked is being closed nobody waits for the answer any more.
    task->road.NonBlockingCall([task](Napi::Env env, Napi::Function) { settle(env, *task); });
    task->road.Release();
  });
  return task->deferred.Promise();
}

}  // namespace lyr
