#!/bin/bash
# An update gets the packages that it needs, also where one of the host's sources is gone.
set -euo pipefail
export ZARN_ANSWERS=$TMPDIR/answers
mkdir "$ZARN_ANSWERS"
cp deploy/install-packages "$TMPDIR"
echo "python3, tzdata" >"$TMPDIR/packages"
cat >"$ZARN_ANSWERS/apt-get" <<'END'
#!/bin/sh
case "$*" in
    *update) touch "$TMPDIR/lists"; exit 100 ;;
    satisfy*"python3, tzdata") [ -e "$TMPDIR/lists" ] ;;
    *) exit 2 ;;
esac
END
chmod +x "$ZARN_ANSWERS/apt-get"
"$TMPDIR/install-packages"
