#pragma once

// What the look-ups by name answer. Open files keep it too, so it stands in core/.
#include "fs/client/fileclient/cc/core/file_attr.h"
