#!/usr/bin/env bash
# Installs the library into an empty folder and builds the README's first
# program with it, once through pkg-config and once through CMake.
set -euo pipefail
build=$1 readme=$2
dir=$(mktemp -d)
trap 'rm -rf "$dir"' EXIT

cmake --install "$build" --prefix "$dir/usr" >/dev/null
lib=$(dirname "$(find "$dir/usr" -name libvorlclient.so)")

# The first C block of the README.
sed -n '/^```c$/,/^```$/{/^```/d;p}' "$readme" > "$dir/first.c"
grep -q main "$dir/first.c"

export PKG_CONFIG_PATH=$lib/pkgconfig
# shellcheck disable=SC2046
cc -Wall -Werror "$dir/first.c" -o "$dir/first" \
  $(pkg-config --define-variable=prefix="$dir/usr" --cflags --libs vorlclient)
LD_LIBRARY_PATH=$lib "$dir/first" | tee "$dir/out"
grep -q . "$dir/out"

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

cat > "$dir/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(first C)
find_package(vorlclient 1.0 REQUIRED)
add_executable(first_cmake first.c)
target_link_libraries(first_cmake vorl::vorlclient)
CMAKE
cmake -S "$dir" -B "$dir/build" -DCMAKE_PREFIX_PATH="$dir/usr" >/dev/null
cmake --build "$dir/build" >/dev/null
"$dir/build/first_cmake" | cmp - "$dir/out"

# Its threads outlive a dlclose.
readelf -d "$lib/libvorlclient.so" | grep -q NODELETE || { echo "can be unloaded" >&2; exit 1; }

# Messages, C++ templates and everything internal stay inside.
shown=$(nm -D --defined-only "$lib/libvorlclient.so" | awk '{print $3}' | sed 's/@.*//')
stray=$(grep -vE '^(Java_|getVorlBuildVersion|vorl_build_version|vorl_localtime_init$|SetTraceLevel$)' <<<"$shown" || true)
if [ -n "$stray" ]; then
  echo "libvorlclient.so shows what it should hide:" >&2
  head <<<"$stray" >&2
  exit 1
fi
