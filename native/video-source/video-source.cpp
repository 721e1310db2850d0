#include "video-source.h"

#include <malloc.h>
#include <pthread.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <clocale>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "film-output.h"
#include "repeated-input.h"
#include "sound/decoder-sound.h"

namespace lyr {
namespace {

constexpr int64_t kRoomLimit = 500'000;
/** A film that has stood still for so long, or a player without one, gives back what it does not need for that. */
constexpr std::chrono::milliseconds kRestAfter = std::chrono::seconds(2), kForever = std::chrono::hours(1);
constexpr std::chrono::milliseconds kRedrawPause{4};
/** Marks answers about the pause; loads and seeks have numbers from 1. */
constexpr uint64_t kPause = ~uint64_t{0};

constexpr std::pair<const char*, const char*> kOptions[] = {
    {"vo", "libmpv"},
    {"idle", "yes"},
    {"keep-open", "yes"},
    {"hr-seek", "yes"},
    {"hr-seek-framedrop", "no"},
    // The caller's size is the shape of the picture.
    {"keepaspect", "no"},
    // The renderer can't turn pictures and would fall over them: a filter does it.
    {"video-rotate", "no"},
    {"osd-level", "0"},
    {"sid", "no"},
    {"load-scripts", "no"},
    {"load-stats-overlay", "no"},
    {"load-osd-console", "no"},
    {"load-auto-profiles", "no"},
    {"ytdl", "no"},
    // Several videos play at once; noise against banding costs a sixth of all.
    {"zimg-threads", "2"},
    {"zimg-dither", "no"},
    // A picture without sound to follow may come late, but it comes.
    {"framedrop", "no"},
    // How far a decoder may be ahead where it is allowed to.
    {"vd-queue-max-secs", "2"},
    {"vd-queue-max-samples", "120"},
    {"vd-queue-max-bytes", "256MiB"},
    {"sws-fast", "yes"},
};

/** libswscale turns these into pixels in a fifth of the time, as long as it need not scale. */
constexpr std::string_view kPlainFormats[] = {"yuv420p", "yuv422p"};

/** By quarter turns. */
constexpr const char* kTurns[] = {"", "lavfi=[transpose=clock]", "lavfi=[hflip,vflip]", "lavfi=[transpose=cclock]"};

std::string textOf(double seconds) {
  char text[64];
  return {text, std::to_chars(text, text + sizeof text, seconds).ptr};
}

/**
 * What brings a film's pictures upright and into usual light. HDR names absolute light, of which the conversion to pixels would
 * make nearly all white. One of its kinds, HLG, is made to look right on usual displays when it is taken for usual light. With ten
 * bits, no quick conversion leaves out the colours. It is dear for each point: large pictures are shrunk with it.
 */
std::string lookOf(const VideoInput& input, uint32_t width, uint32_t height) {
  const std::string turn = kTurns[input.turns % 4];
  if (!input.hdr) return turn;
  if (input.turns % 2) std::swap(width, height);
  const std::string size = ":w=" + std::to_string(width) + ":h=" + std::to_string(height);
  return "format:fmt=yuv420p10:gamma=hlg:convert=yes" + size + ",format:gamma=bt.1886" + (turn.empty() ? "" : "," + turn);
}

/**
 * The player can only go to where a picture begins, and leaves out the sound up to there: pictures that stand for long are
 * repeated. Copies behind the last one let it stand, too. Each comes a moment late rather than early: else the next round's first
 * picture would still get in before the end, and stay there.
 */
std::string filtersOf(const VideoInput& input, uint32_t width, uint32_t height) {
  const std::string look = lookOf(input, width, height);
  if (input.longestPicture == 0) return look;
  const std::string copies = "tpad=stop_mode=clone:stop_duration=" + textOf(input.longestPicture);
  return (look.empty() ? "" : look + ",") + "lavfi=[" + copies + ",fps=30:round=up,settb=1/90000,setpts=PTS+9]";
}

double secondsOf(const std::string& text) {
  double seconds = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), seconds).ec != std::errc())
    throw std::invalid_argument("VIDEO_POSITION_INVALID");
  return seconds;
}

/** Whether the film's own pictures may have transparent places. */
bool isClear(const mpv_node& parameters) {
  if (parameters.format != MPV_FORMAT_NODE_MAP) return false;
  const mpv_node_list& list = *parameters.u.list;
  return std::any_of(list.keys, list.keys + list.num, [](std::string_view name) { return name == "alpha"; });
}

/**
 * Some films store the whole colour of a place that is half transparent, others the half that remains on black, and none tells
 * which. Both look right when no colour is brighter than its place is opaque.
 */
void layOnBlack(const FrameDraft& draft, const uint32_t width, const uint32_t height) {
  for (uint32_t y = 0; y < height; ++y) {
    uint8_t* pixel = draft.row(y);
    for (uint32_t x = 0; x < width; ++x, pixel += 4) {
      if (pixel[3] == 255) continue;
      for (int colour = 0; colour < 3; ++colour) pixel[colour] = std::min(pixel[colour], pixel[3]);
      pixel[3] = 255;
    }
  }
}

}  // namespace

/** The size of pictures that are stored in a plain format, of others none. */
VideoSource::Size VideoSource::plainSize(const mpv_node& parameters) {
  Size size{0, 0};
  bool plain = false;
  if (parameters.format != MPV_FORMAT_NODE_MAP) return size;
  const mpv_node_list& list = *parameters.u.list;
  for (int i = 0; i < list.num; ++i) {
    const std::string_view name = list.keys[i];
    const mpv_node& value = list.values[i];
    if (name == "w" && value.format == MPV_FORMAT_INT64) size.width = uint32_t(value.u.int64);
    if (name == "h" && value.format == MPV_FORMAT_INT64) size.height = uint32_t(value.u.int64);
    if (name == "pixelformat" && value.format == MPV_FORMAT_STRING) plain = std::ranges::count(kPlainFormats, value.u.string) > 0;
  }
  return plain ? size : Size{0, 0};
}

VideoSource::VideoSource() {
  // libmpv writes and reads numbers with a point and refuses to start where they have a comma.
  std::setlocale(LC_NUMERIC, "C");
  const auto soundOptions = openFilmOutput();
  player_ = mpv_create();
  if (!player_) throw std::runtime_error("VIDEO_PLAYER_UNAVAILABLE");
  for (const auto& [name, value] : kOptions) mpv_set_option_string(player_, name, value);
  for (const auto& [name, value] : soundOptions) mpv_set_option_string(player_, name, value);
  char software[] = MPV_RENDER_API_TYPE_SW;
  mpv_render_param kind[] = {{MPV_RENDER_PARAM_API_TYPE, software}, {}};
  if (mpv_initialize(player_) < 0 || mpv_render_context_create(&renderer_, player_, kind) < 0) {
    mpv_terminate_destroy(player_);
    throw std::runtime_error("VIDEO_PLAYER_UNAVAILABLE");
  }
  for (const char* name : {"pause", "eof-reached", "idle-active"}) mpv_observe_property(player_, 0, name, MPV_FORMAT_FLAG);
  for (const char* name : {"time-pos", "duration", "estimated-vf-fps"})
    mpv_observe_property(player_, 0, name, MPV_FORMAT_DOUBLE);
  mpv_observe_property(player_, 0, "audio-params/samplerate", MPV_FORMAT_INT64);
  mpv_observe_property(player_, 0, "current-ao", MPV_FORMAT_STRING);
  mpv_observe_property(player_, 0, "video-out-params", MPV_FORMAT_NODE);
  const auto wakeUp = [](void* source) { static_cast<VideoSource*>(source)->wake(); };
  mpv_set_wakeup_callback(player_, wakeUp, this);
  mpv_render_context_set_update_callback(renderer_, wakeUp, this);
  thread_ = std::thread([this] { work(); });
  pthread_setname_np(thread_.native_handle(), "video source");
}

VideoSource::~VideoSource() {
  closing_ = true;
  wake();
  thread_.join();
  mpv_render_context_free(renderer_);
  mpv_terminate_destroy(player_);
}

void VideoSource::load(const VideoInput& input) {
  const auto repeated = readRepeatedInput(input.address);
  const std::string address = repeated ? repeated->address : input.address;
  const bool endless = repeated && input.end == std::numeric_limits<double>::infinity();
  // Before each round of a part its decoder has to go through all pictures since the last whole one: it needs a lead for that.
  const bool ahead = repeated && repeated->isPart;
  const std::pair<const char*, std::string> options[] = {
      {"start", input.start > 0 ? textOf(input.start) : "none"},
      // Named in any case: what was set during the last video must not stay.
      {"end", input.end < std::numeric_limits<double>::infinity() ? textOf(input.end) : "none"},
      {"loop-file", endless ? "inf" : "no"},
      {"aid", input.silent ? "no" : "auto"},
      {"vf", filtersOf(input, input.width, input.height)},
      // Where the sound ends before the pictures, the next round would follow it at once, and the pictures would hurry after it.
      {"af", repeated ? "lavfi=[aresample=async=1:min_hard_comp=0.05]" : ""},
      // A slow disk or a share may owe its answer for seconds. Endless rounds are read as they come: their end may still move. The
      // player's own limit in bytes stays: films of little compression bring the first sound after a hundred megabytes of pictures.
      {"demuxer-readahead-secs", endless ? "1" : "10"},
      {"vd-queue-enable", ahead ? "yes" : "no"},
      // Two threads decode 60 large pictures a second.
      {"vd-lavc-threads", ahead ? "4" : "2"},
  };
  constexpr size_t count = std::size(options);
  char* names[count];
  mpv_node values[count];
  for (size_t i = 0; i < count; ++i) {
    names[i] = const_cast<char*>(options[i].first);
    values[i].format = MPV_FORMAT_STRING;
    values[i].u.string = const_cast<char*>(options[i].second.c_str());
  }
  mpv_node_list optionList{int(count), values, names};
  // Named, for their order differs between versions of the player.
  const char* parts[] = {"name", "url", "flags", "options"};
  const char* words[] = {"loadfile", address.c_str(), "replace"};
  mpv_node command[4];
  for (int i = 0; i < 3; ++i) {
    command[i].format = MPV_FORMAT_STRING;
    command[i].u.string = const_cast<char*>(words[i]);
  }
  command[3].format = MPV_FORMAT_NODE_MAP;
  command[3].u.list = &optionList;
  mpv_node_list commandList{4, command, const_cast<char**>(parts)};
  mpv_node whole;
  whole.format = MPV_FORMAT_NODE_MAP;
  whole.u.list = &commandList;

  std::lock_guard guard(lock_);
  const VideoStatus before = status_;
  status_ = {.paused = before.paused, .parked = false, .generation = before.generation};
  input_ = input;
  wanted_ = {input.width, input.height};
  redraw_ = false;
  refusedSince_ = 0;
  chooseConversion();
  round_ = repeated ? repeated->length : 0;
  pastRounds_ = 0;
  begin(before.generation);
  mpv_command_node_async(player_, order_, &whole);
}

void VideoSource::unload() {
  std::lock_guard guard(lock_);
  ++order_;
  status_.ready = status_.seekPending = status_.resizeFailed = false;
  status_.error.clear();
  wanted_ = {0, 0};
  const char* command[] = {"stop", nullptr};
  mpv_command_async(player_, order_, command);
  // It may be idle already, and then there is no news of it.
  mpv_get_property_async(player_, 0, "idle-active", MPV_FORMAT_FLAG);
}

void VideoSource::set(const std::string& name, const std::string& value) {
  std::lock_guard guard(lock_);
  const auto send = [&](const std::string& property, const std::string& text, uint64_t mark) {
    const char* data = text.c_str();
    mpv_set_property_async(player_, mark, property.c_str(), MPV_FORMAT_STRING, &data);
  };
  if (name == "time-pos") {
    const std::string target = textOf(secondsOf(value) - pastRounds_);
    begin(status_.generation);
    status_.seekPending = true;
    status_.endReached = false;
    send(name, target, order_);
  } else if (name == "pause") {
    status_.paused = value == "yes";
    ++pauseOrders_;
    send(name, value, kPause);
  } else if (name == "options/end" && round_ > 0) {
    const bool endless = value == "none";
    send(name, endless ? value : textOf(secondsOf(value) - pastRounds_), 0);
    send("loop-file", endless ? "inf" : "no", 0);
  } else {
    send(name, value, 0);
  }
}

void VideoSource::begin(uint64_t generation) {
  ++order_;
  taken_ = begun_ = arrived_ = false;
  generationBefore_ = generation;
  status_.ready = false;
}

void VideoSource::resize(uint32_t width, uint32_t height) {
  {
    std::lock_guard guard(lock_);
    wanted_ = {width, height};
    redraw_ = status_.generation > 0;
    refusedSince_ = 0;
    status_.resizeFailed = false;
    chooseConversion();
    if (input_.hdr) {
      const std::string filters = filtersOf(input_, width, height);
      const char* text = filters.c_str();
      mpv_set_property_async(player_, 0, "vf", MPV_FORMAT_STRING, &text);
    }
  }
  wake();
}

VideoStatus VideoSource::status() const {
  std::lock_guard guard(lock_);
  return status_;
}

void VideoSource::wake() {
  std::lock_guard guard(waking_);
  news_ = true;
  woken_.notify_one();
}

void VideoSource::work() {
  bool rested = true;
  while (!closing_) {
    bool redraw;
    {
      std::lock_guard guard(lock_);
      redraw = redraw_;
    }
    const bool hasNews = waitForNews(redraw ? kRedrawPause : rested ? kForever : kRestAfter);
    rested = !hasNews && !redraw;
    if (rested) {
      if (status().parked) forgetPicture();
      provider_.rest();
      malloc_trim(0);
      continue;
    }
    const bool fresh = mpv_render_context_update(renderer_) & MPV_RENDER_UPDATE_FRAME;
    if (fresh || redraw) render(fresh);
    readNews();
  }
}

bool VideoSource::waitForNews(std::chrono::milliseconds limit) {
  std::unique_lock guard(waking_);
  woken_.wait_for(guard, limit, [this] { return news_; });
  return std::exchange(news_, false);
}

void VideoSource::render(bool fresh) {
  if (fresh) {
    mpv_render_frame_info info{};
    mpv_render_context_get_info(renderer_, {MPV_RENDER_PARAM_NEXT_FRAME_INFO, &info});
    if (!(info.flags & MPV_RENDER_FRAME_INFO_PRESENT)) return;
  }
  Size size;
  {
    std::lock_guard guard(lock_);
    size = wanted_;
  }
  FrameDraft draft;
  if (size.width > 0) {
    try {
      draft = provider_.begin(size.width, size.height);
    } catch (const std::exception&) {
      return refuse(size, true);
    }
  }
  int area[] = {int(size.width), int(size.height)};
  size_t stride = draft.stride();
  char format[] = "bgra";
  int skip = !draft;
  // Answers at the moment when the picture is due.
  int wait = 1;
  mpv_render_param order[] = {
      {MPV_RENDER_PARAM_SW_SIZE, area},         {MPV_RENDER_PARAM_SW_FORMAT, format},
      {MPV_RENDER_PARAM_SW_STRIDE, &stride},    {MPV_RENDER_PARAM_SW_POINTER, draft.pixels()},
      {MPV_RENDER_PARAM_SKIP_RENDERING, &skip}, {MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &wait},
      {},
  };
  const int result = mpv_render_context_render(renderer_, order);
  if (!draft) return refuse(size, false);
  std::lock_guard guard(lock_);
  // Unloaded meanwhile, or another size was asked for: the next look draws that one.
  if (wanted_.width == 0) return;
  if (result < 0) {
    status_.error = mpv_error_string(result);
    return;
  }
  if (clear_) layOnBlack(draft, size.width, size.height);
  status_.generation = provider_.publish(std::move(draft), {.opaque = true});
  status_.width = size.width;
  status_.height = size.height;
  redraw_ = wanted_.width != size.width || wanted_.height != size.height;
  refusedSince_ = 0;
  settle();
}

/** Nobody looks any more: a picture of one point takes the place of the film's last one, and its memory. */
void VideoSource::forgetPicture() {
  FrameDraft draft = provider_.begin(1, 1);
  if (!draft) return;
  std::memset(draft.pixels(), 0, draft.stride());
  provider_.publish(std::move(draft));
}

/** There was no room for a picture. It is drawn as soon as there is, unless it would never fit. */
void VideoSource::refuse(const Size& size, bool forGood) {
  std::lock_guard guard(lock_);
  if (wanted_.width != size.width || wanted_.height != size.height) return;
  redraw_ = size.width > 0;
  if (!redraw_) return;
  const int64_t now = nowMicroseconds();
  if (refusedSince_ == 0) refusedSince_ = now;
  if (status_.width == size.width && status_.height == size.height) return;
  if (!forGood && now - refusedSince_ < kRoomLimit) return;
  if (status_.width == 0) {
    status_.error = "There is no room for pictures of this size.";
    redraw_ = false;
  }
  status_.resizeFailed = true;
  wanted_ = {status_.width, status_.height};
  refusedSince_ = 0;
}

void VideoSource::readNews() {
  for (;;) {
    const mpv_event* event = mpv_wait_event(player_, 0);
    if (event->event_id == MPV_EVENT_NONE) return;
    std::lock_guard guard(lock_);
    arrive(*event);
  }
}

/**
 * A load or a seek is over when the player has taken it up, has begun with it, and plays again: news of that kind that come
 * earlier belong to what was before. The position is asked for once more then, since its notices come late.
 */
void VideoSource::arrive(const mpv_event& event) {
  const bool latest = event.reply_userdata == order_;
  switch (event.event_id) {
    case MPV_EVENT_COMMAND_REPLY:
    case MPV_EVENT_SET_PROPERTY_REPLY:
      if (event.reply_userdata == kPause && --pauseOrders_ == 0)
        mpv_get_property_async(player_, 0, "pause", MPV_FORMAT_FLAG);
      if (!latest) break;
      taken_ = true;
      if (event.event_id == MPV_EVENT_COMMAND_REPLY && event.error < 0) status_.error = mpv_error_string(event.error);
      break;
    case MPV_EVENT_START_FILE:
    case MPV_EVENT_SEEK:
      begun_ = taken_;
      break;
    case MPV_EVENT_PLAYBACK_RESTART:
      if (!begun_ || arrived_) break;
      for (const char* name : {"duration", "container-fps", "time-pos"})
        mpv_get_property_async(player_, order_, name, MPV_FORMAT_DOUBLE);
      break;
    case MPV_EVENT_END_FILE: {
      const auto& end = *static_cast<const mpv_event_end_file*>(event.data);
      if (begun_ && end.reason == MPV_END_FILE_REASON_ERROR) status_.error = mpv_error_string(end.error);
      break;
    }
    case MPV_EVENT_PROPERTY_CHANGE:
      learn(*static_cast<const mpv_event_property*>(event.data));
      break;
    case MPV_EVENT_GET_PROPERTY_REPLY: {
      const auto& property = *static_cast<const mpv_event_property*>(event.data);
      learn(property);
      if (latest && std::strcmp(property.name, "time-pos") == 0) {
        arrived_ = true;
        settle();
      }
      break;
    }
    default:
      break;
  }
}

void VideoSource::settle() {
  if (!arrived_ || redraw_ || status_.generation <= generationBefore_) return;
  status_.ready = true;
  status_.seekPending = false;
}

void VideoSource::chooseConversion() {
  const bool quick = plain_.width > 0 && plain_.width == wanted_.width && plain_.height == wanted_.height;
  if (quick == std::exchange(converting_, quick)) return;
  const char* other = quick ? "no" : "yes";
  mpv_set_property_async(player_, 0, "sws-allow-zimg", MPV_FORMAT_STRING, &other);
}

void VideoSource::learn(const mpv_event_property& property) {
  const std::string name = property.name;
  if (name == "audio-params/samplerate") {
    // Late pictures are left out of films with sound: lips that fall behind never catch up otherwise.
    const char* left = property.format == MPV_FORMAT_NONE ? "no" : "vo";
    mpv_set_property_async(player_, 0, "framedrop", MPV_FORMAT_STRING, &left);
  }
  if (name == "current-ao")
    DecoderSound::own().mute = property.format == MPV_FORMAT_STRING &&
                               std::strcmp(*static_cast<char* const*>(property.data), "null") == 0;
  if (name == "video-out-params") {
    plain_ = property.format == MPV_FORMAT_NODE ? plainSize(*static_cast<const mpv_node*>(property.data)) : Size{0, 0};
    chooseConversion();
    clear_ = property.format == MPV_FORMAT_NODE && isClear(*static_cast<const mpv_node*>(property.data));
    // The first picture may have been drawn before this was known.
    redraw_ |= clear_ && status_.generation > 0;
  }
  if (property.format == MPV_FORMAT_FLAG) {
    const bool on = *static_cast<const int*>(property.data);
    if (name == "eof-reached") status_.endReached = on;
    if (name == "idle-active") status_.parked = on && wanted_.width == 0;
    if (name == "pause" && pauseOrders_ == 0) {
      // Nobody asked for it: the player stops by itself only at the end, and may tell of that later.
      if (on && !status_.paused) status_.endReached = true;
      status_.paused = on;
    }
  } else if (property.format == MPV_FORMAT_DOUBLE) {
    const double value = *static_cast<const double*>(property.data);
    if (name == "duration") status_.duration = value;
    if (name == "estimated-vf-fps" || (name == "container-fps" && status_.framesPerSecond == 0)) status_.framesPerSecond = value;
    if (name == "time-pos") {
      // The repetitions ran out and began anew; whoever watches them sees one long video.
      if (status_.ready && round_ > 0 && value + pastRounds_ < status_.position - round_ / 2) pastRounds_ += round_;
      status_.position = value + pastRounds_;
    }
  }
}

}  // namespace lyr
