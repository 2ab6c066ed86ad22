import { rmSync } from 'node:fs'
import { asRecord, hasCode } from '@quorl/app-core/lib'
import {
  type NetworkOptions,
  type PhoneAccount,
  type ServiceNetwork,
  startServiceNetwork,
} from '@quorl/dev-network'
import { expect, onTestFinished, vi } from 'vitest'
import { type Installation, immortal, install } from './index.ts'
import { type Messenger, openMessenger } from './messenger.ts'

export async function network(options?: NetworkOptions) {
  const net = await startServiceNetwork(options)
  onTestFinished(net.close)
  return net
}

const TIMEOUT_MS = 1_000

/** Up, but not connected yet. */
export async function boot(desk: Installation, clockOffMs?: number): Promise<Messenger> {
  const messenger = await openMessenger(desk, clockOffMs)
  onTestFinished(async () => {
    await messenger.close()
    rmSync(messenger.directory, { recursive: true, force: true })
  })
  return messenger
}

async function open(desk: Installation, clockOffMs?: number): Promise<Messenger> {
  const messenger = await boot(desk, clockOffMs)
  await messenger.start()
  await messenger.caughtUp()
  return messenger
}

export async function join(net: ServiceNetwork, account: PhoneAccount = net.phone.createAccount()) {
  // Its phone would never answer, and be greeted with every text.
  net.state.accounts.get(account.did)?.devices.delete(account.device.deviceId)
  const desk = install(net, { timeoutMs: TIMEOUT_MS })
  await desk.enroll(account)
  return { ...(await open(desk)), account }
}

/** The program starts again, on the same disk. */
export const comeBack = (net: ServiceNetwork, { desk }: Messenger, clockOffMs?: number) =>
  open(install(net, { ...desk, life: immortal }), clockOffMs)

export async function aliceAndBob(options?: NetworkOptions) {
  const net = await network(options)
  const [alice, bob] = [await join(net), await join(net)]
  return { net, alice, bob }
}

/** All messages in the stores, as they answer them. */
export const stored = ({ state }: ServiceNetwork) =>
  [...state.logs.values()].flatMap(({ rows }) => rows.map(({ json }) => json))

/** How many sessions were begun, by a text or by a receipt. */
export function handshakes(net: ServiceNetwork): number {
  const keys = stored(net).map(({ helloParams }) => asRecord(helloParams).spk)
  return new Set(keys.filter(Boolean)).size
}

/**
 * Fails at once when the program that it looks at has ended. A poll that a killed one left behind
 * would outlive its test, and move the fake clocks of those that follow.
 */
export async function eventually(check: () => Promise<void>, timeout = 20_000): Promise<void> {
  let ended: unknown
  const attempt = () =>
    check().catch((error) => {
      if (!hasCode(error, 'ERR_DB_CLOSED')) throw error
      ended = error
    })
  await vi.waitFor(attempt, { timeout })
  if (ended) throw ended
}

export const arrive = (reader: Messenger, writer: Messenger, texts: string[]) =>
  eventually(async () => {
    const lines = await reader.received(writer.did)
    expect(lines.map(({ text }) => text)).toEqual(texts)
  })

export const areAll = (writer: Messenger, peer: Messenger, status: string, texts: string[]) =>
  eventually(async () =>
    expect(await writer.written(peer.did)).toEqual(texts.map((text) => ({ text, status }))),
  )
