#!/bin/sh
# The tests build with a key that everybody can read here. A release that believes it reaches no host.
set -eu
openssl genpkey -algorithm ed25519 -out "$TMPDIR/key"
! scripts/release build/test "$TMPDIR/key" http://feed.test 2>"$TMPDIR/said"
grep "doesn't believe this key" "$TMPDIR/said"
