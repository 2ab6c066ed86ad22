/** The lenient side, for what people type, see and compare. The crypto SDK has the strict test. */

const METHOD_PREFIX = /^did:[a-z]+:/i
const ACCEPTED = /^(did:(vq|vorlink):)?[0-9a-fA-F]{32}$/
const SHORT_DID_KEEP = 3

export const isValidDid = (text: string): boolean => ACCEPTED.test(text.trim())

/** What stands after the method, as it was written. */
export const didHex = (did: string): string => did.replace(METHOD_PREFIX, '').replaceAll('-', '')

/** The same for every way to write an account: what accounts are compared and looked up by. */
export const didKey = (did: string): string => didHex(did).toLowerCase()

export function shortDid(did: string): string {
  const body = didHex(did)
  if (body.length <= 2 * SHORT_DID_KEEP) return body
  return `${body.slice(0, SHORT_DID_KEEP)}…${body.slice(-SHORT_DID_KEEP)}`
}

/** Puts a method before a bare body; what has one stays as it is, and nothing is checked. */
export function normalizeDid(input: string): string {
  const did = input.trim()
  return METHOD_PREFIX.test(did) ? did : `did:vq:${did.replaceAll('-', '')}`
}

/** The one form of an account's name: two of them are equal when the accounts are. */
export function canonicalDid(did: string): string {
  const body = didHex(did).trim().toLowerCase()
  if (/^[0-9a-f]{32}$/.test(body)) return `did:vq:${body}`
  throw new Error(`[did] 不是合法 DID,无法产出规范形式(需 32 位 hex):${JSON.stringify(did)}`)
}
