#pragma once

#include <stdexcept>
#include <string>
#include <utility>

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

}  // namespace lyr
