#include "codec.h"

#include <x265.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <utility>

namespace lyr {
namespace {

struct Parameters {
  x265_param* const all = x265_param_alloc();
  ~Parameters() { x265_param_free(all); }
};

/** A unit's bytes as they were before the encoder kept start codes out of them. */
std::vector<uint8_t> withoutGuards(const uint8_t* data, size_t size) {
  std::vector<uint8_t> plain;
  for (size_t i = 0; i < size; ++i)
    if (i < 2 || data[i] != 3 || data[i - 1] != 0 || data[i - 2] != 0) plain.push_back(data[i]);
  return plain;
}

class HevcCodec : public Codec {
 public:
  HevcCodec(x265_encoder* encoder, std::unique_ptr<Parameters> parameters, const EncoderProfile& profile)
      : encoder_(encoder), parameters_(std::move(parameters)), width_(profile.width), height_(profile.height) {}
  ~HevcCodec() override { x265_encoder_close(encoder_); }

  std::vector<uint8_t> description() override {
    x265_nal* units = nullptr;
    uint32_t count = 0;
    x265_encoder_headers(encoder_, &units, &count);
    std::vector<uint8_t> record = {1}, sets;
    for (const uint32_t kind : {NAL_UNIT_VPS, NAL_UNIT_SPS, NAL_UNIT_PPS}) {
      const auto unit = std::find_if(units, units + count, [&](const x265_nal& one) { return one.type == kind; });
      // Four bytes of length stand before each unit.
      const uint8_t* data = unit->payload + 4;
      const size_t size = unit->sizeBytes - 4;
      sets.insert(sets.end(), {uint8_t(0x80 | kind), 0, 1, uint8_t(size >> 8), uint8_t(size)});
      sets.insert(sets.end(), data, data + size);
      if (kind != NAL_UNIT_SPS) continue;
      // Profile and level: twelve bytes behind the unit's own two and one more.
      const std::vector<uint8_t> plain = withoutGuards(data, size);
      record.insert(record.end(), plain.begin() + 3, plain.begin() + 15);
    }
    // One picture after the other, 4:2:0 with 8 bits, lengths of four bytes, three kinds of parameter sets.
    record.insert(record.end(), {0xf0, 0, 0xfc, 0xfd, 0xf8, 0xf8, 0, 0, 0x0f, 3});
    record.insert(record.end(), sets.begin(), sets.end());
    return record;
  }

  std::optional<AccessUnit> encode(const uint8_t* planes, int64_t place, bool key) override {
    x265_picture input, output;
    x265_picture_init(parameters_->all, &input);
    if (planes) {
      auto* const pixels = const_cast<uint8_t*>(planes);
      input.pts = place;
      input.sliceType = key ? X265_TYPE_IDR : X265_TYPE_AUTO;
      input.planes[0] = pixels;
      input.planes[1] = pixels + size_t{width_} * height_;
      input.planes[2] = pixels + size_t{width_} * height_ * 5 / 4;
      input.stride[0] = int(width_);
      input.stride[1] = input.stride[2] = int(width_ / 2);
    }
    x265_nal* units = nullptr;
    uint32_t count = 0;
    const int pictures = x265_encoder_encode(encoder_, &units, &count, planes ? &input : nullptr, &output);
    if (pictures < 0) throw std::runtime_error("The HEVC encoder has failed.");
    if (pictures == 0) return {};
    AccessUnit unit{{}, output.pts, output.sliceType == X265_TYPE_IDR};
    for (uint32_t i = 0; i < count; ++i) unit.bytes.insert(unit.bytes.end(), units[i].payload, units[i].payload + units[i].sizeBytes);
    return unit;
  }

 private:
  x265_encoder* const encoder_;
  const std::unique_ptr<Parameters> parameters_;
  const uint32_t width_, height_;
};

}  // namespace

std::unique_ptr<Codec> openHevc(const EncoderProfile& profile) {
  auto parameters = std::make_unique<Parameters>();
  x265_param& settings = *parameters->all;
  if (x265_param_default_preset(&settings, "ultrafast", "zerolatency") < 0) return nullptr;
  settings.logLevel = X265_LOG_NONE;
  x265_param_parse(&settings, "pools", std::to_string(codecThreads(profile)).c_str());
  settings.internalCsp = X265_CSP_I420;
  settings.sourceWidth = int(profile.width);
  settings.sourceHeight = int(profile.height);
  settings.fpsNum = profile.fps;
  settings.fpsDenom = 1;
  settings.keyframeMax = profile.framesBetweenKeys();
  settings.bOpenGOP = 0;
  settings.bRepeatHeaders = 0;
  settings.bAnnexB = 0;
  settings.bEmitInfoSEI = 0;
  settings.rc.rateControlMode = X265_RC_ABR;
  settings.rc.bitrate = settings.rc.vbvMaxBitrate = settings.rc.vbvBufferSize = int(profile.kilobits);
  settings.vui.bEnableVideoSignalTypePresentFlag = settings.vui.bEnableColorDescriptionPresentFlag = 1;
  settings.vui.colorPrimaries = settings.vui.transferCharacteristics = settings.vui.matrixCoeffs = 1;
  x265_encoder* const encoder = x265_encoder_open(&settings);
  return encoder ? std::make_unique<HevcCodec>(encoder, std::move(parameters), profile) : nullptr;
}

}  // namespace lyr
