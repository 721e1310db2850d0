#include "codec.h"

#include <x264.h>

#include <algorithm>
#include <stdexcept>

namespace lyr {
namespace {

class H264Codec : public Codec {
 public:
  H264Codec(x264_t* encoder, const EncoderProfile& profile) : encoder_(encoder), width_(profile.width), height_(profile.height) {}
  ~H264Codec() override { x264_encoder_close(encoder_); }

  std::vector<uint8_t> description() override {
    x264_nal_t* units = nullptr;
    int count = 0;
    x264_encoder_headers(encoder_, &units, &count);
    std::vector<uint8_t> record;
    for (const int kind : {NAL_SPS, NAL_PPS}) {
      const auto unit = std::find_if(units, units + count, [&](const x264_nal_t& one) { return one.i_type == kind; });
      // Four bytes of length stand before each unit.
      const uint8_t* data = unit->p_payload + 4;
      const size_t size = unit->i_payload - 4;
      if (kind == NAL_SPS) record = {1, data[1], data[2], data[3], 0xff, 0xe1};
      else record.push_back(1);
      record.push_back(uint8_t(size >> 8));
      record.push_back(uint8_t(size));
      record.insert(record.end(), data, data + size);
    }
    // The high profile adds its colour format: 4:2:0 with 8 bits.
    if (record[1] == 100) record.insert(record.end(), {0xfd, 0xf8, 0xf8, 0});
    return record;
  }

  std::optional<AccessUnit> encode(const uint8_t* planes, int64_t place, bool key) override {
    x264_picture_t input, output;
    if (planes) {
      x264_picture_init(&input);
      auto* const pixels = const_cast<uint8_t*>(planes);
      input.i_pts = place;
      input.i_type = key ? X264_TYPE_IDR : X264_TYPE_AUTO;
      input.img.i_csp = X264_CSP_I420;
      input.img.i_plane = 3;
      input.img.plane[0] = pixels;
      input.img.plane[1] = pixels + size_t{width_} * height_;
      input.img.plane[2] = input.img.plane[1] + size_t{width_} * height_ / 4;
      input.img.i_stride[0] = int(width_);
      input.img.i_stride[1] = input.img.i_stride[2] = int(width_ / 2);
    } else if (x264_encoder_delayed_frames(encoder_) == 0) {
      return {};
    }
    x264_nal_t* units = nullptr;
    int count = 0;
    const int size = x264_encoder_encode(encoder_, &units, &count, planes ? &input : nullptr, &output);
    if (size < 0) throw std::runtime_error("The H.264 encoder has failed.");
    if (size == 0) return {};
    // All units of a picture lie behind one another.
    return AccessUnit{{units[0].p_payload, units[0].p_payload + size}, output.i_pts, output.b_keyframe != 0};
  }

  void setKilobits(uint32_t kilobits) override {
    x264_param_t settings;
    x264_encoder_parameters(encoder_, &settings);
    settings.rc.i_bitrate = settings.rc.i_vbv_max_bitrate = settings.rc.i_vbv_buffer_size = int(kilobits);
    x264_encoder_reconfig(encoder_, &settings);
  }

 private:
  x264_t* const encoder_;
  const uint32_t width_, height_;
};

}  // namespace

std::unique_ptr<Codec> openH264(const EncoderProfile& profile) {
  x264_param_t settings;
  if (x264_param_default_preset(&settings, "superfast", "zerolatency") < 0) return nullptr;
  settings.i_log_level = X264_LOG_NONE;
  settings.i_threads = codecThreads(profile);
  settings.i_csp = X264_CSP_I420;
  settings.i_width = int(profile.width);
  settings.i_height = int(profile.height);
  settings.i_fps_num = profile.fps;
  settings.i_fps_den = 1;
  // Time stamps count places; some may stay empty.
  settings.b_vfr_input = 1;
  settings.i_timebase_num = 1;
  settings.i_timebase_den = profile.fps;
  settings.i_keyint_max = profile.framesBetweenKeys();
  settings.b_repeat_headers = 0;
  settings.b_annexb = 0;
  settings.rc.i_rc_method = X264_RC_ABR;
  settings.rc.i_bitrate = settings.rc.i_vbv_max_bitrate = settings.rc.i_vbv_buffer_size = int(profile.kilobits);
  settings.vui.i_colorprim = settings.vui.i_transfer = settings.vui.i_colmatrix = 1;
  settings.vui.b_fullrange = 0;
  settings.vui.i_chroma_loc = 1;
  x264_t* const encoder = x264_param_apply_profile(&settings, "high") == 0 ? x264_encoder_open(&settings) : nullptr;
  return encoder ? std::make_unique<H264Codec>(encoder, profile) : nullptr;
}

}  // namespace lyr
