/** FNV-1a over a text's UTF-16 units: the same number for a text on every device. */
export function textHash(text: string): number {
  let hash = 2166136261
  for (let i = 0; i < text.length; i++) {
    hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  }
  return hash >>> 0
}
