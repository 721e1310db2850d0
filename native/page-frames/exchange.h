#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "pool/bands.h"

namespace lyr {

/**
 * A file in shared memory through which one side brings pictures to the other, a page or this process. Pages can only read
 * and write, not map it, and nobody ever waits: picture n lies in slot n % 3, the writer says which one it is writing, and a
 * reader who was overtaken finds out and takes the next.
 *
 * The page makes the file. Its side of this stands in platform/frames/exchange-file.ts.
 */
class Exchange {
 public:
  static constexpr uint32_t kSlots = 3;
  /** Of so many pictures the page says what changed with them: of all that a reader can have missed before he is overtaken. */
  static constexpr uint32_t kKnownChanges = 8;

  struct Header {
    /** Numbers of pictures, from 1: the one being written, the newest whole one, the last one that the reader took. */
    uint32_t writing = 0;
    uint32_t newest = 0;
    uint32_t seen = 0;
    /** Room for one picture. */
    uint32_t slotBytes = 0;
    struct Size {
      uint32_t width = 0;
      uint32_t height = 0;
    };
    std::array<Size, kSlots> sizes;
    /** By this the page's file was found. */
    std::array<uint64_t, 11> mark{};
    /** Where picture n differs from the one before it. */
    std::array<Bands, kKnownChanges> changes{};

    Bands changesSince(uint32_t picture) const;
  };

  explicit Exchange(const std::string& path);
  ~Exchange();
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;

  int file() const { return file_; }
  /** False when the file is not as long as it says. */
  bool read(Header& header) const;
  bool readPixels(uint32_t number, const Header& header, size_t offset, uint8_t* pixels, size_t bytes) const;
  bool writePixels(uint32_t number, const Header& header, size_t offset, const void* pixels, size_t bytes) const;
  void writeNumber(uint32_t Header::* field, uint32_t value) const;
  void writeSize(uint32_t number, Header::Size size) const;

 private:
  int file_;
};

}  // namespace lyr
