#include "exchange.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <stdexcept>

namespace lyr {
namespace {

constexpr off_t kHeaderBytes = 4096;

off_t placeOf(uint32_t number, const Exchange::Header& header) {
  return kHeaderBytes + off_t{number % Exchange::kSlots} * header.slotBytes;
}

}  // namespace

Bands Exchange::Header::changesSince(uint32_t picture) const {
  if (picture == 0 || newest - picture > kKnownChanges - kSlots) return kAllBands;
  Bands all = 0;
  for (uint32_t number = picture + 1; number <= newest; ++number) all |= changes[number % kKnownChanges];
  return all;
}

Exchange::Exchange(const std::string& path) : file_(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW)) {
  if (file_ < 0) throw std::runtime_error(std::string("PAGE_FRAMES_UNREACHABLE: ") + std::strerror(errno));
}

Exchange::~Exchange() { close(file_); }

bool Exchange::read(Header& header) const { return pread(file_, &header, sizeof header, 0) == ssize_t(sizeof header); }

bool Exchange::readPixels(uint32_t number, const Header& header, size_t offset, uint8_t* pixels, size_t bytes) const {
  return offset + bytes <= header.slotBytes &&
         pread(file_, pixels, bytes, placeOf(number, header) + off_t(offset)) == ssize_t(bytes);
}

bool Exchange::writePixels(uint32_t number, const Header& header, size_t offset, const void* pixels, size_t bytes) const {
  return offset + bytes <= header.slotBytes &&
         pwrite(file_, pixels, bytes, placeOf(number, header) + off_t(offset)) == ssize_t(bytes);
}

void Exchange::writeNumber(uint32_t Header::* field, uint32_t value) const {
  static const Header origin;
  const auto offset = reinterpret_cast<const char*>(&(origin.*field)) - reinterpret_cast<const char*>(&origin);
  // The file is full or gone when this fails; the reader sees no new picture then, which is the truth.
  if (pwrite(file_, &value, sizeof value, offset) < 0) return;
}

void Exchange::writeSize(uint32_t number, Header::Size size) const {
  const off_t offset = off_t(offsetof(Header, sizes) + number % kSlots * sizeof size);
  if (pwrite(file_, &size, sizeof size, offset) < 0) return;
}

}  // namespace lyr
