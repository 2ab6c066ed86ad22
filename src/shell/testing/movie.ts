type Part = Buffer | string | number

/** One element of a WebM file: its id in hex, the length in eight bytes, the content. */
function element(id: string, ...parts: Part[]): Buffer {
  const content = Buffer.concat(
    parts.map((part) => {
      if (typeof part === 'string') return Buffer.from(part)
      if (typeof part !== 'number') return part
      const number = Buffer.alloc(8)
      number.writeBigUInt64BE(BigInt(part))
      return number
    }),
  )
  const length = Buffer.alloc(8)
  length.writeBigUInt64BE((1n << 56n) | BigInt(content.length))
  return Buffer.concat([Buffer.from(id, 'hex'), length, content])
}

function seconds(value: number): Buffer {
  const float = Buffer.alloc(8)
  float.writeDoubleBE(value * 1000)
  return float
}

/** The picture in a WebP file is a key frame of a film. */
function keyFrame(webp: Buffer): Buffer {
  const chunk = webp.indexOf('VP8 ')
  return webp.subarray(chunk + 8, chunk + 8 + webp.readUInt32LE(chunk + 4))
}

/** A film that shows each picture for a second, made as long as asked by filling it up. */
export function movie(pictures: readonly Buffer[], size: number): Buffer {
  const filling = element('ec', Buffer.alloc(Math.floor(size / pictures.length)))
  const clusters = pictures.map((picture, second) => {
    const block = Buffer.concat([Buffer.from('81000080', 'hex'), keyFrame(picture)])
    return element('1f43b675', element('e7', second * 1000), element('a3', block), filling)
  })
  const info = element(
    '1549a966',
    element('2ad7b1', 1e6),
    element('4489', seconds(pictures.length)),
  )
  const video = element('e0', element('b0', 64), element('ba', 64))
  const track = element(
    'ae',
    element('d7', 1),
    element('73c5', 1),
    element('83', 1),
    element('86', 'V_VP8'),
    video,
  )
  const tracks = element('1654ae6b', track)

  const cuesAt = (start: number) => {
    let at = start
    const points = clusters.map((cluster, second) => {
      const place = element('b7', element('f7', 1), element('f1', at))
      at += cluster.length
      return element('bb', element('b3', second * 1000), place)
    })
    return element('1c53bb6b', ...points)
  }
  // Its length doesn't depend on what it holds.
  const cues = cuesAt(info.length + tracks.length + cuesAt(0).length)
  const type = element('1a45dfa3', element('4282', 'webm'), element('4287', 2), element('4285', 2))
  return Buffer.concat([type, element('18538067', info, tracks, cues, ...clusters)])
}
