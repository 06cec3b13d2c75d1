#pragma once

#include <span>

#include "fs/common/compress/compression_type.h"
#include "fs/common/rowfmt/documents/document.h"

// Documents of tables with several column families.
//
// The default family holds the document, every other family the subtree at a path
// of its own. Such a subtree is stored as a document with a single field, "v".
namespace vorl::fs {

inline constexpr char kdummyKeyName[] = "v";
inline constexpr uint32_t kdummyKeyLen = 1;

// The path of the default family.
inline bool isDefaultPath(const char*, uint32_t length) {
  return length == 0;
}

// What a put does to a family.
enum class SerAction {
  Unknown,
  NoAction,   // nothing is put into this family
  SetBuffer,  // stores the subtree
  DeleteCF,   // deletes what is stored: the path to the subtree ends at another value
};

// One column family of a put.
struct SerFamInfo {
  uint32_t famId;
  StringRef jsonPath;  // not copied
  uint32_t clientCompressionType = CompressionType::OFF;

  // Filled in by getPerFamilySerBuffers. An empty buffer isn't sent; the caller compresses the
  // others.
  SerAction action = SerAction::Unknown;
  StringRef serBuf = {};
};

// Serializes a document for each of the families, into the arena. 0, or an error
// code for a document or path that can't be stored: then nothing may be put.
//
// If one family's path lies inside another's, the inner family must come first, or it gets nothing.
// The document is sorted; otherwise it is unchanged when this returns.
int getPerFamilySerBuffers(Arena* arena, Document* doc, std::span<SerFamInfo> families);

}  // namespace vorl::fs
