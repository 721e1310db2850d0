#pragma once

#include <napi.h>

#include <functional>
#include <stdexcept>
#include <string>

namespace lyr {

/** Reaches JavaScript as an error with this `code`; without a message of its own the code is the message too. */
class CodedError : public std::runtime_error {
 public:
  explicit CodedError(std::string code, const std::string& message = "")
      : std::runtime_error(message.empty() ? code : message), code_(std::move(code)) {}
  const std::string& code() const { return code_; }

 private:
  std::string code_;
};

/** Makes the value that a promise resolves to, on the thread of JavaScript. */
using Answer = std::function<Napi::Value(Napi::Env)>;

/**
 * Runs `work` on the picture threads and answers a promise. What `work` throws rejects it. Node's own thread pool is left
 * alone: a slow disk there must never hold up a picture.
 */
Napi::Promise inBackground(Napi::Env env, std::function<Answer()> work);

/** A promise of what `make` answers or throws, at once: for asynchronous operations that have nothing to wait for. */
Napi::Promise promised(Napi::Env env, const std::function<Napi::Value()>& make);

/** The JavaScript error for something thrown here. */
Napi::Error errorOf(Napi::Env env, const std::exception& error);

}  // namespace lyr
