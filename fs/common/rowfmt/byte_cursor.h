#pragma once

#include <cerrno>
#include <cstdint>
#include <cstring>

// How row formats are read from memory, and passed on piece by piece when they are written.
namespace vorl::fs {

// An error code: the input ended too early, but the reader had been told that it holds only the
// first part of a document. More bytes may help.
inline constexpr int kPartialInput = 999;

// These read and write an integer of 0 to 8 bytes. Both access 8 bytes, whatever the width.
inline uint64_t LoadUint(const uint8_t* p, unsigned width) {
  uint64_t v;
  memcpy(&v, p, sizeof(v));
  return width >= 8 ? v : v & ((uint64_t{1} << (8 * width)) - 1);
}
inline uint8_t* StoreUint(uint8_t* p, uint64_t v, unsigned width) {
  memcpy(p, &v, sizeof(v));
  return p + width;
}

// Reads a document from memory that it doesn't own. All bytes of documents are read through this
// class, so only this class has to mind where they end.
struct ByteReader {
  const uint8_t* buf = nullptr;
  uint32_t i = 0;     // the next byte
  uint32_t size = 0;  // of buf
  bool isPartial = false;

  ByteReader() = default;
  ByteReader(const void* bytes, uint32_t length, bool partial = false)
      : buf(static_cast<const uint8_t*>(bytes)), size(length), isPartial(partial) {}

  uint32_t Left() const { return size - i; }

  // The error code for an element whose bytes aren't all there.
  int TooShort() const { return isPartial ? kPartialInput : EINVAL; }

  // The next n bytes where they lie; null, without moving, when fewer are left.
  const uint8_t* Take(uint32_t n) {
    if (n > Left()) return nullptr;
    const uint8_t* p = buf + i;
    i += n;
    return p;
  }

  // 0, or TooShort() without moving.
  int Read(void* out, uint32_t n) {
    const uint8_t* p = Take(n);
    if (!p) return TooShort();
    if (n) memcpy(out, p, n);
    return 0;
  }

  // An integer of 0 to 8 bytes.
  int ReadUint(uint32_t width, int64_t* out) {
    if (Left() >= sizeof(*out)) [[likely]] {
      *out = static_cast<int64_t>(LoadUint(buf + i, width));
      i += width;
      return 0;
    }
    *out = 0;
    return Read(out, width);
  }
};

// Takes a row as it is written, piece by piece. How the row is cut into pieces has no meaning.
using PrinterCB = void (*)(void* arg, const uint8_t* bytes, uint64_t length);

// Passes bytes on to a callback and counts them. It never checks whether there is room: rows are
// measured before they are written, and the callback of a limited buffer minds the limit.
struct ByteWriter {
  PrinterCB printerCB;
  void* arg;
  uint32_t curOffset = 0;  // bytes written

  ByteWriter(PrinterCB callback, void* argument) : printerCB(callback), arg(argument) {}

  void Write(const void* bytes, uint32_t n) {
    printerCB(arg, static_cast<const uint8_t*>(bytes), n);
    curOffset += n;
  }
};

// A buffer of fixed size. AppendBytes, a PrinterCB, appends each piece of a row to it, and drops a
// piece that doesn't fit, and all later ones.
struct BufferSink {
  uint8_t* data;
  uint32_t capacity;
  uint32_t count = 0;       // bytes in data
  bool overflowed = false;  // data holds only a part

  BufferSink(void* buffer, uint32_t size) : data(static_cast<uint8_t*>(buffer)), capacity(size) {}
};

inline void AppendBytes(void* sink, const uint8_t* bytes, uint64_t length) {
  auto* to = static_cast<BufferSink*>(sink);
  if (to->overflowed || length > to->capacity - to->count) {
    to->overflowed = true;
    return;
  }
  if (length) memcpy(to->data + to->count, bytes, length);
  to->count += static_cast<uint32_t>(length);
}

}  // namespace vorl::fs
