#pragma once

#include <functional>
#include <memory>

namespace lyr {

/** Runs tasks one after another on a thread of its own, for work that may take long or wait. */
class TaskThread {
 public:
  explicit TaskThread(const char* name);
  /** Does not wait: the thread ends after the last task. */
  ~TaskThread();
  TaskThread(const TaskThread&) = delete;
  TaskThread& operator=(const TaskThread&) = delete;

  void post(std::function<void()> task);

 private:
  struct Tasks;
  const std::shared_ptr<Tasks> tasks_;
};

}  // namespace lyr
