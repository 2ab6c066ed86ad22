/*
 * Loads the node's private key from secure storage, or creates and saves one on first use, so that
 * the peer id stays the same across starts.
 */
import { generateKeyPair, privateKeyFromProtobuf, privateKeyToProtobuf } from '@libp2p/crypto/keys'
import type { SecureStore } from '../storage/index.ts'
import { DesktopTransportError } from './errors.ts'

const NODE_KEY = 'desktop.waku.node-key.v1'

export type NodeKeyStore = Pick<SecureStore, 'get' | 'set'>

/** The installation keeps one name towards the relays, whichever account is signed in. */
export async function loadNodeKey(storage: NodeKeyStore) {
  const stored = await storage.get(NODE_KEY)
  if (stored === null) {
    const key = await generateKeyPair('secp256k1')
    await storage.set(NODE_KEY, Buffer.from(privateKeyToProtobuf(key)).toString('base64'))
    return key
  }
  const bytes = Buffer.from(stored, 'base64')
  // `Buffer.from` skips characters that are not base64, so encoding again is what reveals a
  // damaged entry.
  if (bytes.length === 0 || bytes.toString('base64') !== stored) {
    throw new DesktopTransportError('ERR_WAKU_NODE_KEY', 'load')
  }
  return privateKeyFromProtobuf(bytes)
}
