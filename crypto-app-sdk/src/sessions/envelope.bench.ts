/*
 * Measures sealing a text for 1, 5 and 20 devices, and opening one, against floors that make the
 * bare cryptographic calls. What lies above a floor is mostly the cost of sessions, envelopes and
 * checks. The keys, the grant and the sample ciphertexts are made once at load and shared by the
 * runs.
 */
import {
  createHmac,
  createPrivateKey,
  createPublicKey,
  hkdfSync,
  randomBytes,
  sign,
  verify,
} from 'node:crypto'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { compare, withRate } from '../../../tools/bench/compare.ts'
import { generateAccountIk, generateSignerKey, signGrant } from '../identity/index.ts'
import { bytesToHex, generateX25519KeyPair, utf8ToBytes } from '../primitives/index.ts'
import { openEnvelope, sealEnvelope } from './envelope.ts'
import { initRatchet } from './ratchet-session.ts'

const text = utf8ToBytes('Shall we meet at the station at seven, or is that too early for you?')
const account = generateAccountIk()
const accountIk = bytesToHex(account.publicKey)
const signer = generateSignerKey()
const grant = signGrant(account, bytesToHex(signer.publicKey), `did:vq:${'0'.repeat(32)}`)

const sk = randomBytes(32)
const selfDh = generateX25519KeyPair()
const sendingSession = () => initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey })

const [key, nonce] = [randomBytes(32), randomBytes(24)]
const seed = Buffer.from(signer.secretKey)
const sealed = xchacha20poly1305(key, nonce).encrypt(text)
const wrapped = xchacha20poly1305(key, nonce).encrypt(key)
const signerPub = createPublicKey({
  key: Buffer.from(signer.publicKey),
  format: 'raw-public',
  asymmetricKeyType: 'ed25519',
})
/**
 * The function is hoisted, so it can be called above its place, but `seed` must be set by now.
 */
const signature = sign(null, sealed, secretKey())

/** Made for every signature: a key object that lived on would hold a secret that nobody can wipe. */
function secretKey() {
  return createPrivateKey({ key: seed, format: 'raw-private', asymmetricKeyType: 'ed25519' })
}

/** Each wrap has a message key of its own, and moves its chain on. */
function messageKeys(): void {
  createHmac('sha256', key).update('1').digest()
  createHmac('sha256', key).update('2').digest()
  hkdfSync('sha256', key, '', 'info', 56)
}

function sealBare(devices: number): void {
  // As many bytes as the content key of 32 and the body nonce of 24 that `sealEnvelope` draws.
  randomBytes(56)
  xchacha20poly1305(key, nonce).encrypt(text)
  sign(null, sealed, secretKey())
  for (let device = 0; device < devices; device++) {
    messageKeys()
    xchacha20poly1305(key, nonce).encrypt(key)
  }
}

/**
 * Checks the signature over the body alone, while `openEnvelope` also calls `verifyGrant`.
 */
function openBare(): void {
  verify(null, sealed, signerPub, signature)
  messageKeys()
  xchacha20poly1305(key, nonce).decrypt(wrapped)
  xchacha20poly1305(key, nonce).decrypt(sealed)
}

function sealing(devices: number) {
  // Made outside the measured run, so that setting up sessions does not count; each run moves them
  // on.
  const sessions = Array.from({ length: devices }, sendingSession)
  return compare({
    measured: `seal a text for ${devices} device${devices > 1 ? 's' : ''}`,
    noticed: 'typing and sending',
    target: 1.5,
    run: () => sealEnvelope(text, sessions, signer, grant),
    floor: () => sealBare(devices),
  })
}

/** Wraps are tagged on the wire, so a device tries only its own, however many there are. */
function opening() {
  const ours = sendingSession()
  const theirs = initRatchet({ role: 'responder', sk, selfDh })
  // The first envelope makes `theirs` take in the sender's ratchet key, so that `next` measures a
  // later message on a chain already known.
  openEnvelope(sealEnvelope(text, [ours], signer, grant), theirs, accountIk)
  const next = sealEnvelope(text, [ours], signer, grant)
  return compare({
    measured: 'open a text',
    noticed: 'catching up',
    target: 1.5,
    // Opening moves the session on, and a message opens only once, so each run starts from a copy.
    run: () => openEnvelope(next, { ...theirs }, accountIk),
    floor: openBare,
  })
}

export default async () =>
  [await sealing(1), await sealing(5), await sealing(20), await opening()].map(withRate)
