#include "application.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string_view>

#include "sound/process.h"

namespace lyr {
namespace {

namespace fs = std::filesystem;

struct Entry {
  std::string id;
  std::string name;
};

std::string programOf(const std::string& command) {
  std::istringstream words(command);
  std::string word;
  while (words >> word) {
    std::erase(word, '"');
    // "env NAME=value program"
    if (word == "env" || word.find('=') != std::string::npos) continue;
    return fs::path(word).filename();
  }
  return "";
}

void readEntries(const fs::path& folder, std::map<std::string, Entry>& entries) {
  std::error_code missing;
  for (const auto& file : fs::directory_iterator(folder, missing)) {
    if (file.path().extension() != ".desktop") continue;
    std::ifstream lines(file.path());
    std::string line, name, program;
    bool main = false;
    while (std::getline(lines, line)) {
      if (line.starts_with('[')) main = line == "[Desktop Entry]";
      if (!main) continue;
      if (line.starts_with("Name=") && name.empty()) name = line.substr(5);
      if (line.starts_with("Exec=") && program.empty()) program = programOf(line.substr(5));
    }
    if (!program.empty() && !name.empty()) entries.try_emplace(program, file.path().stem(), name);
  }
}

/** Program to its desktop entry. What is installed while the studio runs is known by its program. */
const std::map<std::string, Entry>& desktopEntries() {
  static const auto* all = [] {
    auto* entries = new std::map<std::string, Entry>();
    const char* home = std::getenv("HOME");
    if (home) readEntries(fs::path(home) / ".local/share/applications", *entries);
    const char* given = std::getenv("XDG_DATA_DIRS");
    std::istringstream folders(given && *given ? given : "/usr/local/share:/usr/share");
    for (std::string folder; std::getline(folders, folder, ':');) readEntries(fs::path(folder) / "applications", *entries);
    return entries;
  }();
  return *all;
}

/** What an interpreter runs: players written in Python are as many programs as there are players. Empty for all others. */
std::string scriptOf(int process, const std::string& program) {
  constexpr std::string_view kInterpreters[] = {"python", "perl", "ruby", "java", "node", "gjs-console", "lua", "php", "mono"};
  const auto isIts = [&](std::string_view name) {
    return program.starts_with(name) && program.find_first_not_of("0123456789.", name.size()) == std::string::npos;
  };
  if (std::ranges::none_of(kInterpreters, isIts)) return "";
  std::ifstream words("/proc/" + std::to_string(process) + "/cmdline");
  std::string word;
  std::getline(words, word, '\0');
  while (std::getline(words, word, '\0')) {
    // What follows is the program itself.
    if (word == "-c" || word == "-e") return "";
    if (!word.starts_with('-')) return fs::path(word).filename();
  }
  return "";
}

}  // namespace

std::vector<int> ancestorsOf(int process) {
  std::vector<int> ancestors;
  for (int parent = parentOf(process); parent > 0; parent = parentOf(parent)) ancestors.push_back(parent);
  return ancestors;
}

ProcessRow describe(int process, const std::string& name) {
  ProcessRow row{process, startOf(process), name, "", "", ancestorsOf(process)};
  std::error_code hidden;
  const fs::path path = fs::read_symlink("/proc/" + std::to_string(process) + "/exe", hidden);
  const std::string script = scriptOf(process, path.filename());
  const std::string program = script.empty() ? path.filename().string() : script;
  const auto& entries = desktopEntries();
  const auto entry = entries.find(program);
  row.application = entry == entries.end() ? program : entry->second.id;
  if (entry != entries.end()) row.name = entry->second.name;
  if (row.name.empty()) row.name = program;
  std::string folder = row.name;
  std::ranges::replace(folder, '/', ' ');
  row.executable = '/' + folder + ".app" + path.string();
  return row;
}

}  // namespace lyr
