#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace lyr {

/** One process as the operator's lists and the studio's families of processes know it. */
struct ProcessRow {
  int process = 0;
  uint64_t startedAt = 0;
  /** Of the application it belongs to. */
  std::string name;
  /** Its desktop entry, or else its program. Equal for all processes of one application. */
  std::string application;
  /** "/NAME.app/PATH": lists show what stands before ".app". */
  std::string executable;
  /** From the parent up. */
  std::vector<int> ancestors;
};

/** From the parent up to the first process of all. */
std::vector<int> ancestorsOf(int process);

/** `name`: what the process calls itself. */
ProcessRow describe(int process, const std::string& name = "");

}  // namespace lyr
