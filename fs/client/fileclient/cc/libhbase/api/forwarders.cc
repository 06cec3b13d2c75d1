// Defines the C functions: gives each body its names, and puts a frame around it.

#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/common/host/c_function.h"

namespace {

// Functions that build a get or mutation wait for nothing. All others may wait.
constexpr bool MayWait(std::string_view name) {
  // Comes first because a send would otherwise match its kind below: vdb_get_send may wait, though
  // get follows its prefix.
  if (name.ends_with("_send")) return true;
  for (std::string_view kind : {"get", "put", "delete", "increment", "append", "mutation"}) {
    // Skips the four characters of "vdb_": vdb_get_set_row is compared as get_set_row and gives
    // false, while vdb_admin_create matches no kind and gives true.
    if (name.substr(4).starts_with(kind)) return false;
  }
  return true;
}

}  // namespace

// Both names lead to the same vdb_ body, so they can't drift apart in what they do.
#define BOTH_NAMES(hb, vdb, count) \
  VORL_C_FUNCTION(hb, vdb, count)  \
  VORL_C_FUNCTION(vdb, vdb, count)

VORL_TABLES_TWINS(BOTH_NAMES)
VORL_C_FUNCTION(vdb_connection_create, vdb_connection_create, 4)
VORL_C_FUNCTION(vdb_mutation_set_durability, vdb_mutation_set_durability, 2)
VORL_C_FUNCTION(vdb_scanner_set_num_versions, vdb_scanner_set_num_versions, 2)

int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection) {
  // With a null user, no other user is looked up for the connection.
  return vdb_connection_create(zk_quorum, zk_root, connection, nullptr);
}

int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection) {
  return vdb_connection_create(zk_quorum, zk_root, connection, user);
}

int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability) {
  // Every level but the default is passed on as the same true.
  return vdb_mutation_set_durability(mutation, durability != DURABILITY_USE_DEFAULT);
}

int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions) {
  return vdb_scanner_set_num_versions(scanner, num_versions);
}

void hb_log_set_stream(FILE* stream) {
  vdb_log_set_stream(stream);
}
