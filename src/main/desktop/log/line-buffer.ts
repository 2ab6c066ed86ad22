const MAX_BYTES = 4 * 1024 * 1024

/** Lines that wait to be written. When there are too many, the oldest are dropped. */
export function createLineBuffer(maxLines: number) {
  let lines: string[] = []
  let bytes = 0
  let dropped = 0

  return {
    get bytes() {
      return bytes
    },
    get dropped() {
      return dropped
    },

    add(line: string): void {
      lines.push(line)
      bytes += Buffer.byteLength(line)
      while (lines.length > maxLines || bytes > MAX_BYTES) {
        bytes -= Buffer.byteLength(lines.shift() ?? '')
        dropped++
      }
    },

    take(): string[] {
      const taken = lines
      lines = []
      bytes = 0
      return taken
    },

    /** For lines that were taken and could not be written. */
    countDropped(count: number): void {
      dropped += count
    },
  }
}
