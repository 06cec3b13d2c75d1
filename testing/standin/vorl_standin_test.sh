#!/usr/bin/env bash
# The program from its first line to its last: vorl_standin_test.sh PROGRAM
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

eval "$("$1" --secure &)"
[[ "$(<"$VORL_HOME/conf/vorl-clusters.conf")" =~ ^standin\ secure=true\ 127 ]] ||
  fail "a secure cluster that doesn't say so"
[[ "$(<"$VORL_TICKETFILE_LOCATION")" == "standin "* ]] || fail "no ticket"
kill "$STANDIN_PID"

said=$(mktemp)
eval "$("$1" --table /d/t:f,g --json-table /j --stream /s:2 <<<$'split /d/t m\ntablets /j\ntablets /s\nmove /no k' 2>"$said" &)"
for ((i = 0; i < 300; ++i)); do
  ! grep -q 'No such file' "$said" || break
  sleep 0.1
done
kill "$STANDIN_PID"
ranges=$(grep -o '^\[.*)' "$said" | tr -d '\n')
rm "$said"
[ "$ranges" = "[, m)[m, )[, )[, )" ] || fail "other tablets: $ranges"

root=$(mktemp -d)
answers=$("$1" --driven --root "$root/new" --servers 1 <<'END'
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

! "$1" --table /t 2>/dev/null || fail "a table without families"
! "$1" --servers 0 2>/dev/null || fail "a cluster without servers"
