#include "task-thread.h"

#include <pthread.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

namespace lyr {

struct TaskThread::Tasks {
  std::mutex lock;
  std::condition_variable changed;
  std::deque<std::function<void()>> waiting;
  bool last = false;

  void run() {
    for (;;) {
      std::function<void()> task;
      {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return last || !waiting.empty(); });
        if (waiting.empty()) return;
        task = std::move(waiting.front());
        waiting.pop_front();
      }
      task();
    }
  }
};

TaskThread::TaskThread(const char* name) : tasks_(std::make_shared<Tasks>()) {
  std::thread thread([tasks = tasks_] { tasks->run(); });
  pthread_setname_np(thread.native_handle(), name);
  thread.detach();
}

TaskThread::~TaskThread() {
  std::lock_guard guard(tasks_->lock);
  tasks_->last = true;
  tasks_->changed.notify_one();
}

void TaskThread::post(std::function<void()> task) {
  std::lock_guard guard(tasks_->lock);
  tasks_->waiting.push_back(std::move(task));
  tasks_->changed.notify_one();
}

}  // namespace lyr
