#pragma once

#include <functional>

namespace vorl::fs {

class Inode;
class TabletLookupResponse;

// Calls `visit` with a table's tablets, page by page, until it answers false. Answers the error of
// a request, or EIO for a page that doesn't begin where the last one ended.
int ForEachTabletPage(Inode* table, const std::function<bool(const TabletLookupResponse&)>& visit);

}  // namespace vorl::fs
