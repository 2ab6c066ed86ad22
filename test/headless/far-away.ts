/*
 * Sets up a network whose distance can be changed, seats people at programs in it, and measures
 * how long a group's owner waits for making a group and for removing somebody. The network and the
 * trip counter share one `distance` object, which is how the counter can move the network while
 * programs are running. Waiting is done by looking at state again and again rather than by events.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { sessionAddress } from '../../dev-network/src/lib/addresses.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import type { BenchRow } from '../../tools/bench/compare.ts'
import { createTripCounter } from '../../tools/bench/trips.ts'
import { openMeasured } from './measured.ts'
import type { openWindowless } from './windowless.ts'

const LOOK_MS = 5

/**
 * Looks once before it sleeps, so a condition that already holds costs no delay; otherwise the end
 * may be noticed some 5 ms late. There is no time limit, and the check must be synchronous, since
 * a promise would count as true.
 */
export async function until(check: () => unknown): Promise<void> {
  while (!check()) await sleep(LOOK_MS)
}

export type FarNetwork = Awaited<ReturnType<typeof openFarNetwork>>

/** One that can be moved away. The process says nothing from then on. */
export async function openFarNetwork() {
  console.info = console.log = console.warn = () => {}
  const distance = { ms: 0 }
  const net = await startServiceNetwork({ routed: true, distance })
  setDefaultCACertificates([...getCACertificates('default'), net.authority])
  return { net, ...createTripCounter(distance) }
}

type Program = Pick<Awaited<ReturnType<typeof openWindowless>>, 'findData' | 'core' | 'owner'>

/**
 * Reads the core and the session at the time of the call, so it has to be called again after a
 * program has been reopened.
 */
export const dataIn = ({ findData, core, owner }: Program) =>
  requireData(findData, core(), owner.session())

/** Makes a group, and answers its id. */
export async function found(
  program: Program,
  memberDids: readonly string[] = [],
  isPrivate = false,
): Promise<string> {
  const { groups, accountDid: ownerDid } = dataIn(program)
  await groups.ready()
  const groupId = groups.newGroupId()
  // The upload hands back the uri it was given, so no picture's transfer is counted in.
  const picture = { uploadGroupAvatarUri: async (uri: string) => uri, onAvatarFailure() {} }
  const form = { private: isPrivate, ownerDid, groupId, name: 'Friends', memberDids }
  await groups.create(form, picture)
  return groupId
}

export type Seat = Awaited<ReturnType<typeof sitDown>>

/** Somebody at a program whose connection stands. */
export async function sitDown(net: ServiceNetwork) {
  const program = await openMeasured(net)
  const data = dataIn(program)
  await data.groups.ready()
  await until(() => data.connection() === 'connected')
  const { messages } = program.core()
  return { ...program, data, did: data.accountDid, messages }
}

/**
 * The last 32 hex digits of the did, which make 16 bytes.
 */
const bytesOf = (did: string): Buffer => Buffer.from(did.slice(-32), 'hex')

/** What the owner of a group of that many people waits for. */
export async function groupRows(
  { net, countTrips }: FarNetwork,
  size: number,
  targets: { readonly making: number; readonly removing: number },
  rounds?: number,
): Promise<BenchRow[]> {
  const owner = await sitDown(net)
  const groups: { readonly groupId: string; readonly members: readonly string[] }[] = []
  // Tells whether the network keeps a log at the address between the owner and this member. The
  // logs are keyed by that address in hex.
  const hasMail = (did: string): boolean =>
    net.state.logs.has(sessionAddress(bytesOf(owner.did), bytesOf(did)).toString('hex'))

  const making = await countTrips({
    measured: `a new group of ${size}, until the last member has its key`,
    target: targets.making,
    rounds,
    async prepare() {
      // The owner counts towards the size, so a group of 60 takes 59 new accounts. Being new in
      // each round, they cannot have a log from an earlier one that would end the wait too soon.
      const members = Array.from({ length: size - 1 }, () => net.phone.createAccount().did)
      return async () => {
        groups.push({ groupId: await found(owner, members), members })
        await until(() => members.every(hasMail))
      }
    },
  })
  const removing = await countTrips({
    measured: `removing somebody from a group of ${size}`,
    target: targets.removing,
    rounds,
    async prepare() {
      // Each round uses up one group that the rounds above have made, so this part cannot prepare
      // more rounds than the first did.
      const [{ groupId, members }] = groups.splice(0, 1)
      return () => owner.data.groups.removeMember(groupId, members[0])
    },
  })
  await owner.close()
  return [making, removing]
}
