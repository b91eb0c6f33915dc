// Apache, the front end of the panel: all ports that browsers reach are its own.
#pragma once

#include <string>

namespace zarn::host {

std::string apache_control();  // the program that checks its sites; "" without Apache
// With its files as they are. A running Apache goes on whatever mistake somebody makes in any of
// them, until it is restarted.
bool apache_could_start();
void apache(const char* action);  // "reload-or-restart"; "restart" only where it could start
bool port_in_use(int port, bool over_ipv6 = false);
// Whether Apache could listen there on every address. It ends, with all of its sites, where it can't.
bool port_is_free(int port);

// Whether visitors of the panel get this certificate, in PEM; also true when nobody can tell.
bool apache_shows(const std::string& certificate);

// Has Apache take its sites anew; false when the port isn't open then, or still is.
bool apache_bind(int port, bool wanted);

// Where Apache has started without IPv6, none of its ports is open there. No reload changes that.
bool apache_lacks_ipv6();
// Starts it anew as soon as nobody is connected: that would cut uploads and downloads.
void bring_ipv6_to_apache();

}  // namespace zarn::host
