#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "canvas.h"
#include "plate.h"

namespace lyr {

enum class Transition { cut, dissolve, fadeBlack, wipeLeft, wipeRight, wipeUp, wipeDown, iris, blinds, zoom };

/** "cut", "dissolve", "fade-black", ... as commands and settings name them. */
std::optional<Transition> transitionNamed(std::string_view name);

/** Size of the new picture when a zoom has come so far; 1 for every other transition. */
double zoomAt(Transition transition, double progress);

/** What one frame shows. `before` is only looked at while a transition runs. */
struct Scene {
  const Canvas* picture = nullptr;
  const Canvas* before = nullptr;
  Transition transition = Transition::cut;
  /** 0 to 1 */
  double progress = 1;
  /** Laid over all of it: a moving picture or a still one. */
  const Painting* overlay = nullptr;
  const Plate* plate = nullptr;
  /** What the target does not show already. */
  Bands wanted = kAllBands;
};

/** Paints a frame, if asked on several threads. The target is opaque afterwards. */
void paintScene(const Scene& scene, uint8_t* target, size_t stride, uint32_t width, uint32_t height, bool together = true);

}  // namespace lyr
