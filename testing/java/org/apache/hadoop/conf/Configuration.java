package org.apache.hadoop.conf;

/** Settings by key. Here they are the machine's system properties. */
public class Configuration {
  public String get(String key) { return System.getProperty(key); }

  public int getInt(String key, int otherwise) {
    String value = get(key);
    return value == null ? otherwise : Integer.parseInt(value);
  }
}
