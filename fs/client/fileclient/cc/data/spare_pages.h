#pragma once

#include <sys/uio.h>

#include "fs/client/fileclient/cc/data/pieces.h"

// Pages of ordinary memory, for all that needn't be shared with a server. Freed pages are kept for
// later calls. Any thread may call.
namespace vorl::fs {

// Allocates `pageSize` bytes for each of the `n` vectors.
void AllocRegIov(iovec* iov, int n, int pageSize = BlockSize);
// Frees all bases that aren't null, and sets them to null.
void FreeRegIov(iovec* iov, int n);

// Never answers null. Of the pages that it has made, the process keeps about 1000 when they are
// freed.
char* AllocOnePage();
void FreeOnePage(void* page);

// Gives all pages that are kept back to the system. For a process that is short of memory.
void FreeSparePages();

}  // namespace vorl::fs
