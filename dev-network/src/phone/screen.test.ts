/*
 * Draws QR codes and checks that codeIn returns a long sign-in code whole and passes over other
 * text.
 */
import QRCode from 'qrcode'
import { expect, it } from 'vitest'
import { codeIn } from './screen.ts'

it('finds the sign-in code in a picture', async () => {
  const code = JSON.stringify({ v: '1', channelId: 'c1'.repeat(32), more: 'd2'.repeat(400) })
  expect(codeIn(await QRCode.toBuffer(code, { scale: 3 }))).toBe(code)
  expect(codeIn(await QRCode.toBuffer('https://example.org'))).toBeUndefined()
})
