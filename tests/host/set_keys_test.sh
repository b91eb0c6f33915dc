#!/bin/bash
# The installation puts its own keys into a host's file, once, and leaves every other line alone.
set -euo pipefail
cd "$TMPDIR"
set_keys=$OLDPWD/deploy/set-keys
mine=$'# mine\nlisten=NO\nbanner=Hello = you\nlisten=MAYBE'
echo "$mine" >conf
printf '%s\n' '# ours' listen=YES umask=027 >wanted
"$set_keys" conf wanted
diff conf <(printf '%s\n' '# mine' listen=YES 'banner=Hello = you' '# ours' umask=027)
diff conf.before-zarnstorage <(echo "$mine")
echo umask=022 >>conf  # his own choice since then
cp conf chosen
"$set_keys" conf wanted
diff conf chosen
