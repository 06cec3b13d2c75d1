package org.apache.hadoop.fs;

public enum ReadOption { SKIP_CHECKSUMS }
