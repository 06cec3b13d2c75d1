package com.vorl.security;

/** The users and groups of this host. Unknown ones throw a SecurityException. */
public class UnixUserGroupHelper {
  static { System.loadLibrary("vorlclient"); }

  public native int getUserId(String user);

  /** The primary group comes first. */
  public native int[] getGroups(String user);

  public native int getGroupId(String group);
  public native String getUsername(int uid);
  public native String getGroupname(int gid);

  /** Makes this process run as `user`, and with the user's groups if it ran as root. */
  public native void setUID(String user);

  public native String getLoggedinUsername();
}
