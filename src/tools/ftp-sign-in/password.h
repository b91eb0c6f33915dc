// What the module's two halves, guesses.cpp and home.cpp, know of each other.
#pragma once

// Whether the password that was right a moment ago still lets this account in.
bool still_counts(const char* name);
