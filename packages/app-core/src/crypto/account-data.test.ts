import { describe, expect, it } from 'vitest'
import { b64ToBytes, bytesToB64 } from '../lib/index.ts'
import {
  openContactRemark,
  openSettingsBlob,
  sealContactRemark,
  sealSettingsBlob,
} from './index.ts'

// Everything sealed here was sealed by libsodium.
const pdk = b64ToBytes('/tDKYjRCp9xcPtATvsjS/EFPKbxj3p2iyDXKsqCtv30=')
const remark = 'W1tbW1tbW1tbW1tbW1tbW1tbW1tbW1tb94BId8n0+dpht0iP3BdehQUjTGj2VA=='
const settings = 'XFxcXFxcXFxcXFxcXFxcXFxcXFxcXFxcs2vrp3ddkEsINzKsdpbjqMZfH3DiJgMz6TL70BoPXXY='

const failure = (code: string) => expect.objectContaining({ code })

describe('the remark on a contact', () => {
  const body = 'abababababababababababababababab'

  it('opens however the contact is written', () => {
    expect(openContactRemark(pdk, remark, `did:vq:${body}`)).toBe('小明')
    expect(openContactRemark(pdk, remark, `did:vorlink:${body.toUpperCase()}`)).toBe('小明')

    const own = sealContactRemark(pdk, '小明', `did:vq:${body.toUpperCase()}`)
    expect(b64ToBytes(own)).toHaveLength(24 + 6 + 16)
    expect(openContactRemark(pdk, own, body)).toBe('小明')
  })

  it.each([
    ['another contact', remark, body.replaceAll('a', 'c'), 'REMARK_DECRYPT_FAILED'],
    ['a changed letter', remark.replace('94B', '94C'), body, 'REMARK_DECRYPT_FAILED'],
    ['a nonce alone', remark.slice(0, 32), body, 'INVALID_INPUT'],
    ['nothing', '', body, 'INVALID_INPUT'],
  ])('does not open for %s', (_, sealed, peer, code) => {
    expect(() => openContactRemark(pdk, sealed, peer)).toThrow(failure(code))
  })
})

describe('the settings of an account', () => {
  it('open on each of its devices', () => {
    expect(openSettingsBlob(pdk, settings)).toEqual({ theme: 'dark' })
    expect(openSettingsBlob(pdk, sealSettingsBlob(pdk, { size: 2 }))).toEqual({ size: 2 })
  })

  it.each([
    ['none are stored', pdk, undefined],
    ['they are empty', pdk, ''],
    ['the key is another', new Uint8Array(32), settings],
    ['a remark stands in their place', pdk, remark],
    ['they are cut', pdk, settings.slice(0, -4)],
    ['they are a number', pdk, 'XFxcXFxcXFxcXFxcXFxcXFxcXFxcXFxc/x+I2WLXY8ACtNMImxFA2NM='],
    ['they are null', pdk, 'XFxcXFxcXFxcXFxcXFxcXFxcXFxcXFxcpjzzo/Vwm62WMep3GXSGh0QeL0A='],
    ['they are no JSON', pdk, 'XFxcXFxcXFxcXFxcXFxcXFxcXFxcXFxcs3w4xn03s72ILL0jGdj7rVU='],
    ['they are not sealed', pdk, bytesToB64(new Uint8Array(8))],
  ])('are null where %s', (_, key, sealed) => {
    expect(openSettingsBlob(key, sealed)).toBeNull()
  })
})
