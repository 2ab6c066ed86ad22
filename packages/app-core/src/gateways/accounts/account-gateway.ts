/*
 * Sends account requests to the store responsible for a DID. Ordinary requests resolve that store
 * and post to it, while login, publishing and revoking a device run through changingDevices of the
 * device roster, which supplies the address. The remaining roster methods and the backup methods
 * are merged into the returned object. A payment diagnostic adds trace entries along the way
 * without altering the outcome.
 */
import { asNumber, type JsonRecord } from '../../lib/index.ts'
import {
  didToB64,
  type PaymentDiagnostic,
  paymentError,
  paymentTrace,
  type StorePorts,
} from '../store/index.ts'
import { createBackupStore } from './backups.ts'
import { createDeviceRoster } from './device-roster.ts'

export type AccountGateway = ReturnType<typeof createAccountGateway>

/** An account at its store. Who holds the keys builds and signs the requests. */
export function createAccountGateway(store: StorePorts) {
  const { postProto, resolveStoreForDid, accountKeyIn } = store
  const { changingDevices, ...roster } = createDeviceRoster(store)

  const post = async (did: string, path: string, request: JsonRecord) =>
    postProto(await resolveStoreForDid(did), path, request)

  const postChange = (did: string, path: string, request: JsonRecord) =>
    changingDevices(did, (base) => postProto(base, path, request))

  async function resolvePaymentStore(
    did: string,
    path: string,
    diagnostic?: PaymentDiagnostic,
  ): Promise<string> {
    // Silent without a diagnostic. The fields come last, so they win over entries of the same name
    // in the diagnostic.
    const trace = (fields: JsonRecord) => {
      if (!diagnostic) return
      paymentTrace(diagnostic.flowId, 'store.resolve', { ...diagnostic, path, ...fields })
    }
    try {
      const baseUrl = await resolveStoreForDid(did)
      trace({ outcome: 'resolved', baseUrl })
      return baseUrl
    } catch (error) {
      trace({ outcome: 'error', ...paymentError(error) })
      // The original error goes on to the caller; tracing it does not count as handling it.
      throw error
    }
  }

  return {
    ...roster,
    ...createBackupStore(store),
    resolvePaymentStore,

    storeLogin: (did: string, request: JsonRecord) => postChange(did, '/v1/users/login', request),
    storePublishDevice: (did: string, request: JsonRecord) =>
      postChange(did, '/v1/devices/publish', request),
    storeRevokeDevice: (did: string, request: JsonRecord) =>
      postChange(did, '/v1/devices/revoke', request),
    storeRotateSPK: (did: string, request: JsonRecord) =>
      post(did, '/v1/users/signed-prekey', request),

    /** Both answer with the number of one-time prekeys that the store now holds. */
    async storeReplenishOPK(did: string, request: JsonRecord): Promise<{ opkTotal: number }> {
      const { opkTotal } = await post(did, '/v1/users/prekeys', request)
      // The reply is loose JSON, so the count is turned into a number before it is passed on.
      return { opkTotal: asNumber(opkTotal) }
    },
    async storeReplaceOPK(did: string, request: JsonRecord): Promise<{ opkTotal: number }> {
      const { opkTotal } = await post(did, '/v1/users/prekeys/replace', request)
      return { opkTotal: asNumber(opkTotal) }
    },

    /** Without a key the store knows no such account; with one, an invalid account is revoked. */
    async storeGetAccountIK(
      did: string,
      diagnostic?: PaymentDiagnostic,
    ): Promise<{ accountIkPub: string; valid: boolean }> {
      const path = '/v1/users/account-ik'
      // Resolved with the diagnostic, so that a failure to find the store is traced under the same
      // flow id as the request that would follow.
      const base = await resolvePaymentStore(did, path, diagnostic)
      // A key lookup has no chain, payer or transaction, so these are sent blank and replace
      // values of the same name in the diagnostic.
      const details = { did, chain: '', payer: '', txHashHex: '' }
      const reply = await postProto(
        base,
        path,
        { did: didToB64(did) },
        diagnostic && { diagnostic: { ...diagnostic, ...details } },
      )
      const accountIkPub = await accountKeyIn(did, reply)
      // Valid takes both a key and a literal true in the reply; a missing flag, or a 1 in its
      // place, gives false.
      return { accountIkPub, valid: accountIkPub !== '' && reply.valid === true }
    },
  }
}
