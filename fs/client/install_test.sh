#!/usr/bin/env bash
# Installs the library into an empty folder and builds the README's programs
# with it, through pkg-config, and the first through CMake too. These and
# other programs run against the installed vorl-standin.
set -euo pipefail
build=$1 source=$2
dir=$(mktemp -d)
STANDIN_PID=
trap '[ -z "$STANDIN_PID" ] || kill "$STANDIN_PID"; rm -rf "$dir"' EXIT

cmake --install "$build" --prefix "$dir/usr" >/dev/null
lib=$(dirname "$(find "$dir/usr" -name libvorlclient.so)")

export PKG_CONFIG_PATH=$lib/pkgconfig
read -ra flags <<<"$(pkg-config --cflags --libs vorlclient)"
flags+=(-Wall -Wextra -Werror "-Wl,-rpath,$lib")

new_cluster() {
  [ -z "$STANDIN_PID" ] || kill "$STANDIN_PID"
  eval "$("$dir/usr/bin/vorl-standin" "$@" </dev/null 2>/dev/null &)"
}

"$source/scripts/readme-program" 1 > "$dir/first.c"
cc "$dir/first.c" -o "$dir/first" "${flags[@]}"
cc -std=c99 -pedantic "$source/fs/client/install_test.c" -o "$dir/every" "${flags[@]}"
cc "$source/examples/put_get.c" -o "$dir/put_get" "${flags[@]}"
new_cluster --secure
"$dir/every"
new_cluster
"$dir/every"
"$dir/first" | tee "$dir/out"
grep -qx 'Hello, cluster' "$dir/out"
mkdir "$dir/back"
"$dir/put_get" /files "$dir/back" "$dir/first.c" "$lib/libvorlclient.so"
cmp "$dir/first.c" "$dir/back/first.c"
cmp "$lib/libvorlclient.so" "$dir/back/libvorlclient.so"

new_cluster --table /users:info --stream /logs
for n in 2 3; do
  "$source/scripts/readme-program" $n |
    cc -x c - -o "$dir/readme" "${flags[@]}" -Wno-unused-parameter
  timeout 120 "$dir/readme"
done >"$dir/told"
printf 'Ann is stored\nThe click lies at offset 0\n' | diff - "$dir/told"
if VORL_HOME=$dir "$dir/readme" >/dev/null 2>&1; then
  echo "the README's stream program calls a lost record a success" >&2
  exit 1
fi
"$dir/first" >/dev/null

cat > "$dir/plus.cc" <<'CC'
extern "C" {
#include <hdfs/hdfs.h>
}
int main() {
  hdfsFS fs = hdfsConnect("default", 0);
  return hdfsCreateHardlink(fs, "/hello.txt", "/link") || hdfsUtimeMillis(fs, "/link", 5000, 0) ||
         hdfsGetPathInfo(fs, "/hello.txt")->mLastMod != 5;
}
CC
c++ "$dir/plus.cc" -o "$dir/plus" "${flags[@]}"
"$dir/plus"

cat > "$dir/streams.c" <<'C'
#include <vorl/streams.h>
int main(void) { return !streams_is_full_path_valid("/s:t", 0); }
C
cc -std=c99 -pedantic "$dir/streams.c" -o "$dir/streams" "${flags[@]}"
"$dir/streams"
cc "$source/examples/produce.c" -o "$dir/produce" "${flags[@]}"
new_cluster --stream /logs:4
"$dir/produce" /logs:clicks 1000 | tee "$dir/produced"
grep -qx '  1000 of 1000 acknowledged' "$dir/produced"
cc "$source/examples/consume.c" -o "$dir/consume" "${flags[@]}"
# The second consumer goes on from the cursors of the first.
for count in 400 600; do timeout 120 "$dir/consume" /logs:clicks group me $count; done >"$dir/consumed"
[ "$(sort -u "$dir/consumed" | wc -l)" = 1000 ]

# The commands with which docs/java.md runs a Java program.
ln -s "$source"/{testing,examples} "$dir"
sed -n '/^lib=/,/Files.java$/p' "$source/docs/java.md" | sed "1s,=.*,='$lib'," >"$dir/java.sh"
(cd "$dir" && PATH=$dir/usr/bin:$PATH TMPDIR=$dir bash -eu java.sh) | grep identical

cc -std=c99 -pedantic "$source/fs/client/install_tables_test.c" -o "$dir/tables" "${flags[@]}"
cc "$source/examples/table_calls.c" -o "$dir/table_calls" "${flags[@]}"
# The installed schemas must give the same classes as those that this build has compiled.
mkdir "$dir/gen"
(cd "$dir/usr/include/vorl" && protoc --cpp_out="$dir/gen" fs/proto/*.proto)
for file in "$dir"/gen/fs/proto/*; do cmp "$file" "$build/gen/fs/proto/${file##*/}"; done
c++ -I"$dir/gen" "$source/fs/client/install_writer_test.cc" "$build/fs/proto/libvorl_messages.a" \
  -o "$dir/writer" "${flags[@]}" -lprotobuf-lite
new_cluster --table /t:f
"$dir/tables"
"$dir/writer"
"$dir/table_calls" /users 1000 > "$dir/rows"
grep -q '1000 of 1000 rows are stored' "$dir/rows"

cc "$source/fs/client/host_test.c" -o "$dir/host_test" "${flags[@]}"
"$source/fs/client/host_test.sh" "$dir/host_test" "$dir/usr/bin/vorl-standin"

cat > "$dir/host.c" <<'C'
#include <vorl/vorl_host.h>
static void keep(void* to, int result) { *(int*)to = result; }
int main(void) {
  int good = 1, bad = 1;
  vorl_localtime_init();
  SetTraceLevel(84, 4, keep, &good);
  SetTraceLevel(85, 4, keep, &bad);
  return good != 0 || bad != -22;
}
C
cc -Wall -Werror "$dir/host.c" -o "$dir/host" -I"$dir/usr/include" -L"$lib" -lvorlclient
LD_LIBRARY_PATH=$lib "$dir/host"

# A program that uses the same release of protobuf. It links the full library, which has the lite
# one's functions, too. Linked to a fixed address, the program's functions replace some that the
# library needs.
cat > "$dir/own.proto" <<'PROTO'
syntax = "proto2";
option optimize_for = LITE_RUNTIME;
message Own { optional string text = 1; }
PROTO
protoc -I"$dir" --cpp_out="$dir" own.proto
cc -fno-pie -no-pie "$dir/first.c" "$dir/own.pb.cc" -o "$dir/same" "${flags[@]}" -lprotobuf -lstdc++
"$dir/same" | cmp - "$dir/out"

# A program with another release of protobuf, whose functions replace the library's. Release 22 has
# removed SetLogHandler, and its VerifyVersion would end the process. Release 26 has changed the
# parameters of VerifyVersion, so the library finds both in its own protobuf.
cat > "$dir/other.cc" <<'CC'
#include <google/protobuf/message_lite.h>
#include <google/protobuf/stubs/logging.h>
#include <vorl/hdfs.h>
#include <cstdlib>
#include <stdexcept>
namespace google::protobuf {
bool MessageLite::ParsePartialFromArray(const void*, int) { abort(); }
#ifdef FROM_22
void internal::VerifyVersion(int, int, const char*) { abort(); }
#elif defined(BEFORE_22)
LogHandler* SetLogHandler(LogHandler* handler) { return handler; }
void internal::VerifyVersion(int, int, const char*) { throw std::runtime_error("another release"); }
#endif
}  // namespace google::protobuf
int main() { return hdfsConnect("default", 0) ? 0 : errno; }
CC
for release in BEFORE_22 FROM_22 FROM_26; do
  c++ -D$release "$dir/other.cc" -o "$dir/other" "${flags[@]}"
  if readelf -d "$lib/libvorlclient.so" | grep -q 'NEEDED.*libprotobuf'; then
    "$dir/other" 2>"$dir/refusal" || [ $? = 79 ]
    grep -q "another release come first, in $dir/other. .*VORL_PROTOBUF_SOURCE" "$dir/refusal"
  else
    "$dir/other"
  fi
done

# A daemon that has a function of the same name as one of the library's.
cat > "$dir/daemon.c" <<'C'
#include <vorl/fuse_support.h>
int lookup_ll(hdfsFS fs, const FuseFid* dir, const char* name, FuseFid* fid, FuseFileAttr* attr) {
  return (void)fs, (void)dir, (void)name, (void)fid, (void)attr, EIO;
}
int main(void) {
  init_params_t params = {0};
  hdfsFS fs;
  FuseFid root;
  FuseFileAttr attr;
  return fuseInit(NULL, &params) || fuseConnectCluster("standin", &fs, NULL) ||
         getattrpath_ll(fs, "/", &root, &attr) ||
         getattr_by_name_ll(fs, &root, "vorl", &attr) || !S_ISDIR(attr.stbuf.st_mode);
}
C
cc -std=c99 -pedantic "$dir/daemon.c" -o "$dir/daemon" "${flags[@]}"
"$dir/daemon"
"$dir/usr/bin/vorl-mount" --help >/dev/null

# Each header compiles alone: as C++, and all but one as C.
for header in "$dir"/usr/include/*/*.h; do
  for language in c++ c; do
    [[ $language = c && $header = */table_writer.h ]] ||
      cc -x $language -fsyntax-only -Wall -Wextra -Werror -I"$dir/usr/include" -I"$dir/gen" \
        -include "$header" /dev/null
  done
done

printf '#include "hdfs.h"\n#include <hdfs/hdfs.h>\n' > "$dir/names.c"
cat > "$dir/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(first C)
find_package(vorlclient 1.0 REQUIRED)
add_executable(first_cmake first.c names.c)
target_link_libraries(first_cmake vorl::vorlclient)
CMAKE
cmake -S "$dir" -B "$dir/build" -DCMAKE_PREFIX_PATH="$dir/usr" >/dev/null
cmake --build "$dir/build" >/dev/null
"$dir/build/first_cmake" | cmp - "$dir/out"

# The library's threads go on after a dlclose, so it must stay loaded.
readelf -d "$lib/libvorlclient.so" | grep -q NODELETE || { echo "can be unloaded" >&2; exit 1; }
# A library that the program loads later must not replace one that ours uses.
readelf -d "$lib/libvorlclient.so" | grep -q BIND_NOW || { echo "is bound late" >&2; exit 1; }

# No thread_local object has a destructor: glibc ends a process that has no memory to note it.
if nm -D --undefined-only "$lib/libvorlclient.so" | grep __cxa_thread_atexit; then
  echo "a thread_local object has a destructor: see fs/common/host/at_thread_end.h" >&2
  exit 1
fi

# The library must not export messages, C++ templates and anything else that is internal.
shown=$(nm -DC --defined-only "$lib/libvorlclient.so" | cut -d' ' -f3- | sed 's/[@(].*//')
# It must export these functions, and all that hdfs.h declares.
named=(vorl_localtime_init SetTraceLevel JNI_CreateJavaVM JNI_GetCreatedJavaVMs
       GetFileSystem GetFSFromClient SetFSHandleType GetClientFromFS GetClientFromFs
       getVorlAccessBits vorl::fs::removeRecursive)
mapfile -tO "${#named[@]}" named < <(grep -oP '\b(hdfs|hadoop|read)\w+(?=\()' "$dir/usr/include/vorl/hdfs.h")
mapfile -tO "${#named[@]}" named < <(grep -oP '\bstreams_\w+(?=\()' "$dir/usr/include/vorl/streams.h")
mapfile -tO "${#named[@]}" named < <(grep -oP '\b(hb|vdb)_\w+(?=\(|, \d\))' "$dir/usr/include/vorl/tables.h" |
  sed 's/^vdb_repl_set_refreshnow/vorl::db::&/')
mapfile -tO "${#named[@]}" named < <(grep -oP '^VORL_TABLE_WRITER \S+ \K\w+' "$dir/usr/include/vorl/table_writer.h" |
  sed 's/^/vorl::fs::/')
named+=(vorl::db::{populate_family_name,vdb_set_client_inode,vdb_set_cluster_table})
# It must also export the functions for a mount.
mapfile -tO "${#named[@]}" named < <(echo convertToFidMsg
  grep -ohP '^\w+\** \K\w+(?=\()' "$dir"/usr/include/vorl/fuse_{api,support}.h)
for name in "${named[@]}"; do
  grep -qxF "$name" <<<"$shown" || { echo "libvorlclient.so lacks $name" >&2; exit 1; }
done
stray=$(grep -vE '^(Java_|getVorlBuildVersion|vorl_build_version)' <<<"$shown" |
  grep -vxFf <(printf '%s\n' "${named[@]}") || true)
if [ -n "$stray" ]; then
  echo "libvorlclient.so shows what it should hide:" >&2
  head <<<"$stray" >&2
  exit 1
fi
