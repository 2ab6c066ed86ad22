import { CodeError } from '../lib/index.ts'

export interface Range {
  readonly start: number
  readonly end: number
}

export interface Box extends Range {
  readonly type: string
}

/** Far more than a real file has on the way to its tracks. A crafted one may have millions. */
const MAX_BOXES = 100_000

export const previewFailed = (): Error => new CodeError('ERR_PREVIEW_FAILED')

export type BoxReader = ReturnType<typeof createBoxReader>

/** The boxes of an ISO base media file (ISO/IEC 14496-12), read in place. */
export function createBoxReader(bytes: Buffer) {
  let left = MAX_BOXES

  function readBox(at: number, end: number): Box {
    if (end - at < 8 || left-- === 0) throw previewFailed()
    const type = bytes.toString('latin1', at + 4, at + 8)
    let size = bytes.readUInt32BE(at)
    let header = 8
    if (size === 0) size = end - at
    else if (size === 1) {
      if (end - at < 16) throw previewFailed()
      size = Number(bytes.readBigUInt64BE(at + 8))
      header = 16
    }
    if (size < header || size > end - at) throw previewFailed()
    return { type, start: at + header, end: at + size }
  }

  function* iterateBoxes({ start, end }: Range): Generator<Box> {
    for (let at = start; at < end; ) {
      const box = readBox(at, end)
      yield box
      at = box.end
    }
  }

  return {
    iterateBoxes,

    /** The first box of this type. The whole range is walked, so that damage behind it counts too. */
    first(type: string, range: Range | undefined): Box | undefined {
      let found: Box | undefined
      if (range) for (const box of iterateBoxes(range)) if (box.type === type) found ??= box
      return found
    },
  }
}
