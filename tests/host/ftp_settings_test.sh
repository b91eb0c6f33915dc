#!/bin/bash
# What a host's FTP service starts with, whatever a former release, Debian or the owner has put there.
set -euo pipefail
unit=deploy/host/lib/systemd/system/vsftpd.service.d deploy=build/test/deploy
file=/etc/vsftpd.conf rules=/etc/pam.d/zarnstorage-ftp module=/usr/local/lib/security/pam_ftp_sign_in.so
failed=0
same() {  # WHAT WANTED GOT
    diff <(echo "$2") <(echo "$3") || { echo "^ $1"; failed=1; }
}

# --- The settings ---
cp $file "$TMPDIR/before"
$unit/owners-settings >/dev/null
chosen=$'ftpd_banner=Mine = yours \\\\o/ \\\\n\nlocal_umask=022\nmax_per_ip=5\nforce_local_data_ssl=NO\n# f\xfcr alle'
upgraded() {
    { echo "$chosen"; cat "$TMPDIR/released"; } >$file
    $unit/owners-settings >"$TMPDIR/said"
    sed 1d $file
}
grep '^[a-z]' >"$TMPDIR/released" <<'END'
listen=YES
listen_ipv6=NO
anonymous_enable=NO
local_enable=YES
write_enable=YES
userlist_enable=YES
userlist_deny=NO
userlist_file=/etc/vsftpd.userlist
chroot_local_user=YES
allow_writeable_chroot=YES
local_umask=027
pam_service_name=vsftpd
pasv_min_port=40000
pasv_max_port=40100
ssl_enable=YES
allow_anon_ssl=NO
force_local_logins_ssl=YES
ssl_tlsv1=NO
ssl_sslv2=NO
ssl_sslv3=NO
ssl_ciphers=HIGH
require_ssl_reuse=NO
rsa_cert_file=/etc/ssl/zarnstorage/cert.pem
rsa_private_key_file=/etc/ssl/zarnstorage/key.pem
use_localtime=YES
xferlog_enable=YES
END
# What each release has changed in the one before it. Clients from then may need the line that stays.
reuse=require_ssl_reuse=NO
while read -r change; do
    sed -i "$change" "$TMPDIR/released"
    same "a release that had: $change" "$chosen"$'\n'$reuse "$(upgraded)"
done <<'END'
$a# Managed by ZarnStorage: FTP and FTPS for backup clients.
s/use_localtime=YES/use_localtime=NO\nforce_dot_files=YES\nutf8_filesystem=YES/
$amax_per_ip=0
s/max_per_ip=0/max_per_ip=300\nchmod_enable=NO/
$acmds_denied=SITE
s/ssl_tlsv1=NO/ssl_tlsv1=YES/
/^userlist/d; s/pam_service_name=.*/pam_service_name=zarnstorage-ftp\nuserlist_enable=NO/
$asyslog_enable=YES
/cmds_denied/d
$acmds_denied=SITE
$alocal_root=/usr/local/lib/security/ftp-home
/chmod_enable\|cmds_denied/d
END

# The service starts while the host is being set up.
printf '%s\n' listen=NO "$chosen" >$file
for start in 1 2 3 4; do $unit/owners-settings >/dev/null & starts+=" $!"; done
for start in $starts; do wait "$start"; done
same "several starts at once" "$chosen" "$(sed 1d $file)"

own=$'listen=NO\nlisten_ipv6=YES\nssl_enable=NO\n'$reuse  # for clients that need it
sed -i 's/^listen=YES/listen=NO/; s/^listen_ipv6=NO/listen_ipv6=YES/; s/^ssl_enable=YES/ssl_enable=NO/' "$TMPDIR/released"
same "a release whose settings its owner has changed" "$chosen"$'\n'"$own" "$(upgraded)"
printf '%s\n' listen=NO listen_ipv6=YES use_localtime=YES pam_service_name=vsftpd ssl_enable=NO >"$TMPDIR/released"
same "Debian's own" "$chosen" "$(upgraded)"

# From now on all that he chooses counts, but for what would let sessions out of their homes.
printf '%s\n' use_localtime=YES max_per_ip=0 pam_service_name=zarnstorage-ftp >>$file
cp $file "$TMPDIR/mine"
$unit/owners-settings
diff $file "$TMPDIR/mine"
mkdir "$TMPDIR/panel"  # which changes it at the same time
printf '#!/bin/sh\necho force_local_logins_ssl=NO >>%s\nexec /bin/grep "$@"\n' $file >"$TMPDIR/panel/grep"
chmod +x "$TMPDIR/panel/grep"
PATH="$TMPDIR/panel:$PATH" $unit/owners-settings
grep -q ^force_local_logins_ssl $file
cp "$TMPDIR/mine" $file
rm -f $rules
$deploy/set-up-ftp-sign-ins
touch /etc/pam.d/mine
printf '%s\n' ' local_root=/srv' chroot_local_user=NO chroot_list_enable=YES $'\tpam_service_name=mine' >>$file
$unit/owners-settings >"$TMPDIR/said"
diff $file "$TMPDIR/mine"
grep -q "local_root=/srv" "$TMPDIR/said"
same "his own rules for PAM" "$(sed 's/include vsftpd/include mine/' deploy/vsftpd.pam)" "$(cat $rules)"
diff $file.before-zarnstorage "$TMPDIR/before"  # through all of this

# --- The rules for PAM ---
own='account required pam_unix.so' keeper="account requisite $module"
former=$(sed "/^auth/s#$module#/opt/zarnstorage/deploy/pam_ftp_guesses.so#; /^account/s#$module#${module%/*}/pam_ftp_home.so#" deploy/vsftpd.pam)
check() {  # WHAT HAD HAS
    touch "${module%/*}/pam_ftp_home.so"
    echo -n "$2" >$rules
    $deploy/set-up-ftp-sign-ins
    same "$1" "$3" "$(cat $rules)"
    [ ! -e "${module%/*}/pam_ftp_home.so" ] || { echo "$1: the former module is still there"; failed=1; }
}
check "as a power cut leaves them: everybody would get in" "" "$(cat deploy/vsftpd.pam)"
check "those of a former release" "$former" "$(cat deploy/vsftpd.pam)"
check "those of a former release that has come back" "${keeper/sign_in/home}"$'\n'"$(cat deploy/vsftpd.pam)" \
    "$keeper"$'\n'"$(grep -vxF "$keeper" deploy/vsftpd.pam)"
check "the owner's" "$own" "$keeper"$'\n'"$own"
check "the owner's, once more" "$keeper"$'\n'"$own" "$keeper"$'\n'"$own"
exit $failed
