// The buttons of one receiver, taken from everybody else. Nothing here waits.
#include <fcntl.h>
#include <linux/input.h>
#include <napi.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <system_error>

namespace {

class ClickerNode : public Napi::ObjectWrap<ClickerNode> {
 public:
  static Napi::Function define(Napi::Env env) {
    return DefineClass(env, "ClickerNode",
                       {InstanceMethod<&ClickerNode::read>("read"), InstanceMethod<&ClickerNode::close>("close")});
  }

  explicit ClickerNode(const Napi::CallbackInfo& info) : Napi::ObjectWrap<ClickerNode>(info) {
    const std::string path = info[0].ToString();
    file_ = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file_ < 0) fail(info.Env());
    try {
      take(info.Env());
    } catch (...) {
      // Nobody destroys what was never made.
      ::close(file_);
      throw;
    }
  }

  ~ClickerNode() override {
    if (file_ >= 0) ::close(file_);
  }

 private:
  [[noreturn]] static void fail(Napi::Env env) {
    const int reason = errno;
    Napi::Error error = Napi::Error::New(env, std::system_category().message(reason));
    error.Set("code", reason == EACCES ? "EACCES" : reason == EBUSY ? "EBUSY" : "ENODEV");
    throw error;
  }

  /** A button that is down now would stay down on the desktop for ever: nobody there would hear of its release. */
  void take(Napi::Env env) {
    if (taken_) return;
    std::array<unsigned char, KEY_CNT / 8 + 1> keys{};
    if (ioctl(file_, EVIOCGKEY(keys.size()), keys.data()) < 0) fail(env);
    if (std::ranges::any_of(keys, [](unsigned char byte) { return byte != 0; })) return;
    if (ioctl(file_, EVIOCGRAB, 1) < 0) fail(env);
    taken_ = true;
  }

  /** What was pressed and let go since the last time. Throws when the receiver is gone. */
  Napi::Value read(const Napi::CallbackInfo& info) {
    const Napi::Env env = info.Env();
    Napi::Array presses = Napi::Array::New(env);
    input_event event;
    ssize_t size;
    while ((size = ::read(file_, &event, sizeof event)) == sizeof event) {
      if (event.type == EV_MSC && event.code == MSC_SCAN) {
        usage_ = uint32_t(event.value);
      } else if (event.type == EV_SYN && event.code == SYN_REPORT) {
        take(env);
      } else if (event.type == EV_KEY && event.value != 2 && taken_) {
        Napi::Object press = Napi::Object::New(env);
        press.Set("usagePage", usage_ >> 16);
        press.Set("usage", usage_ & 0xffff);
        press.Set("value", event.value);
        presses.Set(presses.Length(), press);
      }
    }
    if (size < 0 && errno != EAGAIN) fail(env);
    return presses;
  }

  void close(const Napi::CallbackInfo&) {
    if (file_ >= 0) ::close(file_);
    file_ = -1;
  }

  int file_ = -1;
  bool taken_ = false;
  /** Page and number of the last button, as the receiver itself calls it. */
  uint32_t usage_ = 0;
};

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("ClickerNode", ClickerNode::define(env));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_clicker, init)
