/*
 * Runs each text through three readings of a DID: normalising, which accepts anything, the check
 * on what people may enter, and the canonical form, which throws when no account is named.
 */
import { expect, it } from 'vitest'
import { canonicalDid, didHex, isValidDid, normalizeDid, shortDid } from './did.ts'

const body = '0123456789abcdef0123456789abcdef'
const upper = body.toUpperCase()
const dashed = `${body.slice(0, 8)}-${body.slice(8)}`

// Neither check contains the other: a dashed body names an account but may not be entered, while a
// leading space may be entered but names none.
it.each([
  // text, what it normalises to, whether people may enter it, whether it names an account
  [`did:vq:${body}`, `did:vq:${body}`, true, true],
  [`did:vq:${upper}`, `did:vq:${upper}`, true, true],
  [`did:vorlink:${body}`, `did:vorlink:${body}`, true, true],
  [`did:other:${body}`, `did:other:${body}`, false, true],
  [`DID:VQ:${upper}`, `DID:VQ:${upper}`, false, true],
  [upper, `did:vq:${upper}`, true, true],
  [dashed, `did:vq:${body}`, false, true],
  [`did:vq:${body} `, `did:vq:${body}`, true, true],
  [` did:vq:${body}`, `did:vq:${body}`, true, false],
  [`did:v2:${body}`, `did:vq:did:v2:${body}`, false, false],
  [body.slice(1), `did:vq:${body.slice(1)}`, false, false],
  [`${body}0`, `did:vq:${body}0`, false, false],
  [`g${body.slice(1)}`, `did:vq:g${body.slice(1)}`, false, false],
])('reads %j', (text, normal, enterable, names) => {
  expect([normalizeDid(text), isValidDid(text)]).toEqual([normal, enterable])
  if (names) expect(canonicalDid(text)).toBe(`did:vq:${body}`)
  else {
    expect(() => canonicalDid(text)).toThrow(
      `[did] 不是合法 DID,无法产出规范形式(需 32 位 hex):${JSON.stringify(text)}`,
    )
  }
})

it('keeps the case of the body, and shortens it for display', () => {
  expect(didHex(`did:vq:${upper}`)).toBe(upper)
  // Three characters are kept at each end of the body; a text of six has nothing to cut.
  expect([shortDid(`did:vq:${body}`), shortDid('abcdef')]).toEqual(['012…def', 'abcdef'])
})
