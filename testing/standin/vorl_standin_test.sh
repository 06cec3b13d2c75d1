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
eval "$("$1" --table /d/t:f,g --json-table /j <<<$'split /d/t m\ntablets /j\nmove /no k' 2>"$said" &)"
for ((i = 0; i < 300; ++i)); do
  ! grep -q 'No such file' "$said" || break
  sleep 0.1
done
kill "$STANDIN_PID"
ranges=$(grep -o '^\[.*)' "$said" | tr -d '\n')
rm "$said"
[ "$ranges" = "[, m)[m, )[, )" ] || fail "other tablets: $ranges"

! "$1" --table /t 2>/dev/null || fail "a table without families"
! "$1" --servers 0 2>/dev/null || fail "a cluster without servers"
