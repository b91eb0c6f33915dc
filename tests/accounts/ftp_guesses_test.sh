#!/bin/bash
# Who is closed out of an FTP account by wrong passwords, and who isn't.
set -euo pipefail
[ "${1-}" = --beside ] || exec scripts/with-ftp 2121 "$0" --beside

echo /usr/sbin/nologin >>/etc/shells
useradd -M -d / -s /usr/sbin/nologin camera
echo camera >>/etc/vsftpd.userlist
echo camera:right | chpasswd
failed=0
try() {  # PASSWORD [FROM]
    curl -sk --ssl-reqd --retry 9 --retry-connrefused --interface "${2-127.0.0.1}" -o "$TMPDIR/list" \
        -u "camera:$1" ftp://127.0.0.1:2121/ && echo in || echo out
}
expect() {  # WHAT WANTED GOT
    [ "$2" = "$3" ] || { echo "$1: $3"; failed=1; }
}
all() { for word; do try "$word" & done | sort -u; }

expect "two forgotten devices" out "$(all old older old older old older old older old older old older)"
expect "another one in the same house" in "$(try right)"
expect "a guesser" out "$(all 1 2 3 4 5 6 7 8 9)"
expect "a guesser who has found it" out "$(try right)"
expect "the same name from elsewhere" in "$(try right 127.0.0.2)"
notes=$(cat /run/vsftpd/guesses/*)
[ "$(stat -c %a /run/vsftpd/guesses/*)" = 600 ] || { echo "Others can read the notes"; failed=1; }
expect "what is kept" 8 "$(grep -cF ' $y$' <<<"$notes")"
echo camera:new | chpasswd
expect "the new password" in "$(try new)"
expect "a guesser after that" "out out" "$(all 1 2 3 4 5 6 7 8) $(try new)"
exit $failed
