import { asNumber, asText, b64ToBytes, bytesToB64, hexToB64, hexToBytes } from '../lib/index.ts'
import {
  canonical,
  did16,
  didToB64,
  proofAt,
  type SigningSession,
  type StorePorts,
} from './store/index.ts'

/** The key to which devices seal their push tokens, until it is replaced. */
export interface PushKey {
  readonly keyId: number
  readonly pubkey: Uint8Array
  readonly notAfter: number
}

export interface PushToken {
  readonly deviceId: string
  /** Empty to receive no pushes any more. */
  readonly encToken: Uint8Array
  readonly platform: string
  readonly channel: string
  readonly callPush: boolean
  readonly ver: number
  /** A second token for calls. */
  readonly encVoipToken?: Uint8Array
}

/** Wakes a device for a privacy group, without telling anybody whose it is. */
export interface PushBinding {
  readonly groupAddr: Uint8Array
  readonly groupId: Uint8Array
  readonly signPub: Uint8Array
  readonly devTag: Uint8Array
  readonly encToken: Uint8Array
  /** The shard on which the account is at home. */
  readonly homeHint: string
  readonly ver: number
  readonly notAfter: number
  /** By the member's key in that group. */
  readonly sigSigner: Uint8Array
}

const pushTokenPutCanonical = (ownerDid: string, deviceId: string, ver: number, now: number) =>
  canonical('kestro:push-token-put:v1', did16(ownerDid), hexToBytes(deviceId), ver, now)

export type PushGateway = ReturnType<typeof createPushGateway>

export function createPushGateway(store: StorePorts) {
  async function putPushToken(session: SigningSession, token: PushToken): Promise<void> {
    const { did } = session
    const { deviceId, encToken, platform, channel, callPush, ver, encVoipToken } = token
    const base = await store.resolveStoreForDid(did)
    await store.postStore('push.token.put', base, '/v1/push/token/put', {
      ownerDid: didToB64(did),
      entry: {
        deviceId: hexToB64(deviceId),
        encToken: bytesToB64(encToken),
        platform,
        channel,
        callPush,
        ver: String(ver),
        encVoipToken: encVoipToken?.length ? bytesToB64(encVoipToken) : undefined,
      },
      ...proofAt(session, store.serverTimeNow(), (now) =>
        pushTokenPutCanonical(did, deviceId, ver, now),
      ),
    })
  }

  return {
    pushTokenPutCanonical,
    putPushToken,

    deletePushToken: (session: SigningSession, deviceId: string, ver: number): Promise<void> =>
      putPushToken(session, {
        deviceId,
        encToken: new Uint8Array(),
        platform: 'android',
        channel: 'fcm',
        callPush: true,
        ver,
      }),

    async getPushKey(did: string): Promise<PushKey> {
      const base = await store.resolveStoreForDid(did)
      const body = { ownerDid: didToB64(did) }
      const reply = await store.postStore('push.key.get', base, '/v1/push/key/get', body)
      const pubkey = b64ToBytes(asText(reply.pubkey))
      if (pubkey.length !== 32) {
        throw new Error(`[push] GetPushKey 返回的公钥长度错(需 32B,实为 ${pubkey.length}B)`)
      }
      return { keyId: asNumber(reply.keyId), pubkey, notAfter: asNumber(reply.notAfter) }
    },

    async putPushBind(binding: PushBinding): Promise<void> {
      const base = await store.resolveStoreForSession(binding.groupAddr)
      await store.postStore('push.bind.put', base, '/v1/push/bind/put', {
        bind: {
          groupAddr: bytesToB64(binding.groupAddr),
          groupId: bytesToB64(binding.groupId),
          signPub: bytesToB64(binding.signPub),
          devTag: bytesToB64(binding.devTag),
          encToken: bytesToB64(binding.encToken),
          homeHint: binding.homeHint,
          ver: String(binding.ver),
          notAfter: String(binding.notAfter),
        },
        sigSigner: bytesToB64(binding.sigSigner),
        timestamp: String(store.serverTimeNow()),
      })
    },
  }
}
