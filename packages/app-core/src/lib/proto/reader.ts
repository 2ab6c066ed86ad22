/**
 * Reads Protocol Buffers fields one by one. Input that is cut off gives what is there and ends the
 * reading; callers check the fields that they need.
 */
export class Reader {
  readonly #input: Uint8Array
  #position = 0

  constructor(input: Uint8Array) {
    // A Buffer's `slice` would share memory.
    this.#input = new Uint8Array(input.buffer, input.byteOffset, input.length)
  }

  get position(): number {
    return this.#position
  }

  get eof(): boolean {
    return this.#position >= this.#input.length
  }

  tag(): { field: number; wire: number } {
    const { low } = this.#varint()
    return { field: low >>> 3, wire: low & 7 }
  }

  /** Exact below 2 to the 53rd. */
  uint(): number {
    const { high, low } = this.#varint()
    return high * 2 ** 32 + low
  }

  /** Exact between plus and minus 2 to the 53rd. */
  int64(): number {
    const { high, low } = this.#varint()
    return (high | 0) * 2 ** 32 + low
  }

  bool(): boolean {
    return this.uint() !== 0
  }

  /** A copy: it neither changes with the input nor keeps it in memory. */
  bytes(): Uint8Array {
    return this.view().slice()
  }

  /** The same bytes in place, for a decoder that copies what it keeps. */
  view(): Uint8Array {
    const length = this.uint()
    const start = this.#position
    this.#advance(length)
    return this.#input.subarray(start, this.#position)
  }

  skip(wire: number): void {
    if (wire === 0) this.#varint()
    else if (wire === 1) this.#advance(8)
    else if (wire === 2) this.#advance(this.uint())
    else if (wire === 5) this.#advance(4)
    else throw new Error(`proto: unsupported wire type ${wire}`)
  }

  #advance(length: number): void {
    this.#position = Math.min(this.#position + length, this.#input.length)
  }

  /** 64 bits in two halves, because a number holds only 53 exactly. Bits beyond them are dropped. */
  #varint(): { high: number; low: number } {
    let high = 0
    let low = 0
    for (let shift = 0; !this.eof; shift += 7) {
      const byte = this.#input[this.#position++]
      const bits = byte & 127
      if (shift < 32) low |= bits << shift
      if (shift === 28) high = bits >>> 4
      else if (shift > 28 && shift < 64) high |= bits << (shift - 32)
      if (byte < 128) break
    }
    return { high: high >>> 0, low: low >>> 0 }
  }
}
