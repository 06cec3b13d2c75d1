package org.apache.hadoop.io;

import java.nio.ByteBuffer;

/** Memory for reads that can't be served in place. */
public interface ByteBufferPool {
  ByteBuffer getBuffer(boolean direct, int length);
}
