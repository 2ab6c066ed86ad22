import { expect, it } from 'vitest'
import { builtinAvatarUrl, parseAvatarUrl, shownAvatarUrl } from './avatar-url.ts'

const ALICE = 'a'.repeat(32)
const BOB = 'b'.repeat(32)
const PHOTO = `avatar/${'0f'.repeat(32)}`

it('reads the addresses that it makes', () => {
  expect(parseAvatarUrl(builtinAvatarUrl(ALICE, 'clay-01'))).toEqual({
    account: ALICE,
    kind: 'builtin',
    id: 'clay-01',
    ref: 'builtin:clay-01',
  })
  for (const ref of [PHOTO, 'builtin:clay-01']) {
    const address = { account: ALICE, kind: 'group', id: BOB, ref }
    expect(parseAvatarUrl(shownAvatarUrl(ALICE, 'group', BOB, ref))).toEqual(address)
  }
})

it.each([
  `quorl-avatar://${ALICE.toUpperCase()}/builtin/clay-01`,
  `quorl-avatar://${ALICE}:80/builtin/clay-01`,
  `quorl-avatar://me@${ALICE}/builtin/clay-01`,
  `quorl-avatar://${ALICE}/builtin/clay-01?a`,
  `quorl-avatar://${ALICE}/builtin/clay-01#a`,
  `quorl-avatar://${ALICE}/builtin/clay-99`,
  `quorl-avatar://${ALICE}/user/${BOB}/${PHOTO}`,
  `quorl-avatar://${ALICE}/user/${BOB}/builtin%3Aclay-99`,
  `quorl-avatar://${ALICE}/user/${BOB}/%E0%A4%A`,
  `quorl-avatar://${ALICE}/user/../${BOB}/builtin%3Aclay-01`,
  `quorl-avatar://${ALICE}/draft/0d6f6f0a-93a7-4a4c-8f9f-0b7b8f1c2d3e`,
  `https://${ALICE}/builtin/clay-01`,
  '',
])('takes nothing else for one: %s', (url) => {
  expect(parseAvatarUrl(url)).toBeUndefined()
})
