// Frame providers as JavaScript sees them: stills made into providers, and the newest picture of any provider on loan.
#include <fcntl.h>
#include <png.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "node/background.h"
#include "node/texture.h"
#include "picture/kernels.h"
#include "picture/painting.h"

using namespace lyr;

namespace {

constexpr uint32_t kLargestSide = 16384;
/** JavaScript reads for everybody there, encoders and pages too: these are all the pictures that may be on their way. */
constexpr unsigned kLimit = 11;

/** Followed providers. One that nobody asks for any more is let go, since a reader keeps a closed provider's memory alive. */
class Readers {
 public:
  FrameReader& of(const std::string& handle) {
    const int64_t now = nowMicroseconds();
    if (now > nextLook_) {
      std::erase_if(readers_, [&](const auto& entry) {
        // Whoever forgets to let go is remembered for it.
        return now - entry.second.asked > 1'000'000 && !entry.second.reader.holdsAny();
      });
      nextLook_ = now + 500'000;
    }
    auto [entry, added] = readers_.try_emplace(handle);
    if (added) {
      try {
        entry->second.reader = FrameReader(handle, kLimit);
      } catch (...) {
        readers_.erase(entry);
        throw;
      }
    }
    entry->second.asked = now;
    return entry->second.reader;
  }

 private:
  struct Entry {
    FrameReader reader;
    int64_t asked = 0;
  };
  std::unordered_map<std::string, Entry> readers_;
  int64_t nextLook_ = 0;
};

thread_local Readers readers;

std::string handleFrom(const Napi::Value& value) {
  if (!value.IsString()) throw Napi::TypeError::New(value.Env(), "Not a frame provider handle");
  return value.As<Napi::String>();
}

Napi::Value acquireFrameProviderSharedTexture(const Napi::CallbackInfo& info) {
  const uint64_t after = info[1].IsNumber() ? wholeNumber(info[1], 0, int64_t{1} << 53, "lastGeneration") : 0;
  // Who names the last generation wants the pictures after it one by one; who does not wants the newest.
  FrameLease picture = readers.of(handleFrom(info[0])).acquire(after, after ? kMaxHistory : 0);
  return picture ? Napi::Value(textureOf(info.Env(), std::move(picture))) : info.Env().Null();
}

Napi::Value acquireFrameProviderSharedTextureAt(const Napi::CallbackInfo& info) {
  const int64_t time = std::llround(info[1].ToNumber().DoubleValue());
  FrameLease picture = readers.of(handleFrom(info[0])).at(time);
  return picture ? Napi::Value(textureOf(info.Env(), std::move(picture))) : info.Env().Null();
}

Napi::Value getFrameProviderIOSurfaceFrame(const Napi::CallbackInfo& info) {
  Napi::Object result = Napi::Object::New(info.Env());
  result.Set("ok", bool(readers.of(handleFrom(info[0])).newest()));
  return result;
}

/** Straight RGBA to the premultiplied BGRA of every other picture here. Answers whether all of it is opaque. */
bool copyRow(const uint32_t* from, uint32_t* to, uint32_t width) {
  uint32_t alpha = 0xff000000;
  for (uint32_t x = 0; x < width; ++x) {
    const uint32_t pixel = from[x];
    alpha &= pixel;
    to[x] = (pixel & 0xff00ff00) | (pixel & 0xff) << 16 | (pixel >> 16 & 0xff);
  }
  const bool opaque = alpha == 0xff000000;
  if (!opaque) kernels().premultiply(to, width);
  return opaque;
}

/** A provider of one picture, which `fill` writes and calls opaque or not. It is halved here, once for all who show it smaller. */
std::unique_ptr<FrameProvider> stillOf(uint32_t width, uint32_t height, const std::function<bool(FrameDraft&)>& fill) {
  auto provider = std::make_unique<FrameProvider>(2, History{1, 1});
  FrameDraft draft = provider->begin(width, height, usefulHalves(width, height));
  if (!draft) throw CodedError("FRAME_POOL_MEMORY_FULL");
  const bool opaque = fill(draft);
  writeHalves({draft.pixels(), draft.stride(), width, height, opaque, draft.halves()});
  provider->publish(std::move(draft), {.opaque = opaque});
  return provider;
}

std::unique_ptr<FrameProvider> stillOfPixels(const uint8_t* pixels, uint32_t width, uint32_t height) {
  return stillOf(width, height, [&](FrameDraft& draft) {
    bool opaque = true;
    for (uint32_t y = 0; y < height; ++y)
      opaque &= copyRow(reinterpret_cast<const uint32_t*>(pixels) + size_t{width} * y, reinterpret_cast<uint32_t*>(draft.row(y)),
                        width);
    return opaque;
  });
}

std::unique_ptr<FrameProvider> stillOfPng(const std::string& png, uint32_t width, uint32_t height) {
  png_image header{};
  header.version = PNG_IMAGE_VERSION;
  const std::unique_ptr<png_image, decltype(&png_image_free)> freed(&header, png_image_free);
  std::vector<uint32_t> pixels;
  bool read = png_image_begin_read_from_memory(&header, png.data(), png.size()) && header.width <= kLargestSide &&
              header.height <= kLargestSide;
  if (read) {
    header.format = PNG_FORMAT_BGRA;
    pixels.resize(size_t{header.width} * header.height);
    read = png_image_finish_read(&header, nullptr, pixels.data(), 0, nullptr);
  }
  if (!read) throw std::runtime_error(std::string("The PNG picture can't be read: ") + header.message);
  kernels().premultiply(pixels.data(), pixels.size());
  const bool opaque = std::ranges::all_of(pixels, [](uint32_t pixel) { return pixel >> 24 == 255; });
  const Image image{reinterpret_cast<const uint8_t*>(pixels.data()), size_t{header.width} * 4, header.width, header.height, opaque};
  return stillOf(width, height, [&](FrameDraft& draft) {
    HalvedCopies copies;
    const Painting painting(image, 1, copies, {.fit = Fit::stretch}, false, width, height);
    for (uint32_t y = 0; y < height; ++y) {
      auto* row = reinterpret_cast<uint32_t*>(draft.row(y));
      std::fill_n(row, width, 0);
      painting.paint(y, row);
    }
    return opaque;
  });
}

/** Raw pixels that another process has left in a file. */
class PixelFile {
 public:
  PixelFile(const std::string& path, size_t size) : size_(size) {
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) throw std::runtime_error("The pixels of a picture are missing");
    struct stat status {};
    const bool isWhole = fstat(file, &status) == 0 && size_t(status.st_size) >= size;
    memory_ = isWhole ? mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0) : MAP_FAILED;
    close(file);
    if (memory_ == MAP_FAILED) throw std::runtime_error("The pixels of a picture can't be read");
  }
  ~PixelFile() { munmap(memory_, size_); }
  PixelFile(const PixelFile&) = delete;
  PixelFile& operator=(const PixelFile&) = delete;

  const uint8_t* pixels() const { return static_cast<const uint8_t*>(memory_); }

 private:
  void* memory_;
  size_t size_;
};

std::string bytesFrom(const Napi::Value& value) {
  if (!value.IsTypedArray()) throw Napi::TypeError::New(value.Env(), "The picture is missing");
  const auto bytes = value.As<Napi::Uint8Array>();
  return {reinterpret_cast<const char*>(bytes.Data()), bytes.ByteLength()};
}

/**
 * Its handle has no end that could be noticed, so such a still stays for the life of the process, and the same still at the
 * same size is made only once.
 */
Napi::Value createStaticImageFrameProvider(const Napi::CallbackInfo& info) {
  static std::mutex lock;
  static auto* stills = new std::map<std::tuple<std::string, uint32_t, uint32_t>, std::unique_ptr<FrameProvider>>();

  const std::string png = bytesFrom(info[0]);
  const auto width = uint32_t(wholeNumber(info[1], 1, kLargestSide, "width"));
  const auto height = uint32_t(wholeNumber(info[2], 1, kLargestSide, "height"));
  std::lock_guard guard(lock);
  std::unique_ptr<FrameProvider>& provider = (*stills)[{png, width, height}];
  if (!provider) provider = stillOfPng(png, width, height);
  return Napi::String::New(info.Env(), provider->handle());
}

/** A provider that always shows one picture, until it is released. */
Napi::Value createStill(const Napi::CallbackInfo& info) {
  if (!info[0].IsObject()) throw Napi::TypeError::New(info.Env(), "The picture is missing");
  const Napi::Object picture = info[0].As<Napi::Object>();
  const auto width = uint32_t(wholeNumber(picture.Get("width"), 1, kLargestSide, "width"));
  const auto height = uint32_t(wholeNumber(picture.Get("height"), 1, kLargestSide, "height"));
  const size_t size = size_t{width} * height * 4;
  std::function<std::unique_ptr<FrameProvider>()> make;
  if (const Napi::Value path = picture.Get("path"); path.IsString()) {
    make = [=, path = std::string(path.As<Napi::String>())] {
      return stillOfPixels(PixelFile(path, size).pixels(), width, height);
    };
  } else if (picture.Has("png")) {
    make = [=, png = bytesFrom(picture.Get("png"))] { return stillOfPng(png, width, height); };
  } else {
    std::string pixels = bytesFrom(picture.Get("pixels"));
    if (pixels.size() < size) throw Napi::TypeError::New(info.Env(), "The picture has fewer pixels than its size says");
    make = [=, pixels = std::move(pixels)] {
      return stillOfPixels(reinterpret_cast<const uint8_t*>(pixels.data()), width, height);
    };
  }
  return patiently(info.Env(), [make = std::move(make)]() -> Answer {
    return [provider = std::shared_ptr<FrameProvider>(make())](Napi::Env env) {
      const auto held = std::make_shared<std::shared_ptr<FrameProvider>>(provider);
      Napi::Object still = Napi::Object::New(env);
      still.Set("handle", provider->handle());
      still.Set("release", Napi::Function::New(env, [held](const Napi::CallbackInfo&) { held->reset(); }));
      return still;
    };
  });
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("createStill", Napi::Function::New(env, createStill));
  exports.Set("createStaticImageFrameProvider", Napi::Function::New(env, createStaticImageFrameProvider));
  exports.Set("acquireFrameProviderSharedTexture", Napi::Function::New(env, acquireFrameProviderSharedTexture));
  exports.Set("acquireFrameProviderSharedTextureAt", Napi::Function::New(env, acquireFrameProviderSharedTextureAt));
  exports.Set("getFrameProviderIOSurfaceFrame", Napi::Function::New(env, getFrameProviderIOSurfaceFrame));
  return exports;
}

}  // namespace

NODE_API_MODULE(tq_mpv_output_view, init)
