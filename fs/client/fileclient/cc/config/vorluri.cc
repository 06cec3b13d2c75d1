#include "fs/client/fileclient/cc/config/vorluri.h"

#include <strings.h>
#include <uriparser/Uri.h>

#include <cerrno>
#include <cstdlib>
#include <memory>

#include "fs/common/security/clusterconf.h"

namespace vorl::fs {
namespace {

std::string Text(const UriTextRangeA& range) {
  return {range.first, range.afterLast};
}

}  // namespace

int ParseVorlUri(const char* text, std::string* host, int* port) {
  UriUriA uri;
  const int result = uriParseSingleUriA(&uri, text, nullptr);
  if (result != URI_SUCCESS) return result == URI_ERROR_MALLOC ? ENOMEM : EINVAL;
  const std::unique_ptr<UriUriA, decltype(&uriFreeUriMembersA)> release(&uri, uriFreeUriMembersA);

  if (strncasecmp(Text(uri.scheme).c_str(), "vorlfs", 6) != 0) return EINVAL;
  *host = Text(uri.hostText);
  *port = atoi(Text(uri.portText).c_str());
  if (*port <= 0) *port = RADAHost::DefaultPort;
  return 0;
}

}  // namespace vorl::fs
