import { createDeviceEnrollment, createRemarkKey } from '@quorl/app-core/domains/identity/device'
import {
  type PairChannelMessage,
  type PairTransport,
  publishPairMessage,
} from '@quorl/app-core/domains/identity/pair'
import {
  createRecovery,
  createWalletIdentity,
  type RecoveredSession,
} from '@quorl/app-core/domains/identity/recovery'
import { createAccountSettings } from '@quorl/app-core/domains/identity/settings'
import {
  createAccountGateway,
  createSettingsGateway,
  createThresholdClient,
} from '@quorl/app-core/gateways'
import type { ServiceNetwork } from '@quorl/dev-network'
import type { Machine } from './machine.ts'
import { REPEAT_MS, startProgram } from './program.ts'

export type RecoveringProgram = Awaited<ReturnType<typeof startRecovering>>

/**
 * The program, and the core's recovery of accounts, put together from what the program has made for
 * itself: tests take its steps one by one.
 */
export async function startRecovering(net: ServiceNetwork, machine?: Machine) {
  const program = await startProgram(net, machine)
  const { login, identity, storage } = program
  const { kv, device, services, installation } = login
  const { store, clock, json } = services
  const gateway = createAccountGateway(store)
  const { buildOidcGate, buildWeb3Gate, recoverSharesOidc, recoverSharesWeb3 } =
    createThresholdClient(json)
  const remarkKey = createRemarkKey(storage.secureStorage)
  const enrollment = createDeviceEnrollment({ ...gateway, ...clock, ...installation })
  const recovery = createRecovery({
    buildOidcGate,
    buildWeb3Gate,
    recoverSharesOidc,
    recoverSharesWeb3,
    ...gateway,
    ...device,
    ...enrollment,
    ...remarkKey,
    THRESHOLD_NODES: net.services.thresholdNodes,
    THRESHOLD_META: net.services.thresholdMeta,
    resolveThresholdNodes: async (configured) => configured,
    t: (text) => text,
  })
  const wallet = createWalletIdentity({
    ...createAccountSettings({ ...gateway, ...remarkKey, ...createSettingsGateway(store) }),
    kvGet: kv.get,
    kvSet: kv.set,
    kvRemove: kv.remove,
  })

  /** What the other program sends through. */
  const done = async () => {}
  const relay: PairTransport = {
    connect: done,
    disconnect: done,
    subscribe: () => () => {},
    publish: async (contentTopic, payload) => net.relays[0].deliver({ contentTopic, payload }),
  }

  return {
    ...program,
    device,
    remarkKey,
    recovery,
    wallet,

    /** Signs the account in that has come back. */
    enter: ({ did, session }: Exclude<RecoveredSession, string | null>): Promise<void> =>
      login.activate(identity, { saved: { did }, session, signal: new AbortController().signal }),

    /** Shows its code, and is let in by what another program makes of that. */
    async letIn(answer: (code: string) => Promise<PairChannelMessage>): Promise<void> {
      const code = Promise.withResolvers<string>()
      const signedIn = program.signInByCode(code.resolve)
      const grant = await answer(await code.promise)
      const repeating = setInterval(() => publishPairMessage(relay, grant), REPEAT_MS)
      await signedIn.finally(() => clearInterval(repeating))
    },
  }
}
