// The program core under a driver that changes its mind all the time, and under sources and readers with clocks of their own.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <random>
#include <thread>
#include <vector>

#include "check.h"
#include "pool/frame-pool.h"
#include "program-compositor/program-core.h"

using namespace lyr;

namespace {

constexpr uint32_t kWidth = 64, kHeight = 36;

void show(FrameProvider& provider, uint32_t colour) {
  FrameDraft draft = provider.begin(kWidth, kHeight);
  CHECK(draft);
  for (uint32_t y = 0; y < kHeight; ++y) std::fill_n(reinterpret_cast<uint32_t*>(draft.row(y)), kWidth, 0xff000000 | colour);
  provider.publish(std::move(draft), {.opaque = true});
}

uint32_t colourOf(const FrameLease& picture) { return *reinterpret_cast<const uint32_t*>(picture.row(7)) & 0xffffff; }

Configuration showing(const FrameProvider& provider, uint64_t token) {
  Configuration configuration;
  configuration.layers = {{.provider = provider.handle()}};
  configuration.width = kWidth;
  configuration.height = kHeight;
  configuration.token = configuration.transaction = token;
  return configuration;
}

template <class Condition>
void waitUntil(Condition condition) {
  for (int i = 0; !condition(); ++i) {
    CHECK(i < 60'000);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/** What the driver does: waits for the staged frame and keeps its pixels. */
uint64_t reserveStaged(ProgramCore& core, uint64_t token, uint32_t* colour = nullptr) {
  FrameReader staged(core.stagedHandle());
  std::optional<uint64_t> reservation;
  waitUntil([&] {
    FrameLease frame = staged.newest();
    if (!frame || core.tokenOf(frame.generation()) != token) return false;
    if (colour) *colour = colourOf(frame);
    reservation = core.reserve(token, frame.generation());
    return reservation.has_value();
  });
  return *reservation;
}

void whatIsAcceptedShowsAtOnce() {
  FrameProvider sources[2];
  ProgramCore core;
  FrameReader output(core.committedHandle());
  for (uint64_t token = 1; token < 20; ++token) {
    FrameProvider& source = sources[token % 2];
    show(source, uint32_t(token));
    core.start(showing(source, token));
    uint32_t reserved = 0;
    const uint64_t pixels = reserveStaged(core, token, &reserved);
    show(source, 200 + uint32_t(token));
    std::this_thread::sleep_for(std::chrono::milliseconds(token * 2));
    const auto generation = core.accept(token, pixels);
    CHECK(generation);
    FrameLease first = output.acquire(*generation - 1, kMaxHistory);
    CHECK(first && first.generation() == *generation && core.tokenOf(*generation) == token);
    CHECK(reserved == token && (colourOf(first) == reserved || colourOf(first) == 200 + token));
    core.releaseReservation(pixels);
    waitUntil([&] { return colourOf(output.newest()) == 200 + token; });
  }
  CHECK(!core.accept(77, 0) && !core.reserve(77, 1));
}

/** It is put on air again and again while it runs, as when its settings change. */
void aFilmNeverGoesBack() {
  FrameProvider source(16, {4, 1});
  ProgramCore core;
  std::atomic<bool> running = true;
  std::thread producer([&] {
    for (uint32_t number = 1; running; ++number) {
      show(source, number);
      std::this_thread::sleep_for(std::chrono::milliseconds(16));
    }
  });
  std::thread audience([&] {
    FrameReader output(core.committedHandle());
    uint64_t last = 0;
    for (uint32_t number = 0; running;) {
      if (!output.wait(last, 50'000)) continue;
      FrameLease frame = output.acquire(last, kMaxHistory);
      if (!frame) continue;
      CHECK(colourOf(frame) >= number);
      number = colourOf(frame);
      last = frame.generation();
    }
  });
  for (uint64_t token = 1; token < 40; ++token) {
    core.start(showing(source, token));
    const uint64_t pixels = reserveStaged(core, token);
    std::this_thread::sleep_for(std::chrono::milliseconds(token));
    core.accept(token, pixels);
    core.releaseReservation(pixels);
  }
  running = false;
  producer.join();
  audience.join();
}

/** Of 150 pictures, how many came twice or were missed. What is on air is configured anew all the time. */
int stumbles(int64_t delay) {
  FrameProvider source(16, {4, 1});
  ProgramCore core;
  std::atomic<bool> running = true;
  // Sixty pictures a second by a clock that trembles around the core's own beat: the worst place to be read at.
  std::thread producer([&] {
    std::minstd_rand random(7);
    for (int64_t beat = nowMicroseconds() * 60 / 1'000'000 + 2, number = 1; running; ++beat, ++number) {
      const int64_t due = beat * 1'000'000 / 60 + int64_t(random() % 6000) - 3000;
      std::this_thread::sleep_for(std::chrono::microseconds(std::max<int64_t>(0, due - nowMicroseconds())));
      show(source, uint32_t(number));
    }
  });
  Configuration configuration = showing(source, 1);
  configuration.layers[0].delay = delay;
  core.start(configuration);
  core.accept(1, 0);
  FrameReader output(core.committedHandle());
  uint64_t last = 0;
  uint32_t number = 0;
  int twice = 0, missed = 0;
  for (int frames = 0; frames < 180; ++frames) {
    CHECK(output.wait(last, 60'000'000));
    FrameLease frame = output.acquire(last, kMaxHistory);
    const uint32_t next = colourOf(frame);
    CHECK(next >= number);
    if (frames > 30) {
      twice += next == number;
      missed += next > number + 1;
    }
    number = next;
    last = frame.generation();
    if (frames % 20 != 0) continue;
    ++configuration.token;
    core.start(configuration);
    core.accept(configuration.token, 0);
  }
  running = false;
  producer.join();
  std::printf("core: of 150 pictures %d came twice and %d were missed\n", twice, missed);
  return twice + missed;
}

/** A machine that is busy with other things stumbles now and then; a core that can't keep pace stumbles every time. */
void everyPictureComesThroughOnce() {
  int attempts = 1;
  for (const int64_t delay : {0, 60'000})
    while (stumbles(delay) > 6) CHECK(++attempts <= 40);
}

/** Microseconds from a new picture to the program that shows it. */
int64_t wayOfPicture(int64_t delay) {
  FrameProvider source;
  show(source, 1);
  ProgramCore core;
  Configuration configuration = showing(source, 1);
  configuration.layers[0].delay = delay;
  core.start(configuration);
  core.accept(1, 0);
  FrameReader output(core.committedHandle());
  waitUntil([&] { return bool(output.newest()); });
  const int64_t begun = nowMicroseconds();
  show(source, 2);
  waitUntil([&] { return colourOf(output.newest()) == 2; });
  return nowMicroseconds() - begun;
}

/** On a busy machine the first takes as long now and then. */
void picturesWaitForTheirSound() {
  int attempts = 1;
  while (wayOfPicture(0) > 35'000 || wayOfPicture(60'000) < 50'000) CHECK(++attempts <= 100);
}

/** How many pictures the program is behind its source, most of a second after that one was held up. */
uint32_t lagAfterHiccup() {
  FrameProvider source(14, {8, 1});
  ProgramCore core;
  std::atomic<uint32_t> shown = 0;
  std::atomic<bool> running = true;
  std::thread producer([&] {
    const int64_t start = nowMicroseconds();
    for (uint32_t number = 1; running; ++number) {
      // What was due meanwhile comes all at once.
      const int64_t due = start + number * 1'000'000 / 60 + (number > 60 && number < 67 ? (67 - number) * 1'000'000 / 60 : 0);
      std::this_thread::sleep_for(std::chrono::microseconds(std::max<int64_t>(0, due - nowMicroseconds())));
      show(source, number);
      shown = number;
    }
  });
  Configuration film = showing(source, 1);
  film.layers[0].everyPicture = true;
  core.start(film);
  core.accept(1, 0);
  waitUntil([&] { return shown > 67 + 45; });
  const uint32_t behind = shown - colourOf(FrameReader(core.committedHandle()).newest());
  running = false;
  producer.join();
  return behind;
}

/** On a busy machine the source may just have been held up again. */
void aHiccupIsMadeUpFor() {
  int attempts = 1;
  while (lagAfterHiccup() > 3) CHECK(++attempts <= 20);
}

void aChangedOverlayNeverDisturbsATransition() {
  FrameProvider dark, light, overlay;
  show(dark, 0x000000);
  show(light, 0xc8c8c8);
  ProgramCore core;
  core.start(showing(dark, 1));
  core.accept(1, 0);
  waitUntil([&] { return core.hasFrame(); });
  Configuration next = showing(light, 2);
  next.transition = Transition::dissolve;
  next.durationMs = 500;
  core.start(next);
  const uint64_t pixels = reserveStaged(core, 2);
  CHECK(core.acceptTransition(2));
  core.releaseReservation(pixels);

  FrameReader output(core.committedHandle());
  FrameDraft nothing = overlay.begin(kWidth, kHeight);
  for (uint32_t y = 0; y < kHeight; ++y) std::fill_n(reinterpret_cast<uint32_t*>(nothing.row(y)), kWidth, 0);
  overlay.publish(std::move(nothing));
  uint64_t last = 0;
  uint32_t shade = 0;
  for (uint64_t token = 3; core.diagnostics().transitionActive; ++token) {
    next.token = token;
    next.overlay = token % 2 ? overlay.handle() : "";
    core.start(next);
    core.accept(token, 0);
    if (!output.wait(last, 1'000'000)) continue;
    FrameLease frame = output.acquire(last, kMaxHistory);
    last = frame.generation();
    const uint32_t now = colourOf(frame) & 255;
    CHECK(now >= shade && now <= shade + 80);
    shade = now;
  }
  waitUntil([&] { return colourOf(output.newest()) == 0xc8c8c8; });
}

void aRestlessDriver() {
  FrameProvider sources[3];
  for (uint32_t i = 0; i < 3; ++i) show(sources[i], i);
  ProgramCore core;
  std::atomic<bool> running = true;
  std::vector<std::thread> readers;
  for (int i = 0; i < 2; ++i)
    readers.emplace_back([&] {
      FrameReader output(core.committedHandle());
      uint64_t last = 0;
      while (running) {
        if (!output.wait(last, 50'000)) continue;
        FrameLease frame = output.acquire(last, kMaxHistory);
        if (!frame) continue;
        CHECK(frame.generation() > last);
        last = frame.generation();
      }
    });
  std::minstd_rand random(3);
  std::vector<uint64_t> reservations;
  for (uint64_t token = 1; token < 200; ++token) {
    Configuration configuration = showing(sources[random() % 3], token);
    configuration.transaction = token / 3;
    configuration.transition = Transition(random() % 10);
    configuration.durationMs = random() % 60;
    configuration.rate = random() % 2 ? 60 : 30;
    configuration.width += random() % 3 * 16;
    if (random() % 3 == 0) configuration.overlay = sources[random() % 3].handle();
    configuration.liveOverlay = random() % 2;
    core.start(configuration);
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 25));
    if (FrameLease staged = FrameReader(core.stagedHandle()).newest())
      if (const auto kept = core.reserve(token, staged.generation())) reservations.push_back(*kept);
    if (random() % 4 == 0) continue;
    if (!core.acceptTransition(token)) core.accept(token, reservations.empty() ? 0 : reservations.back());
    for (const uint64_t reservation : reservations) core.releaseReservation(reservation);
    reservations.clear();
  }
  running = false;
  for (std::thread& reader : readers) reader.join();
  const ProgramCore::Diagnostics state = core.diagnostics();
  CHECK(state.painted > 50 && state.dropped == 0);
}

}  // namespace

int main() {
  whatIsAcceptedShowsAtOnce();
  aFilmNeverGoesBack();
  everyPictureComesThroughOnce();
  picturesWaitForTheirSound();
  aHiccupIsMadeUpFor();
  aChangedOverlayNeverDisturbsATransition();
  aRestlessDriver();
  std::puts("core: all promises kept");
}
