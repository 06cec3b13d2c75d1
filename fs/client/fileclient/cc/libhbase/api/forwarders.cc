// The C functions: the names and the frame of each body.

#include <string_view>
#include <tuple>

#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/common/call_frame.h"

using namespace vorl;

namespace {

template <class... Arguments>
std::tuple<Arguments...> ArgumentsOf(int32_t (*)(Arguments...));

// Programs call such functions for each cell. They neither wait nor call back, so there is
// nothing that a cancellation could interrupt.
constexpr bool OnlyBuildsRow(std::string_view name) {
  if (name.ends_with("_send")) return false;
  for (std::string_view kind : {"get", "put", "delete", "increment", "append", "mutation"}) {
    if (name.substr(4).starts_with(kind)) return true;
  }
  return false;
}

}  // namespace

#define PARAMETER(f, i) std::tuple_element_t<i, decltype(ArgumentsOf(f))> a##i
#define PARAMETERS_1(f) PARAMETER(f, 0)
#define PARAMETERS_2(f) PARAMETERS_1(f), PARAMETER(f, 1)
#define PARAMETERS_3(f) PARAMETERS_2(f), PARAMETER(f, 2)
#define PARAMETERS_4(f) PARAMETERS_3(f), PARAMETER(f, 3)
#define PARAMETERS_5(f) PARAMETERS_4(f), PARAMETER(f, 4)
#define PARAMETERS_6(f) PARAMETERS_5(f), PARAMETER(f, 5)
#define PARAMETERS_7(f) PARAMETERS_6(f), PARAMETER(f, 6)
#define PARAMETERS_8(f) PARAMETERS_7(f), PARAMETER(f, 7)

#define ARGUMENTS_1 a0
#define ARGUMENTS_2 ARGUMENTS_1, a1
#define ARGUMENTS_3 ARGUMENTS_2, a2
#define ARGUMENTS_4 ARGUMENTS_3, a3
#define ARGUMENTS_5 ARGUMENTS_4, a4
#define ARGUMENTS_6 ARGUMENTS_5, a5
#define ARGUMENTS_7 ARGUMENTS_6, a6
#define ARGUMENTS_8 ARGUMENTS_7, a7

#define FRAME(name, body, count)                                       \
  int32_t name(PARAMETERS_##count(::body)) {                           \
    const auto call = [&] { return bodies::body(ARGUMENTS_##count); }; \
    return OnlyBuildsRow(#body) ? fs::CodeOf(call) : fs::InCall(call); \
  }
#define FRAME_BOTH(hb, vdb, count) \
  FRAME(hb, vdb, count)            \
  FRAME(vdb, vdb, count)

VORL_TABLES_TWINS(FRAME_BOTH)
FRAME(vdb_connection_create, vdb_connection_create, 4)
FRAME(vdb_mutation_set_durability, vdb_mutation_set_durability, 2)
FRAME(vdb_scanner_set_num_versions, vdb_scanner_set_num_versions, 2)

int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection) {
  return vdb_connection_create(zk_quorum, zk_root, connection, nullptr);
}

int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection) {
  return vdb_connection_create(zk_quorum, zk_root, connection, user);
}

int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability) {
  return vdb_mutation_set_durability(mutation, durability != DURABILITY_USE_DEFAULT);
}

int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions) {
  return vdb_scanner_set_num_versions(scanner, num_versions);
}

void hb_log_set_stream(FILE* stream) {
  vdb_log_set_stream(stream);
}
