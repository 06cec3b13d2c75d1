#pragma once

#include "fs/client/fileclient/cc/libhbase/tables.h"

// What the vdb_ functions do. forwarders.cc makes the C functions of them: it stands around
// each with a frame, and gives it its names. One that ends with an exception has changed
// nothing, and its caller is answered ENOMEM.
namespace vorl::bodies {

#define VORL_TABLES_BODY(hb, vdb, arguments) decltype(::vdb) vdb;
VORL_TABLES_TWINS(VORL_TABLES_BODY)
#undef VORL_TABLES_BODY
decltype(::vdb_connection_create) vdb_connection_create;
decltype(::vdb_mutation_set_durability) vdb_mutation_set_durability;
decltype(::vdb_scanner_set_num_versions) vdb_scanner_set_num_versions;

}  // namespace vorl::bodies
