#include "placement.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace lyr {

double numberOf(const Napi::Value& value, double otherwise) {
  if (value.IsUndefined() || value.IsNull()) return otherwise;
  const double number = value.ToNumber().DoubleValue();
  return std::isfinite(number) ? number : otherwise;
}

namespace {

double cropOf(const Napi::Object& settings, const char* name, const char* side) {
  Napi::Value value = settings.Get(name);
  if ((value.IsUndefined() || value.IsNull()) && settings.Get("crop").IsObject())
    value = settings.Get("crop").As<Napi::Object>().Get(side);
  return std::clamp(numberOf(value, 0), 0.0, 100.0);
}

}  // namespace

uint32_t colourOf(const Napi::Value& value) {
  std::string text = value.IsString() ? std::string(value.As<Napi::String>()) : "";
  if (text == "transparent") return 0;
  if (text.size() == 4) text = {'#', text[1], text[1], text[2], text[2], text[3], text[3]};
  if (text.size() == 7) text += "ff";
  if (text.size() != 9 || text[0] != '#' || text.find_first_not_of("0123456789abcdefABCDEF", 1) != std::string::npos)
    return 0xff000000;
  const auto colour = uint32_t(std::stoul(text.substr(1), nullptr, 16));
  const uint32_t alpha = colour & 255;
  const auto channel = [&](int shift) { return ((colour >> shift & 255) * alpha + 127) / 255; };
  return alpha << 24 | channel(24) << 16 | channel(16) << 8 | channel(8);
}

Placement placementOf(const Napi::Value& value) {
  Placement placement;
  if (!value.IsObject()) return placement;
  const Napi::Object settings = value.As<Napi::Object>();
  const std::string fit = settings.Get("fit").IsString() ? std::string(settings.Get("fit").As<Napi::String>()) : "contain";
  placement.fit = fit == "stretch" ? Fit::stretch : fit == "cover" ? Fit::cover : Fit::contain;
  placement.cropTop = cropOf(settings, "cropTop", "top");
  placement.cropRight = cropOf(settings, "cropRight", "right");
  placement.cropBottom = cropOf(settings, "cropBottom", "bottom");
  placement.cropLeft = cropOf(settings, "cropLeft", "left");
  placement.scale = numberOf(settings.Get("scale"), 100);
  placement.stretchX = numberOf(settings.Get("stretchX"), 100);
  placement.stretchY = numberOf(settings.Get("stretchY"), 100);
  placement.offsetX = numberOf(settings.Get("offsetX"), 0);
  placement.offsetY = numberOf(settings.Get("offsetY"), 0);
  placement.rotate = numberOf(settings.Get("rotate"), 0);
  placement.background = colourOf(settings.Get("background"));
  if (settings.Has("compositionWindowScale"))
    placement.window = {numberOf(settings.Get("compositionWindowScale"), 100), numberOf(settings.Get("compositionWindowPanX"), 0),
                        numberOf(settings.Get("compositionWindowPanY"), 0)};
  return placement;
}

}  // namespace lyr
