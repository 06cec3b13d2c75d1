#pragma once

#include <sys/uio.h>

#include "fs/client/fileclient/cc/data/pieces.h"

// Pages of ordinary memory, for all that needn't be shared with a server. Those
// that come back are kept for the next taker. Any thread may call.
namespace vorl::fs {

// Fills `n` vectors of `pageSize` bytes each.
void AllocRegIov(iovec* iov, int n, int pageSize = BlockSize);
// Takes back every base that isn't null, and makes it null.
void FreeRegIov(iovec* iov, int n);

// Never null. Of pages made this way, the process keeps about 1000.
char* AllocOnePage();
void FreeOnePage(void* page);

// For a process that is short of memory: keeps none.
void FreeSparePages();

}  // namespace vorl::fs
