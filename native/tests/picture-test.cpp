// The pixel loops: the vector code and the portable one agree, and no geometry ever leads out of a picture.
#include <cstdio>
#include <random>
#include <vector>

#include "check.h"
#include "picture/kernels.h"
#include "picture/transition.h"

using namespace lyr;

namespace {

std::minstd_rand random_(11);
double between(double low, double high) { return low + (high - low) * random_() / double(std::minstd_rand::max()); }

std::vector<uint32_t> noise(size_t count) {
  std::vector<uint32_t> pixels(count);
  for (uint32_t& pixel : pixels) pixel = random_() << 8 ^ random_();
  return pixels;
}

void vectorCodeAgreesWithThePortable() {
  const Kernels& fast = kernels();
  const size_t width = 203;
  std::vector<uint32_t> a = noise(2 * width), b = noise(2 * width);
  plain::table.premultiply(b.data(), b.size());
  const auto agree = [&](auto loop) {
    std::vector<uint32_t> expected = a, actual = a;
    loop(plain::table, expected.data());
    loop(fast, actual.data());
    CHECK(expected == actual);
  };
  for (unsigned weight : {0u, 1u, 100u, 255u, 256u}) {
    agree([&](const Kernels& kernel, uint32_t* row) { kernel.mix(row, a.data(), b.data(), width, weight); });
    agree([&](const Kernels& kernel, uint32_t* row) { kernel.dim(row, b.data(), width, weight); });
  }
  const auto* bytes = reinterpret_cast<const uint8_t*>(b.data());
  const Fixed step = Fixed(0.83 * kOnePixel);
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.over(row, b.data(), width); });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.premultiply(row, width); });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.swap(row, b.data(), width); });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.luma(reinterpret_cast<uint8_t*>(row), a.data(), width); });
  agree([&](const Kernels& kernel, uint32_t* row) {
    auto* blue = reinterpret_cast<uint8_t*>(row);
    kernel.chroma(blue, blue + width, a.data(), a.data() + width, width / 2);
  });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.halve(row, a.data(), a.data() + width, width / 2); });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.stretch(row, width, b.data(), step / 3, step); });
  agree([&](const Kernels& kernel, uint32_t* row) { kernel.sample(row, width, bytes, width * 4, step / 3, step / 2, step, 0); });
}

void noGeometryLeadsOutOfThePicture() {
  for (int round = 0; round < 3000; ++round) {
    // Exactly as much memory as the picture needs, so that a step too far is noticed.
    const uint32_t width = 1 + random_() % 90, height = 1 + random_() % 60;
    const std::vector<uint32_t> pixels = noise(size_t{width} * height);
    const Image image{reinterpret_cast<const uint8_t*>(pixels.data()), size_t{width} * 4, width, height, random_() % 2 == 0};
    Placement placement{.fit = Fit(random_() % 3)};
    if (random_() % 2) placement.cropLeft = between(0, 100), placement.cropTop = between(0, 60);
    if (random_() % 2) placement.scale = between(-20, 400), placement.stretchX = between(0, 300);
    if (random_() % 2) placement.offsetX = between(-150, 150), placement.offsetY = between(-50, 50);
    if (random_() % 2) placement.rotate = random_() % 2 ? between(-360, 360) : 90.0 * (random_() % 5);
    // Settings come from files, and any number is a number.
    if (random_() % 4 == 0) {
      double* const fields[] = {&placement.scale, &placement.stretchY, &placement.offsetX, &placement.offsetY, &placement.rotate};
      const double wild[] = {0, 1e-300, 1e-9, -1e-4, 1e7, 1e12, 1e19, -1e300};
      *fields[random_() % 5] = wild[random_() % 8];
      if (random_() % 2) *fields[random_() % 5] = wild[random_() % 8];
    }

    const uint32_t canvasWidth = 1 + random_() % 120, canvasHeight = 1 + random_() % 80;
    const Transition transition = Transition(random_() % 10);
    const double progress = between(0, 1);
    HalvedCopies copies, otherCopies;
    Canvas after(canvasWidth, canvasHeight, zoomAt(transition, progress)), before(canvasWidth, canvasHeight);
    before.lay(Painting(image, 1, otherCopies, {}, before.area()));
    after.lay(Painting(image, 1, copies, placement, after.area()));
    const Plate plate(image, 1, canvasWidth, canvasHeight);
    std::vector<uint32_t> canvas(size_t{canvasWidth} * canvasHeight);
    paintScene({&after, &before, transition, progress, nullptr, &plate}, reinterpret_cast<uint8_t*>(canvas.data()),
               size_t{canvasWidth} * 4, canvasWidth, canvasHeight);
  }
}

}  // namespace

int main() {
  vectorCodeAgreesWithThePortable();
  noGeometryLeadsOutOfThePicture();
  std::printf("picture, %s code: all promises kept\n", kernels().name);
}
