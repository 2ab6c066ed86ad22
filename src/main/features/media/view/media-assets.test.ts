import { expect, it } from 'vitest'
import { chatAssetName } from './media-assets.ts'

it.each([
  ['file', 'application/pdf', 'C:\\old\\plan.pdf', 'plan.pdf'],
  ['file', 'image/png', '../..', 'file.png'],
  ['image', 'image/jpeg', undefined, 'image.jpg'],
  ['voice', 'audio/mpeg', undefined, 'voice.mp3'],
  ['file', 'constructor', undefined, 'file'],
] as const)('calls a %s of the type %s and the name %j %s', (kind, mime, name, expected) => {
  expect(chatAssetName(kind, mime, name)).toBe(expected)
})
