// The media clock and the wall clock, read at one instant.
#include <napi.h>

#include "pool/clock.h"

namespace {

Napi::Value sample(const Napi::CallbackInfo& info) {
  // The wall clock lies between two looks at the media clock. An interruption there would part them, so the closest counts.
  int64_t tick = 0, wall = 0, distance = INT64_MAX;
  for (int attempt = 0; attempt < 5 && distance > 1; ++attempt) {
    const int64_t before = lyr::nowMicroseconds();
    const int64_t between = lyr::nowMicroseconds(CLOCK_REALTIME);
    const int64_t after = lyr::nowMicroseconds();
    if (after - before >= distance) continue;
    distance = after - before;
    tick = before + distance / 2;
    wall = between;
  }
  Napi::Object record = Napi::Object::New(info.Env());
  record.Set("tickUs", double(tick));
  record.Set("wallUs", double(wall));
  return record;
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("sample", Napi::Function::New(env, sample));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_output_clock, init)
