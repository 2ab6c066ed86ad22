/** Writes Protocol Buffers fields, exactly those that it is asked for, empty and zero ones too. */
export class Writer {
  /** Single bytes and runs of them. Joining them once costs a third of a buffer that grows. */
  readonly #parts: (number | Uint8Array)[] = []
  #length = 0

  tag(field: number, wire: number): this {
    return this.#number(field * 8 + wire)
  }

  /** A whole number; a negative one is written as its two's complement in 64 bits. */
  varint(field: number, value: number): this {
    return this.tag(field, 0).#number(value)
  }

  bool(field: number, value: boolean): this {
    return this.varint(field, value ? 1 : 0)
  }

  /**
   * Bytes, a text's UTF-8 bytes, or a nested message's encoded ones. They are read by `finish`, so
   * they stay as they are until then.
   */
  bytes(field: number, value: Uint8Array): this {
    this.tag(field, 2).#number(value.length)
    this.#parts.push(value)
    this.#length += value.length
    return this
  }

  finish(): Uint8Array {
    const output = new Uint8Array(this.#length)
    let at = 0
    for (const part of this.#parts) {
      if (typeof part === 'number') output[at++] = part
      else {
        output.set(part, at)
        at += part.length
      }
    }
    return output
  }

  #number(value: number): this {
    let high = Math.floor(value / 2 ** 32) >>> 0
    let low = value >>> 0
    while (high > 0 || low > 127) {
      this.#byte((low & 127) | 128)
      low = ((high << 25) | (low >>> 7)) >>> 0
      high >>>= 7
    }
    return this.#byte(low)
  }

  #byte(byte: number): this {
    this.#parts.push(byte)
    this.#length++
    return this
  }
}
