import {
  type AccountLifecyclePorts,
  accountsPort,
  createAccountLifecycle,
  createAccounts,
  createIdentityContext,
  type SavedIdentity,
} from '../index.ts'

/** Signed in with the last of these accounts. Every port answers, and notes that it was asked. */
export async function signedIn(
  saved: readonly SavedIdentity[],
  overrides: Record<string, (...args: never[]) => unknown> = {},
  ownKv?: AccountLifecyclePorts['kv'],
) {
  const log: string[] = []
  const stored = new Map<string, unknown>()
  const kv = ownKv ?? {
    get: async (key: string) => stored.get(key) ?? null,
    set: async (key: string, value: unknown) => void stored.set(key, value),
    remove: async (key: string) => void stored.delete(key),
  }
  const context = createIdentityContext()
  const accounts = createAccounts({ context, kvGet: kv.get, kvSet: kv.set })
  const answer =
    (name: string, usual: unknown) =>
    (...args: never[]) => {
      const [did, group] = args as unknown[]
      const whom = String(did ?? '').at(-1) ?? ''
      log.push([name, whom, typeof group === 'string' ? group : ''].join(' ').trim())
      return overrides[name] ? overrides[name](...args) : usual
    }
  const noting = (usual?: unknown) =>
    new Proxy({} as Record<string, unknown>, {
      get: (own, name: string) => own[name] ?? answer(name, usual),
    })
  const ports = Object.assign(noting(Promise.resolve([])), {
    kv,
    accounts: accountsPort(accounts),
    deviceSession: noting(Promise.resolve(true)),
    push: noting(Promise.resolve('ok')),
    secrets: noting(Promise.resolve()),
    wallet: noting(Promise.resolve()),
    telemetry: { timed: (_: string, run: () => unknown) => run(), markHydrateSub() {} },
    serverTimeNow: () => 0,
    chatOwnerDid: () => null,
  }) as unknown as AccountLifecyclePorts
  const lifecycle = createAccountLifecycle(context, ports)
  for (const account of saved) lifecycle.login(account)
  await accounts.flushAccounts()
  log.length = 0
  return { log, stored, context, accounts, lifecycle, signedIn: () => context.auth().did }
}
