// Pictures on their way into pages and out of them.
#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "exchange.h"
#include "node/background.h"
#include "node/placement.h"
#include "node/texture.h"
#include "node/way-back.h"
#include "page-surface.h"
#include "painted-page.h"
#include "picture/kernels.h"

using namespace lyr;

namespace {

unsigned rateOf(const Napi::Value& value) { return unsigned(wholeNumber(value, 1, 240, "framesPerSecond")); }

Napi::Value closer(Napi::Env env, const std::function<void()>& close) {
  return Napi::Function::New(env, [close](const Napi::CallbackInfo&) { close(); });
}

Napi::Value openPaintedPage(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  const auto page = std::make_shared<std::unique_ptr<PaintedPage>>(
      new PaintedPage(info[0].ToString(), rateOf(info[1]), info[2].ToBoolean(), info[3].ToBoolean()));
  Napi::Object result = Napi::Object::New(env);
  result.Set("handle", (*page)->handle());
  result.Set("setFrameRate", Napi::Function::New(env, [page](const Napi::CallbackInfo& call) {
               if (*page) (*page)->setFrameRate(rateOf(call[0]));
             }));
  result.Set("close", closer(env, [page] { page->reset(); }));
  return result;
}

Napi::Value openSurface(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  std::function<void()> stirred = [] {};
  if (info[1].IsFunction()) {
    const auto back = std::make_shared<WayBack>(env, info[1].As<Napi::Function>(), "page surface");
    back->unref(env);
    stirred = [back] { back->call([](Napi::Env, Napi::Function callback) { callback.Call({}); }); };
  }
  const auto surface = std::make_shared<std::unique_ptr<PageSurface>>(new PageSurface(info[0].ToString(), std::move(stirred)));
  Napi::Object result = Napi::Object::New(env);
  result.Set("show", Napi::Function::New(env, [surface](const Napi::CallbackInfo& call) {
               if (!*surface) return;
               const Napi::Object wish = call[1].ToObject();
               (*surface)->show(call[0].ToString(), {.width = uint32_t(wholeNumber(wish.Get("width"), 0, 16384, "width")),
                                                     .height = uint32_t(wholeNumber(wish.Get("height"), 0, 16384, "height")),
                                                     .ownSize = wish.Get("ownSize").ToBoolean(),
                                                     .placement = placementOf(wish.Get("transform")),
                                                     .framesPerSecond = rateOf(wish.Get("framesPerSecond"))});
             }));
  result.Set("painted", Napi::Function::New(env, [surface](const Napi::CallbackInfo& call) {
               return Napi::Number::New(call.Env(), *surface ? double((*surface)->painted()) : 0);
             }));
  result.Set("close", closer(env, [surface] { surface->reset(); }));
  return result;
}

/** Single pictures for a page that is told the number of each. */
struct Delivery {
  explicit Delivery(const std::string& path) : exchange(path) {}

  uint32_t write(const Region& picture, bool topDown, bool half) {
    Exchange::Header header;
    const size_t row = size_t{picture.width} * 4;
    const uint32_t number = ++last;
    bool written = exchange.read(header);
    const auto source = [&](uint32_t y) { return picture.row(topDown ? y : picture.height - 1 - y); };
    if (half) {
      const uint32_t width = picture.width / 2, height = picture.height / 2;
      smaller.resize(size_t{width} * height);
      for (uint32_t y = 0; y < height; ++y)
        kernels().halve(&smaller[size_t{width} * y], reinterpret_cast<const uint32_t*>(source(2 * y)),
                        reinterpret_cast<const uint32_t*>(source(2 * y + 1)), width);
      for (uint32_t& pixel : smaller) pixel |= 0xff000000;
      written = written && exchange.writePixels(number, header, 0, smaller.data(), smaller.size() * 4);
    } else if (picture.frame.opaque() && topDown && row == picture.frame.stride()) {
      written = written && exchange.writePixels(number, header, 0, source(0), row * picture.height);
    } else {
      // A page would let its own colours shine through, whatever it is told of the picture's alpha.
      std::vector<uint32_t> line(picture.width);
      for (uint32_t y = 0; written && y < picture.height; ++y) {
        std::transform(reinterpret_cast<const uint32_t*>(source(y)), reinterpret_cast<const uint32_t*>(source(y)) + picture.width,
                       line.begin(), [](uint32_t pixel) { return pixel | 0xff000000; });
        written = exchange.writePixels(number, header, row * y, line.data(), row);
      }
    }
    if (!written) throw CodedError("PAGE_FRAMES_NO_ROOM");
    return number;
  }

  Exchange exchange;
  std::atomic<uint32_t> last{0};
  /** The last halved picture. Its sender writes one after the other. */
  std::vector<uint32_t> smaller;
};

Napi::Value openDelivery(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  const auto delivery = std::make_shared<Delivery>(info[0].ToString());
  Napi::Object result = Napi::Object::New(env);
  result.Set("write", Napi::Function::New(env, [delivery](const Napi::CallbackInfo& call) -> Napi::Value {
               return promised(call.Env(), [&]() -> Napi::Value {
                 const auto picture = std::make_shared<Region>(regionOf(call[0]));
                 const bool topDown = call[1].IsUndefined() || call[1].ToBoolean();
                 const bool half = call[2].ToBoolean();
                 return inBackground(call.Env(), [delivery, picture, topDown, half] {
                   const uint32_t number = delivery->write(*picture, topDown, half);
                   return [number](Napi::Env env) { return Napi::Number::New(env, number); };
                 });
               });
             }));
  return result;
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("openPaintedPage", Napi::Function::New(env, openPaintedPage));
  exports.Set("openSurface", Napi::Function::New(env, openSurface));
  exports.Set("openDelivery", Napi::Function::New(env, openDelivery));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_page_frames, init)
