#ifndef VORL_EXPORT_H
#define VORL_EXPORT_H

/* Marks what libvorlclient.so shows to the outside; all else stays hidden. */
#define VORL_EXPORT __attribute__((visibility("default")))

#endif
