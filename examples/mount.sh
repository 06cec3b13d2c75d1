#!/usr/bin/env bash
# Mounts a stand-in cluster, unpacks an archive there, kills a server and compares.
#   mount.sh VORL-STANDIN VORL-MOUNT FOLDER
set -euo pipefail
standin=$1 daemon=$2 folder=$3
dir=$(mktemp -d) mounter=
mkdir "$dir/cluster"
mkfifo "$dir/typed"
exec 3<>"$dir/typed"
eval "$("$standin" <&3 2>"$dir/standin" &)"
trap '[ -z "$mounter" ] || { kill $mounter; wait $mounter; }; kill "$STANDIN_PID"; rm -r "$dir"' EXIT

"$daemon" "$dir/cluster" 2>"$dir/log" &
until mountpoint -q "$dir/cluster"; do
  if ! kill -0 $! 2>/dev/null; then
    echo "Nothing can be mounted here: $(tail -1 "$dir/log")"
    exit
  fi
  sleep 0.05
done
mounter=$!

echo "\$ tar -c $folder | tar -x -C cluster"
tar -c "$folder" | tar -x -C "$dir/cluster"
echo "$(find "$dir/cluster" -type f | wc -l) files are in the cluster."
echo kill 0 >&3
until grep dead "$dir/standin"; do sleep 0.05; done
echo "\$ diff -r $folder cluster/$folder"
diff -r "$folder" "$dir/cluster/$folder"
echo identical
