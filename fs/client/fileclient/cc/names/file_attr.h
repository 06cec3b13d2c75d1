#pragma once

// The attributes that look-ups by name answer. Open files keep them too, so core/ has the header.
#include "fs/client/fileclient/cc/core/file_attr.h"
