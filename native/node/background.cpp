#include "background.h"

#include <exception>
#include <memory>

#include "pool/team.h"
#include "way-back.h"

namespace lyr {
namespace {

struct Task {
  Napi::Promise::Deferred deferred;
  std::function<Answer()> work;
  WayBack back;
  Answer answer;
  std::exception_ptr failure;
};

void settle(Napi::Env env, Task& task) {
  Napi::HandleScope scope(env);
  try {
    if (task.failure) std::rethrow_exception(task.failure);
    task.deferred.Resolve(task.answer(env));
  } catch (const std::exception& error) {
    task.deferred.Reject(errorOf(env, error).Value());
  }
}

}  // namespace

Napi::Error errorOf(Napi::Env env, const std::exception& error) {
  if (const auto* already = dynamic_cast<const Napi::Error*>(&error)) return *already;
  Napi::Error result = Napi::Error::New(env, error.what());
  if (const auto* coded = dynamic_cast<const CodedError*>(&error)) result.Set("code", Napi::String::New(env, coded->code()));
  return result;
}

Napi::Promise promised(Napi::Env env, const std::function<Napi::Value()>& make) {
  const auto deferred = Napi::Promise::Deferred::New(env);
  try {
    deferred.Resolve(make());
  } catch (const std::exception& error) {
    deferred.Reject(errorOf(env, error).Value());
  }
  return deferred.Promise();
}

Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work) {
  return inBackground(env, std::move(work), [](std::function<void()> task) { Team::shared().post(std::move(task)); });
}

Napi::Promise patiently(Napi::Env env, std::function<Answer()> work) {
  return inBackground(env, std::move(work), [](std::function<void()> task) { Team::patient().post(std::move(task)); });
}

Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work, const std::function<void(std::function<void()>)>& post) {
  const std::shared_ptr<Task> task(
      new Task{Napi::Promise::Deferred::New(env), std::move(work), {env, Napi::Function(), "native picture task"}, {}, {}});
  post([task] {
    try {
      task->answer = task->work();
    } catch (...) {
      task->failure = std::current_exception();
    }
    task->work = nullptr;
    task->back.call([task](Napi::Env env, Napi::Function) { settle(env, *task); });
  });
  return task->deferred.Promise();
}

}  // namespace lyr
