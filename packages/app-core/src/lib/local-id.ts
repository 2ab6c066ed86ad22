/** Who sent a message, and under which number. */
export interface MessageAnchor {
  readonly deviceHex: string
  readonly seq: number
}

/** Null for rows that exist only here, and for texts that have not left yet. */
export function anchorFromLocalId(localId: string): MessageAnchor | null {
  const [, deviceHex, digits] = /^(.+):(\d+)$/.exec(localId) ?? []
  const seq = Number(digits)
  return Number.isSafeInteger(seq) && seq > 0 ? { deviceHex, seq } : null
}
