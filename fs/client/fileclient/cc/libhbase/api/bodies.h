#pragma once

#include "fs/client/fileclient/cc/libhbase/tables.h"

// What the vdb_ functions do. forwarders.cc makes C functions of these bodies: it gives each its
// hb_ and vdb_ names, and a frame that turns an exception into ENOMEM. So a body that throws must
// have changed nothing.
namespace vorl::bodies {

#define VORL_TABLES_BODY(hb, vdb, arguments) decltype(::vdb) vdb;
VORL_TABLES_TWINS(VORL_TABLES_BODY)
#undef VORL_TABLES_BODY
decltype(::vdb_connection_create) vdb_connection_create;
decltype(::vdb_mutation_set_durability) vdb_mutation_set_durability;
decltype(::vdb_scanner_set_num_versions) vdb_scanner_set_num_versions;

}  // namespace vorl::bodies
