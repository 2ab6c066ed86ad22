import { fork } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, existsSync, openSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type NetworkOptions, startServiceNetwork } from '@quorl/dev-network'
import { createPerson, didOf, PEOPLE, type ResidentName } from './people.ts'
import type { ContactEvent, FromResident, ToResident } from './resident.ts'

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

export type NetworkEvent = ContactEvent | 'signed-in'

/** It names who has come in and which of the first contact's texts have arrived, for any process. */
export const eventsFileIn = (dir: string): string => join(dir, 'events')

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

/** The service network of a folder, with two who live there. One greets everybody that signs in. */
export async function openLocalNetwork(options: NetworkOptions & { readonly dir: string }) {
  const { dir, routed } = options
  const net = await startServiceNetwork(options)
  const [ada, charles] = [await findResident('ada'), await findResident('charles')]
  const env = routed && { NODE_EXTRA_CA_CERTS: join(dir, 'authority.pem') }
  let isClosing = false
  const note = (event: NetworkEvent) => appendFileSync(eventsFileIn(dir), `${event}\n`)

  async function findResident(who: ResidentName) {
    const profile = join(dir, who)
    const known = existsSync(profile) ? didOf(net, who) : undefined
    if (known) return { who, profile, did: known }
    rmSync(profile, { recursive: true, force: true })
    const account = await createPerson(net, who)
    return { who, profile, did: account.did, account }
  }

  /** In a process of their own, as every program is. */
  function live({ who, profile, account }: typeof ada, friend: typeof ada) {
    const logFile = join(dir, `${who}.log`)
    const log = openSync(logFile, 'w')
    const child = fork(
      join(import.meta.dirname, `${who}.ts`),
      [servicesFileIn(dir), profile, friend.did],
      { stdio: ['ignore', log, log, 'ipc'], env: { ...process.env, ...env } },
    )
    const exited = once(child, 'exit').then(([code]) => {
      // Asked to end while they still start, they fail; that is nobody's concern.
      const { nickname } = PEOPLE[who]
      if (code && !isClosing) console.error(`${nickname} has failed, and is silent: see ${logFile}`)
    })
    const { promise: ready, resolve: setReady } = Promise.withResolvers<void>()
    child.on('message', (message: FromResident) => {
      if ('signInCode' in message) account && net.phone.endorse(account, message.signInCode)
      else if (message.event === 'ready') setReady()
      else note(message.event)
    })

    return {
      async greet(did: string): Promise<void> {
        await ready
        if (child.connected) child.send({ greet: did } satisfies ToResident)
      },
      async leave(): Promise<void> {
        if (child.connected) child.disconnect()
        await exited
      },
    }
  }

  const residents = [live(ada, charles), live(charles, ada)]
  net.phone.onSignIn((did) => {
    if (!net.state.phones.has(did)) return
    note('signed-in')
    void residents[0].greet(did)
  })

  return {
    net,

    async close(): Promise<void> {
      isClosing = true
      await Promise.all(residents.map(({ leave }) => leave()))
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
