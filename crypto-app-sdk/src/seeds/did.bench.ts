/*
 * Measures what computing a DID costs beyond its Poseidon hashes, such as padding, packing bytes
 * into field elements and writing hex.
 */
import { poseidon5, poseidon12 } from 'poseidon-lite'
import { compare, withRate } from '../../../tools/bench/compare.ts'
import { utf8ToBytes } from '../primitives/index.ts'
import { didFromSeed, fieldToHex, hashBytesToFieldWithLen, poseidon } from './index.ts'

const subject = utf8ToBytes('110169484474386276334')
const audience = utf8ToBytes('407408718192.apps.googleusercontent.com')
const issuer = utf8ToBytes('https://accounts.google.com')

/** The DID of a Google account, as its recovery computes it. */
function computeDid(): string {
  const seed = poseidon([
    1n,
    hashBytesToFieldWithLen(subject, 330),
    hashBytesToFieldWithLen(audience, 120),
    hashBytesToFieldWithLen(issuer, 120),
    2n ** 127n,
  ])
  return didFromSeed(fieldToHex(seed))
}

const elements = (count: number) => Array.from({ length: count }, (_, i) => 2n ** 247n + BigInt(i))
const [five, twelve] = [elements(5), elements(12)]

/**
 * The hashes that `computeDid` needs: 330 bytes make 11 chunks of 31, so 12 inputs with the
 * length; 120 bytes make 4 chunks, so 5 inputs, twice; the seed takes 5 more.
 */
function hashesAlone(): void {
  poseidon12(twelve)
  for (let i = 0; i < 3; i++) poseidon5(five)
}

export default async () => [
  await compare({
    measured: 'compute a DID',
    noticed: 'accounts',
    target: 1.5,
    run: computeDid,
    floor: hashesAlone,
  }).then(withRate),
]
