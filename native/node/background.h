#pragma once

#include <napi.h>

#include <functional>

#include "coded-error.h"

namespace lyr {

/** Makes the value that a promise resolves to, on the thread of JavaScript. */
using Answer = std::function<Napi::Value(Napi::Env)>;

/**
 * Runs `work` on the picture threads and answers a promise. What `work` throws rejects it. Node's own thread pool is left
 * alone: a slow disk there must never hold up a picture.
 */
Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work);

/** The same for what takes long or waits: it never holds up a picture. */
Napi::Promise patiently(Napi::Env env, std::function<Answer()> work);

/** The same on threads of the caller's choice, for long rows of such work. `post` has the work run once. */
Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work, const std::function<void(std::function<void()>)>& post);

/** A promise of what `make` answers or throws, at once: for asynchronous operations that have nothing to wait for. */
Napi::Promise promised(Napi::Env env, const std::function<Napi::Value()>& make);

/** The JavaScript error for something thrown here. */
Napi::Error errorOf(Napi::Env env, const std::exception& error);

}  // namespace lyr
