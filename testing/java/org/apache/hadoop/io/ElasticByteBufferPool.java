package org.apache.hadoop.io;

import java.nio.ByteBuffer;

/** Makes a new buffer each time. A heap buffer is a slice that begins within its array. */
public class ElasticByteBufferPool implements ByteBufferPool {
  @Override
  public ByteBuffer getBuffer(boolean direct, int length) {
    return direct ? ByteBuffer.allocateDirect(length)
                  : ByteBuffer.allocate(length + 3).position(3).slice();
  }
}
