/*
 * Writes an invite as a link and reads links back, including older, capitalised and damaged ones.
 * The accepted cases state only how they differ from `invite`.
 */
import { expect, it } from 'vitest'
import { encodePrivacyInvite, type PrivacyInvite, parsePrivacyInvite } from './privacy-invite.ts'

const gid = '0123456789abcdef'.repeat(2)
const ownerAnon = 'ab'.repeat(32)
const invite: PrivacyInvite = {
  gid,
  ver: 3,
  expiry: 0,
  ownerSig: '+/8=',
  ownerAnon,
  name: '群.A b',
}
/**
 * The signature '+/8=' travels as '-_8', in the base64 variant for URLs and without padding.
 */
const fields = `3.0.-_8.${ownerAnon}`
/**
 * The dot stays unescaped; it does no harm because the name is the last field and takes the rest
 * of the link.
 */
const name = '%E7%BE%A4.A%20b'

it('writes a link', () => {
  expect(encodePrivacyInvite(invite)).toBe(`quorl://pgroup/${gid}#${fields}.${name}`)
  // Half of a surrogate pair becomes U+FFFD, where `encodeURIComponent` alone would throw.
  expect(encodePrivacyInvite({ ...invite, name: 'a\ud83d' })).toMatch(/\.a%EF%BF%BD$/)
})

it.each([
  ['as it was written', `quorl://pgroup/${gid}#${fields}.${name}`, {}],
  ['of the older kind', ` vorlink://pgroup/${gid}#${fields}.${name}\n`, {}],
  ['in capitals', `quorl://pgroup/${gid.toUpperCase()}#3.0.-_8.${'AB'.repeat(32)}.${name}`, {}],
  ['with a damaged name', `quorl://pgroup/${gid}#${fields}.%E7%`, { name: '' }],
  ['without a version', `quorl://pgroup/${gid}#.9.-_8.${ownerAnon}.${name}`, { ver: 0, expiry: 9 }],
])('reads a link %s', (_, link, differences) => {
  expect(parsePrivacyInvite(link)).toEqual({ ...invite, ...differences })
})

// Among these are an owner key of 63 digits, which the pattern refuses, and 'Infinity', which
// passes the pattern but not the check for finite numbers.
it.each([
  undefined,
  `https://pgroup/${gid}#${fields}.${name}`,
  `quorl://pgroup/${gid}`,
  `quorl://pgroup/${gid}0#${fields}.${name}`,
  `quorl://pgroup/${gid}#${fields}`,
  `quorl://pgroup/${gid}#${fields.slice(0, -1)}.${name}`,
  `quorl://pgroup/${gid}#x.0.-_8.${ownerAnon}.${name}`,
  `quorl://pgroup/${gid}#1.Infinity.-_8.${ownerAnon}.${name}`,
])('reads nothing from %s', (link) => expect(parsePrivacyInvite(link)).toBeNull())
