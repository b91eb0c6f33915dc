#!/bin/bash
# Puts the panel's site into Apache, at installation and after each update. A former one is kept beside
# it, and one that somebody has changed stays, unless the mark in its first line is gone.
set -euo pipefail
here=$(dirname "$0")
wanted=$here/zarnstorage.conf
site=/etc/apache2/sites-available/zarnstorage.conf
brought=$site.brought  # as it was put there, which tells whether somebody has changed it since

# The note can be missing or another release's: older ones left none.
nobody_changed() {
    cmp -s $brought $site || grep -qF "$(sha256sum <$site | cut -c -64)" "$here/released-sites"
}
if [ -e $site ] && grep -q '^# zarnstorage-vhost ' $site && ! nobody_changed; then
    echo "zarnstorage: kept your own $site. That of this release is $wanted."
elif ! cmp -s "$wanted" $site; then
    if [ -e $site ]; then
        cp $site $site.bak
        echo "zarnstorage: replaced $site; the former file is $site.bak."
    fi
    cp "$wanted" $site.new
    sync $site.new
    mv $site.new $site  # whole or not at all: without it nobody reaches the panel
fi
if cmp -s "$wanted" $site; then cp $site $brought; fi
# Apache takes all of its new limits, and writes to its own journal, only when it starts anew. That would
# keep everybody out until the last transfer has ended, so while there are any it goes on as it is.
room=/etc/apache2/conf-enabled/zarnstorage-room.conf how=restart
main=$(systemctl show -P MainPID apache2 || true)
if cmp -s "$here/room-for-clients.conf" $room && grep -qs journal.apache2 "/proc/$main/mountinfo" ||
    [[ $(ss -Htnp state established) == *'"apache2"'* ]]; then
    how=reload-or-restart
fi
cp "$here/room-for-clients.conf" $room
# Debian's own site is as open to strangers as ours. One that somebody has changed stays.
default=/etc/apache2/sites-available/000-default.conf
if [ -e $default ] &&
    dpkg-query -W -f '${Conffiles}' apache2 | grep -qF " $default $(md5sum <$default | cut -c -32)"; then
    sed -i 's#ErrorLog .*/error.log#ErrorLog syslog:daemon:apache2#
            s#CustomLog .*/access.log#CustomLog "|/usr/bin/logger -t apache2 -p daemon.info"#' $default
fi
mkdir -p /var/www/zarnstorage-acme
a2enmod -q ssl proxy proxy_http headers rewrite reqtimeout
# Debian's welcome page makes way; a site of the host's own keeps port 80.
if cmp -s /var/www/html/index.html /usr/share/apache2/default-site/index.html; then a2dissite -q 000-default; fi
a2ensite -q zarnstorage
# A running Apache goes on with a mistake in any of its sites, and a restart would end it.
apache2ctl configtest 2>/dev/null || how=reload-or-restart
if [ -d /run/systemd/system ] && systemctl is-enabled -q apache2; then systemctl $how apache2; fi
