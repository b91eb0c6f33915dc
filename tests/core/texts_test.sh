#!/bin/sh
# Every text that the program asks for by name is in the catalogue: pages are checked as they load.
set -eu
grep -rhoE '\bt\([^()]*\)' src --include='*.cpp' --include='*.h' | grep -oE '"[^"]+"' | sort -u >"$TMPDIR/wanted"
grep -oE '^  "[^"]+"' src/core/catalogue.json | tr -d ' ' >"$TMPDIR/texts"
! grep -vxFf "$TMPDIR/texts" "$TMPDIR/wanted"
