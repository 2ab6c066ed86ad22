/*
 * Checks that claims are read from the middle part of a token, and that an unreadable one gives
 * none.
 */
import { expect, it } from 'vitest'
import { decodeJwtClaims, decodeJwtPayload } from './jwt.ts'

const token = (payload: string) => `e30.${Buffer.from(payload).toString('base64url')}.sig`

// Of several audiences the first is taken, and claims that are no text are left out; toEqual
// treats an undefined field as absent.
it.each([
  ['{"sub":"1","name":"é?>","aud":["a","b"],"exp":9}', { sub: '1', name: 'é?>', aud: 'a' }],
  ['{"email":"a@b","iss":7,"aud":"a"}', { email: 'a@b', aud: 'a' }],
  ['{"aud":[7]}', {}],
  ['null', {}],
  ['{', {}],
])('reads the claims of %s', (payload, claims) => {
  expect(decodeJwtClaims(token(payload))).toEqual(claims)
})

it.each(['', 'no token', 'a..b', 'a.*.b'])('reads nothing from %j', (jwt) => {
  expect(decodeJwtPayload(jwt)).toBeUndefined()
})
