#!/usr/bin/env bash
# Tests vorl-standin from its first line to its last: vorl_standin_test.sh PROGRAM
set -euo pipefail
fail() { echo "$1" >&2; exit 1; }

eval "$("$1" --servers 2 --name c1 &)"
trap 'kill "$STANDIN_PID" 2>/dev/null || true' EXIT
[[ "$(<"$VORL_HOME/conf/vorl-clusters.conf")" =~ ^c1\ 127\.0\.0\.1:([0-9]+)$ ]] ||
  fail "an odd clusters file"
(exec 3<>"/dev/tcp/127.0.0.1/${BASH_REMATCH[1]}") || fail "no location service at its port"

kill "$STANDIN_PID"
for ((i = 0; i < 100; ++i)); do
  [ -e "$VORL_HOME" ] || break
  sleep 0.1
done
[ ! -e "$VORL_HOME" ] || fail "the install root is still there"

folder=$(mktemp -d)
eval "$("$1" --secure --root "$folder/it's new" &)"
[[ "$(<"$VORL_HOME/conf/vorl-clusters.conf")" =~ ^standin\ secure=true\ 127 ]] ||
  fail "a secure cluster that doesn't say so"
[[ "$(<"$VORL_TICKETFILE_LOCATION")" == "standin "* ]] || fail "no ticket"
! "$1" --driven --root "$VORL_HOME" </dev/null 2>/dev/null || fail "it hides a cluster that runs"
grep -q secure "$VORL_HOME/conf/vorl-clusters.conf" || fail "it has hidden a cluster that runs"
kill "$STANDIN_PID"
rm -r "$folder"

said=$(mktemp)
eval "$("$1" --table /d/t:f,g --json-table /j --stream /s:2 <<<$'split /d/t m\ntablets /j\ntablets /s\nmove /no k' 2>"$said" &)"
for ((i = 0; i < 300; ++i)); do
  ! grep -q 'No such file' "$said" || break
  sleep 0.1
done
kill "$STANDIN_PID"
! grep 'once you have set' "$said" || fail "half a sentence, for a shell that reads the rest"
ranges=$(grep -o '^\[.*)' "$said" | tr -d '\n')
rm "$said"
[ "$ranges" = "[, m)[m, )[, )[, )" ] || fail "other tablets: $ranges"

root=$(mktemp -d)
answers=$(TMPDIR=/nowhere "$1" --driven --root "$root/new" --servers 1 <<'END'
entry /d 66c3a4 file
entry /d 74 device 4 7
entry /d 7 file
put /d/kv 5 five
tree /d
fault 28 1 status=5 sometimes
calls 28 1
kill 1
END
)
[ -s "$root/new/conf/vorl-clusters.conf" ] || fail "no clusters file in the given root"
rm -r "$root"
[ "$(cut -d: -f1 <<<"$answers" | xargs)" = \
  "ok ok ok failed ok /d/fä /d/kv /d/t ok failed 0 ok failed" ] || fail "other answers: $answers"

! said=$(TMPDIR=/nowhere "$1" --driven 2>&1 </dev/null) || fail "it runs without an install root"
[[ "$said" == vorl-standin:*/nowhere* ]] || fail "a refusal without a reason: $said"
! "$1" --table /t 2>/dev/null || fail "a table without families"
! "$1" --servers 0 2>/dev/null || fail "a cluster without servers"

home=$(mktemp -d)
mkdir "$home/conf"
for hosts in 10.0.0.1:7222 '127.0.0.1;10.0.0.1' '127.0.0.1:1 locator.example.org'; do
  echo "prod secure=true $hosts" >"$home/conf/vorl-clusters.conf"
  ! said=$("$1" --driven --root "$home" 2>&1 </dev/null) || fail "it overwrites the cluster at $hosts"
  [[ "$said" == *"$home/conf/vorl-clusters.conf"* ]] || fail "a refusal that tells no file: $said"
  [ "$(find "$home" -type f -exec cat {} +)" = "prod secure=true $hosts" ] || fail "it has written"
done
echo 'old secure=true 127.0.0.1:1' >"$home/conf/vorl-clusters.conf"
echo 'fs.vorl.threads=3' >"$home/conf/dbclient.conf"
[ "$("$1" --driven --root "$home" </dev/null)" = ok ] || fail "it refuses the folder of a stand-in"
[[ "$(<"$home/conf/vorl-clusters.conf")" == standin* ]] || fail "the clusters file is still old"
[ "$(<"$home/conf/dbclient.conf")" = 'fs.vorl.threads=3' ] || fail "settings are gone"
rm -r "$home"

# Starts the program as nohup and an interactive shell's "$(... &)" do. If a signal ended it, its
# next answer wouldn't come.
coproc { trap '' HUP TSTP; exec env --default-signal=INT "$1" --driven --servers 1; }
patient=$COPROC_PID
told() { read -rt 20 -u "${COPROC[0]}" answer && [ "$answer" = "$1" ]; }
told ok || fail "it doesn't start"
kill -INT "$patient"
kill -HUP "$patient"
echo 'calls 28 1' >&"${COPROC[1]}"
told 0 || fail "it ends by a signal that is for others"
kill "$patient"
wait "$patient" || fail "it ends with $?"
