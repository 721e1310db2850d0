// Windows that show the program on an X screen, as JavaScript sees them.
#include <memory>

#include "node/background.h"
#include "node/placement.h"
#include "node/texture.h"
#include "screen-window.h"

using namespace lyr;

namespace {

Napi::Value openScreenWindow(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  std::shared_ptr<std::unique_ptr<ScreenWindow>> window;
  try {
    window = std::make_shared<std::unique_ptr<ScreenWindow>>(new ScreenWindow(info[0].ToString()));
  } catch (const std::exception& error) {
    throw Napi::Error::New(env, error.what());
  }
  Napi::Object result = Napi::Object::New(env);
  result.Set("place", Napi::Function::New(env, [window](const Napi::CallbackInfo& call) {
               if (!*window) return;
               const Napi::Object place = call[0].ToObject();
               const auto side = [&](const char* name) { return uint32_t(wholeNumber(place.Get(name), 0, 16384, name)); };
               const auto corner = [&](const char* name) { return int32_t(wholeNumber(place.Get(name), -32768, 32767, name)); };
               (*window)->place({corner("x"), corner("y"), side("width"), side("height")});
             }));
  result.Set("show", Napi::Function::New(env, [window](const Napi::CallbackInfo& call) {
               if (!*window) return;
               const Napi::Object view = call[1].ToObject();
               (*window)->show(call[0].IsString() ? std::string(call[0].As<Napi::String>()) : std::string(),
                               placementOf(view.Get("transform")),
                               unsigned(wholeNumber(view.Get("framesPerSecond"), 1, 240, "framesPerSecond")));
             }));
  result.Set("figures", Napi::Function::New(env, [window](const Napi::CallbackInfo& call) {
               Napi::Object figures = Napi::Object::New(call.Env());
               const ScreenWindow::Figures now = *window ? (*window)->figures() : ScreenWindow::Figures{0, 0, 0, true};
               figures.Set("shown", double(now.shown));
               figures.Set("shownAt", double(now.shownAt));
               figures.Set("delay", double(now.delay));
               figures.Set("lost", now.lost);
               return figures;
             }));
  result.Set("close", Napi::Function::New(env, [window](const Napi::CallbackInfo&) { window->reset(); }));
  return result;
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("openScreenWindow", Napi::Function::New(env, openScreenWindow));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_program_window, init)
