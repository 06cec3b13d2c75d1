#!/usr/bin/env bash
# host_test.sh PROGRAM STANDIN: runs host_test.c with every face in every scene.
set -euo pipefail
program=$1
dir=$(mktemp -d)
eval "$("$2" --table /table:f --stream /stream </dev/null 2>/dev/null &)"
trap 'kill "$STANDIN_PID"; rm -rf "$dir"' EXIT

# An install root without a cluster, one whose cluster doesn't answer, one whose default cluster
# has a name that can't be resolved, and one whose first line doesn't count.
site=$dir/silent/hadoop/hadoop-2.7.0/etc/hadoop
mkdir -p "$dir"/{none,silent,nameless,tabbed}/conf "$site"
touch "$dir"/{none,silent,nameless,tabbed}/conf/dbclient.conf
echo 'silent 127.0.0.1:1' > "$dir/silent/conf/vorl-clusters.conf"
{ echo 'prod rada.invalid'; cat "$VORL_HOME/conf/vorl-clusters.conf"; } \
  > "$dir/nameless/conf/vorl-clusters.conf"
{ printf 'prod\t10.0.0.1\n'; cat "$VORL_HOME/conf/vorl-clusters.conf"; } \
  > "$dir/tabbed/conf/vorl-clusters.conf"
echo '<configuration><property><name>fs.vorl.hardmount</name><value>false</value></property>
      </configuration>' > "$site/core-site.xml"

play() {  # face, scene, install root, what its standard error must name
  local log=$dir/$1.$2.${3:-}.log home=${3:+$dir/$3}
  (
    [ "$2" != closed ] || exec <&- >&- 2>&-
    VORL_HOME=${home:-$VORL_HOME} exec timeout -k 1 120 "$program" "$1" "$2"
  ) 9>"$log" 2>&9 &&
    { [ -z "${4:-}" ] || grep -qF "$4" "$log"; } && return
  echo "host_test $1 $2 ${3:-} has failed:" >&2
  tail -5 "$log" >&2
  return 1
}

plays=()
for face in files tables streams; do
  for scene in exit fork crowd signal closed; do
    play $face $scene & plays+=($!)
  done
  play $face cancel & plays+=($!)
  play $face lost none "$dir/none/conf/vorl-clusters.conf" & plays+=($!)
  play $face lost silent 127.0.0.1:1 & plays+=($!)
  play $face lost nameless \
    "can't resolve rada.invalid of cluster prod. Look at $dir/nameless/conf/vorl-clusters.conf" &
  plays+=($!)
done
for face in files tables; do play $face start & plays+=($!); done
play files plain tabbed "a tab, where only spaces separate" & plays+=($!)
status=0
for pid in "${plays[@]}"; do wait "$pid" || status=1; done
exit $status
