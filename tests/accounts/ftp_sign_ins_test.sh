#!/bin/bash
# Who gets in over FTP, on a host whose people change their passwords once a year. The module that counts
# wrong passwords is missing, as it is when a former release has come back.
set -euo pipefail
[ "${1-}" = --beside ] || exec scripts/with-ftp 2121 "$0" --beside

sed -i '/^auth/s|/[^ ]*/pam_ftp_home.so|/gone/pam_ftp_home.so|' /etc/pam.d/zarnstorage-ftp
echo /usr/sbin/nologin >>/etc/shells
failed=0
check() {  # NAME LISTED COMMAND GETS-IN
    useradd -M -d / -s /usr/sbin/nologin "$1"
    echo "$1:word" | chpasswd
    [ "$2" = - ] || echo "$1" >>/etc/vsftpd.userlist
    $3 "$1"
    local got=yes
    curl -sk --ssl-reqd --retry 9 --retry-connrefused -o "$TMPDIR/list" -u "$1:word" ftp://127.0.0.1:2121/ || got=no
    [ $got = "$4" ] || { echo "$1: $got"; failed=1; }
}
check camera listed true yes
check old-camera listed "chage -M 365 -d 2020-01-01" yes
check older-camera listed "chage -M 365 -I 30 -d 2020-01-01" yes
check closed listed "usermod -e 2020-01-01" no
check locked listed "usermod -L" no
check person - true no
unlisted() { rm /etc/vsftpd.userlist; }
check stranger - unlisted no
homeless() { rm /usr/local/lib/security/pam_ftp_home.so; }
check free listed homeless no  # nothing would keep it in its home
exit $failed
