/** Base64 as it stands in links and tokens: two other digits, and no filler. */

export const base64ToUrl = (base64: string): string =>
  base64.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')

export function urlToBase64(base64url: string): string {
  const digits = base64url.replaceAll('-', '+').replaceAll('_', '/')
  return digits.padEnd(Math.ceil(digits.length / 4) * 4, '=')
}

/** Fails on other characters. Bytes that are no UTF-8 become U+FFFD. */
export function base64UrlToString(base64url: string): string {
  const bytes = Uint8Array.from(atob(urlToBase64(base64url)), (char) => char.charCodeAt(0))
  return new TextDecoder().decode(bytes)
}
