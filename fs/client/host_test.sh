#!/usr/bin/env bash
# host_test.sh PROGRAM STANDIN: runs host_test.c with every face in every scene.
set -euo pipefail
program=$1 standin=$2
dir=$(mktemp -d)
clusters=
trap 'kill $clusters; rm -rf "$dir"' EXIT
new_cluster() {  # its options
  eval "$("$standin" --table /table:f --stream /stream "$@" </dev/null 2>/dev/null &)"
  clusters+=" $STANDIN_PID"
}
new_cluster --secure
ln -s "$VORL_HOME" "$dir/secure"
new_cluster

# Install roots: without a cluster; with one that doesn't answer; whose default cluster has a name
# that can't be resolved; whose core-site.xml names one that can't be; whose first line doesn't count.
site=hadoop/hadoop-2.7.0/etc/hadoop
mkdir -p "$dir"/{none,folder,silent,nameless,unclear,tabbed}/conf "$dir"/{silent,unclear}/$site
touch "$dir"/{none,folder,silent,nameless,unclear,tabbed}/conf/dbclient.conf
mkdir "$dir/folder/conf/vorl-clusters.conf"
echo 'silent 127.0.0.1:1' > "$dir/silent/conf/vorl-clusters.conf"
{ echo 'prod rada.invalid'; cat "$VORL_HOME/conf/vorl-clusters.conf"; } \
  > "$dir/nameless/conf/vorl-clusters.conf"
{ printf 'prod\t10.0.0.1\n'; cat "$VORL_HOME/conf/vorl-clusters.conf"; } \
  > "$dir/tabbed/conf/vorl-clusters.conf"
echo '<configuration><property><name>fs.vorl.hardmount</name><value>false</value></property>
      </configuration>' > "$dir/silent/$site/core-site.xml"
cp "$VORL_HOME/conf/vorl-clusters.conf" "$dir/unclear/conf"
echo '<configuration><property><name>fs.default.name</name><value>vorlfs://a:1,b:1</value></property>
      </configuration>' > "$dir/unclear/$site/core-site.xml"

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
  for scene in exit fork crowd signal closed late heard unheard unsent; do
    play $face $scene & plays+=($!)
  done
  play $face cancel & plays+=($!)
  play $face early secure & plays+=($!)
  play $face lost none "$dir/none/conf/vorl-clusters.conf" & plays+=($!)
  play $face lost folder "can't read $dir/folder/conf/vorl-clusters.conf" & plays+=($!)
  play $face lost silent 127.0.0.1:1 & plays+=($!)
  play $face lost nameless \
    "can't resolve rada.invalid of cluster prod. Look at $dir/nameless/conf/vorl-clusters.conf" &
  plays+=($!)
  play $face lost unclear "can't resolve vorlfs://a:1,b:1 of cluster default. Look at fs.default" &
  plays+=($!)
done
for face in files tables streams; do play $face start & plays+=($!); done
play files plain tabbed "a tab, where only spaces separate" & plays+=($!)
status=0
for pid in "${plays[@]}"; do wait "$pid" || status=1; done

# A program that ends with unsent data must print one warning about it, and any other program none.
for face in files tables streams; do
  for scene in late:0 heard:0 signal:0 unsent:1; do
    told=$(grep -c "unsent data.* for: $face\." "$dir/$face.${scene%:*}..log") || true
    [ "$told" = "${scene#*:}" ] || { echo "host_test: $face $scene is told of $told times" >&2; status=1; }
  done
done
exit $status
