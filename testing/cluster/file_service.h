#pragma once

#include "testing/cluster/catalog.h"
#include "testing/cluster/node.h"

namespace vorl::fs::standin {

// What file servers answer. One that doesn't have the container answers 19.
class FileService {
 public:
  explicit FileService(const Catalog* catalog) : catalog_(catalog) {}

  // `server` is the node's number in the catalog.
  void Serve(Node* node, int server) const;

 private:
  const Catalog* const catalog_;
};

}  // namespace vorl::fs::standin
