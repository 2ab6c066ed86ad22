/*
 * Checks that the toolkit's named exports include each operation of the SDK record.
 */
import { expect, it } from 'vitest'
import * as toolkit from './index.ts'

it('offers every operation by name and in one record', () => {
  const sdk = toolkit.createCryptoSdk()
  expect(Object.keys(sdk)).toHaveLength(84)
  expect(toolkit).toMatchObject(sdk)
})
