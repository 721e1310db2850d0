#include "team.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>

namespace lyr {
namespace {

struct Job {
  const std::function<void(unsigned)>& part;
  unsigned parts;
  std::atomic<unsigned> next{0};
  std::atomic<unsigned> left;

  void help() {
    for (unsigned mine = next++; mine < parts; mine = next++) {
      part(mine);
      if (--left == 0) left.notify_all();
    }
  }
};

}  // namespace

// Never destroyed: their threads run until the process ends.
Team& Team::shared() {
  static Team* team = new Team("pictures", std::clamp(std::thread::hardware_concurrency() / 2, 2u, 8u));
  return *team;
}

Team& Team::patient() {
  static Team* team = new Team("picture tasks", 2);
  return *team;
}

Team::Team(const char* name, unsigned threads) {
  for (unsigned i = 0; i < threads; ++i) {
    std::thread thread([this] { work(); });
    pthread_setname_np(thread.native_handle(), name);
    thread.detach();
  }
}

void Team::work() {
  for (;;) {
    std::function<void()> task;
    {
      std::unique_lock guard(lock_);
      posted_.wait(guard, [this] { return !tasks_.empty(); });
      task = std::move(tasks_.front());
      tasks_.pop_front();
    }
    task();
  }
}

void Team::post(std::function<void()> task) {
  {
    std::lock_guard guard(lock_);
    tasks_.push_back(std::move(task));
  }
  posted_.notify_one();
}

void Team::split(unsigned parts, const std::function<void(unsigned)>& part) {
  if (parts <= 1) {
    if (parts == 1) part(0);
    return;
  }
  // Helpers that come when everything is taken only look at the counters, so the job may outlive this call.
  auto job = std::make_shared<Job>(part, parts);
  job->left = parts;
  for (unsigned i = 1; i < parts; ++i) post([job] { job->help(); });
  job->help();
  for (unsigned left = job->left; left != 0; left = job->left) job->left.wait(left);
}

}  // namespace lyr
