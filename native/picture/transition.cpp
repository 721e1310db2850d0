#include "transition.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "kernels.h"
#include "pool/team.h"

namespace lyr {
namespace {

constexpr std::array<std::string_view, 10> kNames = {"cut",     "dissolve",  "fade-black", "wipe-left", "wipe-right",
                                                     "wipe-up", "wipe-down", "iris",       "blinds",    "zoom"};
constexpr uint32_t kBlack = 0xff000000;

unsigned weight(double share) { return unsigned(std::lround(std::clamp(share, 0.0, 1.0) * 256)); }

/** Shows `picture` from one place of the row to another; a pixel at the edge shows as much of it as is uncovered. */
void reveal(uint32_t* row, const uint32_t* picture, double from, double to, uint32_t width) {
  from = std::clamp(from, 0.0, double(width));
  to = std::clamp(to, from, double(width));
  const uint32_t first = uint32_t(std::ceil(from)), last = uint32_t(to);
  const auto edge = [&](uint32_t x, double share) {
    if (share > 0) kernels().mix(row + x, row + x, picture + x, 1, weight(share));
  };
  if (first > last) return edge(last, to - from);
  if (first > 0) edge(first - 1, first - from);
  std::memcpy(row + first, picture + first, size_t{last - first} * 4);
  if (last < width) edge(last, to - last);
}

struct Painter {
  const Scene& scene;
  uint32_t width, height;

  const uint32_t* rowOf(const Canvas* picture, uint32_t y, uint32_t* scratch) const {
    if (const uint32_t* ready = picture ? picture->ready(y) : nullptr) return ready;
    if (picture) picture->paint(y, scratch);
    else std::fill_n(scratch, width, kBlack);
    return scratch;
  }

  void change(uint32_t y, uint32_t* row, uint32_t* scratch) const {
    const double progress = scene.progress;
    const uint32_t* before = rowOf(scene.before, y, scratch);
    if (scene.transition == Transition::zoom) {
      std::memcpy(row, before, size_t{width} * 4);
      return scene.picture->paint(y, row);
    }
    const uint32_t* after = rowOf(scene.picture, y, scratch + width);

    /** All of the row changes by the same share. */
    const auto evenly = [&](double share) { kernels().mix(row, before, after, width, weight(share)); };
    const auto uncover = [&](double from, double to) { reveal(row, after, from, to, width); };
    switch (scene.transition) {
      case Transition::cut:
      case Transition::zoom:
        return evenly(1);
      case Transition::dissolve:
        return evenly(progress);
      case Transition::fadeBlack:
        return kernels().dim(row, progress < 0.5 ? before : after, width, weight(std::abs(1 - 2 * progress)));
      case Transition::wipeUp:
        return evenly(height * progress - (height - 1 - y));
      case Transition::wipeDown:
        return evenly(height * progress - y);
      case Transition::wipeLeft:
        std::memcpy(row, before, size_t{width} * 4);
        return uncover(0, width * progress);
      case Transition::wipeRight:
        std::memcpy(row, before, size_t{width} * 4);
        return uncover(width * (1 - progress), width);
      case Transition::blinds:
        std::memcpy(row, before, size_t{width} * 4);
        for (int blind = 0; blind < 10; ++blind) uncover(width * blind / 10.0, width * (blind + progress) / 10);
        return;
      case Transition::iris: {
        std::memcpy(row, before, size_t{width} * 4);
        const double radius = 0.72 * progress, distance = (y + 0.5) / height - 0.5;
        const double half = width * std::sqrt(std::max(0.0, radius * radius - distance * distance));
        return uncover(width / 2.0 - half, width / 2.0 + half);
      }
    }
  }

  void paint(uint32_t y, uint32_t* row, uint32_t* scratch) const {
    if (scene.transition != Transition::cut && scene.progress < 1)
      change(y, row, scratch);
    else if (const uint32_t* ready = rowOf(scene.picture, y, row); ready != row)
      std::memcpy(row, ready, size_t{width} * 4);
    if (scene.overlay) scene.overlay->paint(y, row);
    if (scene.plate) scene.plate->lay(y, row);
  }
};

}  // namespace

std::optional<Transition> transitionNamed(std::string_view name) {
  const auto found = std::find(kNames.begin(), kNames.end(), name);
  if (found == kNames.end()) return std::nullopt;
  return Transition(found - kNames.begin());
}

double zoomAt(Transition transition, double progress) {
  return transition == Transition::zoom && progress < 1 ? 0.18 + 0.82 * progress : 1;
}

void paintScene(const Scene& scene, uint8_t* target, size_t stride, uint32_t width, uint32_t height, bool together) {
  const Painter painter{scene, width, height};
  // Parts of at least half a 1080p picture each: waking a thread for less costs more than it saves.
  const unsigned pixels = width * height / 64 * unsigned(std::popcount(scene.wanted));
  const unsigned parts = together ? std::clamp(pixels / 1'000'000, 1u, 4u) : 1;
  Team::shared().split(parts, [&](unsigned part) {
    thread_local std::vector<uint32_t> scratch;
    scratch.resize(size_t{width} * 2);
    const uint32_t first = uint64_t{height} * part / parts, end = uint64_t{height} * (part + 1) / parts;
    forRows(scene.wanted, height, [&](uint32_t top, uint32_t bottom) {
      for (uint32_t y = std::max(top, first); y < std::min(bottom, end); ++y)
        painter.paint(y, reinterpret_cast<uint32_t*>(target + size_t{y} * stride), scratch.data());
    });
  });
}

}  // namespace lyr
