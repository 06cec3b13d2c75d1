/* A roles plug-in for tests: everybody is a user, and root an admin. */
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>

#define SHOWN __attribute__((visibility("default")))

SHOWN void getSecurityMembership(uint32_t uid, const char** roles, int count, bool* holds) {
  for (int i = 0; i < count; ++i) {
    holds[i] = strcmp(roles[i], "user") == 0 || (strcmp(roles[i], "admin") == 0 && uid == 0);
  }
}

#ifndef ONLY_WHAT_IS_NEEDED
SHOWN bool validateRolePresence(const char* role) {
  return strcmp(role, "user") == 0 || strcmp(role, "admin") == 0;
}

SHOWN void cleanup(void) {
  puts("The roles are gone.");
}
#endif
