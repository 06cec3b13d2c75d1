package org.apache.hadoop.io;

import java.nio.ByteBuffer;

/** Gives buffers to reads that must copy the bytes. */
public interface ByteBufferPool {
  ByteBuffer getBuffer(boolean direct, int length);
}
