#!/usr/bin/env bash
# The program from its first line to its last: vorl_standin_test.sh PROGRAM
set -euo pipefail
fail() { echo "$1" >&2; exit 1; }

coproc "$1" --servers 2 --name c1
read -r line <&"${COPROC[0]}"
eval "$line"
[[ "$(<"$VORL_HOME/conf/vorl-clusters.conf")" =~ ^c1\ 127\.0\.0\.1:([0-9]+)$ ]] ||
  fail "an odd clusters file"
connect() { (exec 3<>"/dev/tcp/127.0.0.1/$1") 2>/dev/null; }
connect "${BASH_REMATCH[1]}" || fail "no location service at its port"

kill -TERM "$COPROC_PID"
wait "$COPROC_PID" || fail "a failure at the end"
[ ! -e "$VORL_HOME" ] || fail "the install root is still there"
! "$1" --servers 0 2>/dev/null || fail "a cluster without servers"
