#!/bin/sh
# What keeps the machine safe from the tests is in place, before a test relies on it.
set -eux
test "$(stat -f -c %T /etc)" = overlayfs
for program in systemctl apt-get wipefs mkfs.ext4 date /usr/bin/date /sbin/sysctl; do
    cmp scripts/stand-in "$(command -v $program)"
done

# Calls are written down, and answered as a test likes.
export ZARN_COMMANDS=$TMPDIR/commands ZARN_ANSWERS=$TMPDIR
printf '#!/bin/sh\necho active' >"$TMPDIR/systemctl"
chmod +x "$TMPDIR/systemctl"
test "$(systemctl is-active vsftpd)" = active
test "$(systemd-run --quiet --wait echo done)" = done
date +%s >/dev/null
test "$(cat "$ZARN_COMMANDS")" = "systemctl is-active vsftpd
systemd-run --quiet --wait echo done"

# Accounts are real here.
id vovirud
useradd --no-create-home --gid ftpbackup guest
test "$(id -gn guest)" = ftpbackup
