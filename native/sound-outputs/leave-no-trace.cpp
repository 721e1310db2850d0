#include "leave-no-trace.h"

#include <pulse/ext-stream-restore.h>

#include <string_view>

#include "process-audio/begin.h"

namespace lyr {
namespace {

/** The studio's browsers are called so, and remembered by that. */
constexpr std::string_view kOurs = "-by-application-id:lyr-";

void clean(pa_context* context) {
  const auto take = [](pa_context* context, const pa_ext_stream_restore_info* info, int, void*) {
    if (!info || (!info->device && !info->mute) || std::string_view(info->name).find(kOurs) == std::string_view::npos) return;
    pa_ext_stream_restore_info clean = *info;
    clean.device = nullptr;
    clean.mute = 0;
    // What sounds now stays as it is.
    begin(pa_ext_stream_restore_write(context, PA_UPDATE_REPLACE, &clean, 1, false, nullptr, nullptr));
  };
  begin(pa_ext_stream_restore_read(context, take, nullptr));
}

}  // namespace

void leaveNoTrace(pa_context* context) {
  pa_ext_stream_restore_set_subscribe_cb(context, [](pa_context* context, void*) { clean(context); }, nullptr);
  begin(pa_ext_stream_restore_subscribe(context, true, nullptr, nullptr));
  clean(context);
}

}  // namespace lyr
