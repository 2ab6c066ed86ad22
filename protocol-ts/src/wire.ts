/** The Protocol Buffers encoding. The reader refuses damaged input instead of guessing. */

export const VARINT = 0
export const LENGTH_DELIMITED = 2
const [FIXED_64, START_GROUP, END_GROUP, FIXED_32] = [1, 3, 4, 5]

/** Whatever follows this tag is not read: it ends a group that the message is not in, or is none. */
export const endsMessage = (tag: number): boolean => tag === 0 || (tag & 7) === END_GROUP

export class Writer {
  readonly #output: number[] = []

  /** A negative number is written as its two's complement in 64 bits. */
  varint(value: number | bigint): this {
    let rest = BigInt.asUintN(64, BigInt(value))
    for (; rest > 127n; rest >>= 7n) this.#output.push(Number(rest & 127n) | 128)
    this.#output.push(Number(rest))
    return this
  }

  bytes(value: Uint8Array): this {
    this.varint(value.length)
    for (const byte of value) this.#output.push(byte)
    return this
  }

  finish(): Uint8Array {
    return Uint8Array.from(this.#output)
  }
}

export class Reader {
  readonly #input: Uint8Array
  #position = 0

  constructor(input: Uint8Array) {
    this.#input = input
  }

  get eof(): boolean {
    return this.#position === this.#input.length
  }

  varint(): bigint {
    let value = 0n
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const [byte] = this.take(1)
      value |= BigInt(byte & 127) << shift
      if (byte < 128) return BigInt.asUintN(64, value)
    }
    throw new Error('proto: a number of more than ten bytes')
  }

  tag(): number {
    return Number(BigInt.asUintN(32, this.varint()))
  }

  /** The next bytes, which still belong to the input. */
  take(length = this.#input.length - this.#position): Uint8Array {
    const end = this.#position + length
    if (end > this.#input.length) throw new RangeError('proto: the input ends too early')
    const bytes = this.#input.subarray(this.#position, end)
    this.#position = end
    return bytes
  }

  /** The next length, and as many bytes. */
  delimited(): Uint8Array {
    return this.take(Number(this.varint()))
  }

  /** Steps over one value, or over a whole group with the groups in it. */
  skip(tag: number): void {
    let groups = 0
    for (let wire = tag & 7; ; wire = this.tag() & 7) {
      if (wire === VARINT) this.varint()
      else if (wire === FIXED_64) this.take(8)
      else if (wire === LENGTH_DELIMITED) this.delimited()
      else if (wire === START_GROUP) groups++
      else if (wire === END_GROUP) groups--
      else if (wire === FIXED_32) this.take(4)
      else throw new Error(`proto: unsupported wire type ${wire}`)
      if (groups === 0) return
    }
  }
}
