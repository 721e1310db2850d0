#include "process.h"

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

namespace lyr {
namespace {

/** Counted from the state, which stands behind the name: that may itself hold spaces and brackets. */
uint64_t numberIn(int process, int place) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string text;
  std::getline(file, text);
  const size_t name = text.rfind(')');
  if (name == std::string::npos) return 0;
  std::istringstream fields(text.substr(name + 1));
  std::string field;
  for (int i = 0; i <= place; ++i) fields >> field;
  return std::strtoull(field.c_str(), nullptr, 10);
}

}  // namespace

uint64_t startOf(int process) { return numberIn(process, 19); }
int parentOf(int process) { return int(numberIn(process, 1)); }

}  // namespace lyr
