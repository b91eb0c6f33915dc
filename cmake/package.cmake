# The Debian package: `cpack` in a release build. The program folder is /opt/zarnstorage; what stands
# elsewhere on the host is listed in deploy/set-up-host.
install(TARGETS zarnstorage DESTINATION .)
install(DIRECTORY ${CMAKE_BINARY_DIR}/static DESTINATION . PATTERN zarnstorage-help-*.pdf EXCLUDE)
install(DIRECTORY deploy DESTINATION . USE_SOURCE_PERMISSIONS PATTERN debian EXCLUDE)
# What other services go on needing without the panel, their settings and the access list, is put there by
# deploy/set-up-host alone: dpkg would take it away with the package, and not only when that is purged.
install(DIRECTORY deploy/host/ DESTINATION / USE_SOURCE_PERMISSIONS
        PATTERN "*.d" EXCLUDE PATTERN system-generators EXCLUDE PATTERN zarn-firewall.service EXCLUDE)

# What the panel calls and what answers in front of it.
set(packages "systemd, dbus, apache2, vsftpd, openntpd, openssl, ca-certificates, python3, passwd, procps, e2fsprogs, util-linux-extra, iproute2, iptables, cron, logrotate, fdisk, ifupdown, isc-dhcp-client | dhcp-client, tzdata${JOB_LIBRARY_PACKAGES}")
file(WRITE ${CMAKE_BINARY_DIR}/deploy/packages "${packages}")
install(FILES ${CMAKE_BINARY_DIR}/deploy/packages DESTINATION deploy)
install(FILES deploy/debian/copyright DESTINATION /usr/share/doc/zarnstorage)

set(CMAKE_INSTALL_PREFIX /opt/zarnstorage)
set(CPACK_SET_DESTDIR ON)
set(CPACK_INSTALL_PREFIX /opt/zarnstorage)
set(CPACK_GENERATOR DEB)
set(CPACK_STRIP_FILES OFF)  # the log names the functions in which errors arose
set(CPACK_PACKAGE_NAME zarnstorage)
set(CPACK_PACKAGE_VENDOR ZarnStorage)
set(CPACK_PACKAGE_CONTACT "ZarnStorage <support@zarnstorage.example>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Storage and backup appliance for several customers")
set(CPACK_DEBIAN_PACKAGE_DESCRIPTION
    "Backups arrive over FTP and FTPS, people manage and share their files in a web\npanel, and guests use links that expire.")
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION admin)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
find_program(SHLIBDEPS dpkg-shlibdeps REQUIRED)  # without it the package would depend on no library
set(CPACK_DEBIAN_PACKAGE_DEPENDS "${packages}")
set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA
    ${CMAKE_SOURCE_DIR}/deploy/debian/postinst ${CMAKE_SOURCE_DIR}/deploy/debian/prerm
    ${CMAKE_SOURCE_DIR}/deploy/debian/postrm)
set(CPACK_DEBIAN_PACKAGE_CONTROL_STRICT_PERMISSION ON)
include(CPack)
