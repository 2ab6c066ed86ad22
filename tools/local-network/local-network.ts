import { fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type NetworkOptions, type PhoneAccount, startServiceNetwork } from '@quorl/dev-network'
import { createResident } from './people.ts'
import type { FromResidents, ResidentName, ToResidents } from './residents.ts'

/** Git ignores it. Deleting it gives a new network, with new accounts. */
export const NETWORK_DIR = join(import.meta.dirname, '../../.dev/network')

/** Below those that the system hands out by itself, any of which may be in use for a moment. */
const PORTS = { relay: 27_800, store: 27_801, waku: 27_810, logins: 27_820 }

export const servicesFileIn = (dir: string): string => join(dir, 'services.json')

/** Where the running network's providers are, and what vouches for them. */
export const loginsIn = (dir: string) => ({
  proxy: readFileSync(join(dir, 'login-proxy'), 'utf8'),
  authorityFile: join(dir, 'authority.pem'),
})

/** It names the last of the first contact's texts that has arrived, for whichever process asks. */
export const arrivalFileIn = (dir: string): string => join(dir, 'last-arrival')

/** The name of its relay, which a network keeps for life. */
export function networkNameIn(dir: string): string {
  const { relayPeer } = JSON.parse(readFileSync(servicesFileIn(dir), 'utf8'))
  return relayPeer.split('/').at(-1)
}

/** Whether another command has this folder's network open. */
export async function isRunning(dir: string): Promise<boolean> {
  try {
    const [relay] = JSON.parse(readFileSync(servicesFileIn(dir), 'utf8')).relayRestUrls
    const answer = await fetch(`${relay}/v1/relay-stat`, { signal: AbortSignal.timeout(2000) })
    return (await answer.json()).peerId === networkNameIn(dir)
  } catch {
    return false
  }
}

/** The service network of a folder, with a first contact who greets everybody that signs in. */
export async function openLocalNetwork(options: NetworkOptions & { readonly dir: string }) {
  const { dir, routed } = options
  const profiles = ['first-contact', 'second-contact'].map((name) => join(dir, name))
  if (!existsSync(join(dir, 'state.json'))) {
    for (const profile of profiles) rmSync(profile, { recursive: true, force: true })
  }
  const net = await startServiceNetwork(options)

  const accounts: Partial<Record<ResidentName, Promise<PhoneAccount>>> = {}
  /** Whoever starts slowly shows a second code. */
  async function letIn(who: ResidentName, code: string): Promise<void> {
    accounts[who] ??= createResident[who](net)
    net.phone.endorse(await accounts[who], code)
  }

  const logFile = join(dir, 'residents.log')
  const log = openSync(logFile, 'w')
  const child = fork(
    join(import.meta.dirname, 'residents.ts'),
    [servicesFileIn(dir), ...profiles],
    {
      stdio: ['ignore', log, log, 'ipc'],
      env: routed
        ? { ...process.env, NODE_EXTRA_CA_CERTS: join(dir, 'authority.pem') }
        : process.env,
    },
  )
  let isClosing = false
  const exited = once(child, 'exit').then(([code]) => {
    // Asked to end while she still starts, she fails; that is nobody's concern.
    if (code && !isClosing) console.error(`Ada has failed and will not answer: see ${logFile}`)
  })
  const { promise: ready, resolve: setReady } = Promise.withResolvers<void>()
  child.on('message', (message: FromResidents) => {
    if ('signInCode' in message) void letIn(message.who, message.signInCode)
    else if (message.event === 'ready') setReady()
    else writeFileSync(arrivalFileIn(dir), message.event)
  })
  net.phone.onSignIn((did) => {
    if (!net.state.phones.has(did)) return
    void ready.then(() => child.connected && child.send({ greet: did } satisfies ToResidents))
  })

  return {
    net,

    async close(): Promise<void> {
      isClosing = true
      if (child.connected) child.disconnect()
      await exited
      await net.close()
    },
  }
}

/** For a command: on the usual ports, and where one is taken it ends with a sentence. */
export async function openOnUsualPorts(dir: string, routed = false) {
  try {
    return await openLocalNetwork({ dir, ports: PORTS, routed })
  } catch (error) {
    // The relay's library names the cause in its text alone.
    const [, port] = /EADDRINUSE.*:(\d+)/.exec(String(error)) ?? []
    if (port === undefined) throw error
    console.error(`The local network needs port ${port}, which another program has taken.`)
    process.exit(1)
  }
}
