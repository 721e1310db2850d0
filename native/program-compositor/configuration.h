#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "picture/area.h"
#include "picture/transition.h"

namespace lyr {

/** A picture, or a composition that others lie in. */
struct Layer {
  /** Names it from one configuration to the next. */
  std::string id;
  /** Empty: a composition. */
  std::string provider;
  /** The composition that it lies in, which stands before it in the list; -1: the whole canvas. */
  int within = -1;
  Box box;
  Placement placement;
  /** What shows in a composition where nothing lies. */
  uint32_t canvas = 0xff000000;
  double opacity = 1;
  /** Every picture of the source is shown, in order, as long as its rate is ours. */
  bool everyPicture = false;
  /** Microseconds by which each picture is shown later than it could be: its sound takes longer. */
  int64_t delay = 0;
};

/** What a program picture is made of. */
struct Configuration {
  /** The lowest first. */
  std::vector<Layer> layers;
  /** Laid over everything, never part of a transition. Empty: none. */
  std::string overlay;
  uint32_t width = 1920;
  uint32_t height = 1080;
  unsigned rate = 60;
  /** Names this configuration: every frame of the output carries the token of what it shows. */
  uint64_t token = 0;
  /** Configurations of one transaction show the same thing: a change among them never disturbs a running transition. */
  uint64_t transaction = 0;
  Transition transition = Transition::cut;
  double durationMs = 0;
  /** The overlay moves. Otherwise it stays as it was when this configuration was made. */
  bool liveOverlay = false;

  bool isTimed() const { return transition != Transition::cut && durationMs > 0; }
};

}  // namespace lyr
