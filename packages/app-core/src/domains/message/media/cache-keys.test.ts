/*
 * Checks cache names against a digest that Node's own SHA-256 makes from JSON text written out by
 * hand. A change in the order of the fields, or in the values that stand in for missing ones,
 * therefore fails here. It also covers the references for which no name is given.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { fileCacheKey, imageCacheKey, mediaCacheKey } from './index.ts'

/**
 * Upper case on purpose: keyOf expects the account part in lower case.
 */
const OWNER = `did:vq:${'AB'.repeat(16)}`
const MIB = 1024 * 1024
const ref = (size: number) => ({
  sha256: 'cd'.repeat(32),
  ck: `${'A'.repeat(43)}=`,
  nonce: 'B'.repeat(32),
  size,
})
const identity = (size: number) =>
  `["${'cd'.repeat(32)}","${'A'.repeat(43)}=","${'B'.repeat(32)}",${size}]`
const keyOf = (text: string) =>
  `${'ab'.repeat(16)}/${createHash('sha256').update(text).digest('hex')}`

it('names an object by everything that identifies it', () => {
  expect(imageCacheKey(OWNER, ref(5))).toBe(keyOf(identity(5)))
  const image = { mime: 'image/png', ref: ref(5) }
  // An item without chunks counts as version 1 with chunk size 0, and its one reference stands in
  // a list.
  expect(mediaCacheKey(OWNER, image)).toBe(keyOf(`["image/png",1,0,5,[${identity(5)}]]`))
  const refs = [ref(8 * MIB), ref(1)]
  const fileChunks = { version: 2, size: 8 * MIB + 1, chunkSize: 8 * MIB, refs } as const
  const pieces = `[${identity(8 * MIB)},${identity(1)}]`
  expect(fileCacheKey(OWNER, { mime: 'a/b', fileChunks })).toBe(
    keyOf(`["file-chunks","a/b",2,${8 * MIB},${8 * MIB + 1},${pieces}]`),
  )
})

it('knows a file by its reference alone, where it has one', () => {
  // Size 0 is valid for a file, though the next test shows it refused for a picture.
  expect(fileCacheKey(OWNER, { mime: 'a/b', ref: ref(0) })).toBe(fileCacheKey(OWNER, ref(0)))
})

it('has no name for what could not be fetched', () => {
  for (const size of [0, 25 * MIB + 1]) expect(() => imageCacheKey(OWNER, ref(size))).toThrow()
  expect(() => fileCacheKey(OWNER, { ...ref(1), sha256: '../x' })).toThrow()
  const videoChunks = { version: 2, size: 1, chunkSize: MIB, refs: [ref(1)] } as const
  expect(() => fileCacheKey(OWNER, { mime: 'video/mp4', videoChunks })).toThrow()
})
