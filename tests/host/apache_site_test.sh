#!/bin/bash
# A site of Apache that a release has brought gives way to the newest; what somebody has changed stays.
set -euo pipefail
mount -t tmpfs var /var
sites=/etc/apache2/sites-available site=$sites/zarnstorage.conf now=deploy/apache/zarnstorage.conf
mkdir -p $sites /etc/apache2/conf-enabled
grep -qF "$(sha256sum <$now | cut -c -64)" deploy/apache/released-sites ||
    { echo "A new site: its sum belongs into deploy/apache/released-sites."; exit 1; }

# The next release, with a site of its own.
cp -r deploy/apache "$TMPDIR/next"
sed -i '1s/v[0-9.]*$/v9/; $a # newest' "$TMPDIR/next/zarnstorage.conf"
failed=0
after() {  # WHAT SITE BROUGHT WANTED: "-" stands for none
    rm -f $sites/*
    [ "$2" = - ] || printf '%s\n' "$2" >$site
    [ "$3" = - ] || printf '%s\n' "$3" >$site.brought
    bash "$TMPDIR/next/apply-web-redirects.sh" >"$TMPDIR/said"
    [ "$(cat $site)" = "$4" ] || { echo "$1: $(head -1 $site) ... $(tail -1 $site)"; failed=1; }
}
released=$(cat $now) newest=$(cat "$TMPDIR/next/zarnstorage.conf")
changed="$released
# mine"
after "a new host" - - "$newest"
after "untouched" "$released" "$released" "$newest"
after "untouched, without a note" "$released" - "$newest"
after "untouched after a downgrade" "$released" "$newest" "$newest"
after "of a release that nobody here knows" "# zarnstorage-vhost v5" "# zarnstorage-vhost v5" "$newest"
after "without its mark" "$(tail -n +2 $now)" "$released" "$newest"
after "changed" "$changed" "$released" "$changed"
after "changed, without a note" "$changed" - "$changed"
grep -q "kept your own $site" "$TMPDIR/said"
exit $failed
