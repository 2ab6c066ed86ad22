interface Picture {
  readonly type: string
  readonly body: Uint8Array
}

interface Kept {
  readonly picture: Promise<Picture>
  /** None until it is there. */
  bytes: number
}

/** Enough for all that a window shows at once. */
const MOST_BYTES = 48 * 1024 * 1024

/**
 * Pictures are converted once, although the page asks again whenever it draws one. Their files never
 * change: the name of each is made from its bytes. What was not asked for the longest goes first.
 */
export function createPictureMemory(
  convert: (uri: string) => Promise<Picture>,
  mostBytes = MOST_BYTES,
) {
  const pictures = new Map<string, Kept>()
  let total = 0

  function makeRoom(): void {
    for (const [uri, { bytes }] of pictures) {
      if (total <= mostBytes) return
      if (bytes > 0) pictures.delete(uri)
      total -= bytes
    }
  }

  function open(uri: string): Kept {
    const kept: Kept = { picture: convert(uri), bytes: 0 }
    kept.picture.then(
      ({ body }) => {
        kept.bytes = body.length
        total += body.length
        makeRoom()
      },
      () => pictures.delete(uri),
    )
    return kept
  }

  return {
    get(uri: string): Promise<Picture> {
      const kept = pictures.get(uri) ?? open(uri)
      pictures.delete(uri)
      pictures.set(uri, kept)
      return kept.picture
    },
  }
}
