/** Writes Protocol Buffers fields, exactly those that it is asked for, empty and zero ones too. */
export class Writer {
  #output = new Uint8Array(64)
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

  /** Bytes, a text's UTF-8 bytes, or a nested message's encoded ones. */
  bytes(field: number, value: Uint8Array): this {
    this.tag(field, 2).#number(value.length)
    this.#reserve(value.length)
    this.#output.set(value, this.#length)
    this.#length += value.length
    return this
  }

  finish(): Uint8Array {
    return this.#output.slice(0, this.#length)
  }

  #number(value: number): this {
    this.#reserve(10)
    let high = Math.floor(value / 2 ** 32) >>> 0
    let low = value >>> 0
    while (high > 0 || low > 127) {
      this.#output[this.#length++] = (low & 127) | 128
      low = ((high << 25) | (low >>> 7)) >>> 0
      high >>>= 7
    }
    this.#output[this.#length++] = low
    return this
  }

  #reserve(more: number): void {
    const needed = this.#length + more
    if (needed <= this.#output.length) return
    const grown = new Uint8Array(Math.max(needed, this.#output.length * 2))
    grown.set(this.#output.subarray(0, this.#length))
    this.#output = grown
  }
}
