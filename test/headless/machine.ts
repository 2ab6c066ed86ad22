import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import { cpSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServerClock, type ServerClock } from '@quorl/app-core/gateways'
import type { DesktopDatabase, DesktopSqlDriver } from '@quorl/persistence/database'
import { createDesktopAvatarFileSystem } from '@quorl/platform-desktop/files'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createDesktopWaku, type WakuTransport } from '@quorl/platform-desktop/waku'
import {
  createDisk as createStores,
  preferencesOn,
  secretsOn,
} from '../../packages/app-core/src/storage/testing/disk.ts'
import { immortal, type Life } from '../../packages/app-core/src/storage/testing/life.ts'
import type { MachinePorts } from './windowless.ts'

export type Disk = ReturnType<typeof createDisk>

/** What a restart finds again. */
export const createDisk = () => ({
  ...createStores(),
  /** A directory that is made at its first use, and removed after the test. */
  databases: join(tmpdir(), `quorl-disk-${randomUUID()}`),
  /** The same for pictures. */
  avatars: join(tmpdir(), `quorl-avatars-${randomUUID()}`),
  /** And for what is sent and received. */
  media: join(tmpdir(), `quorl-media-${randomUUID()}`),
})

/** A copy of a disk that no program uses. */
export function copyDisk({ secrets, preferences, databases }: Disk): Disk {
  const copy = createDisk()
  cpSync(databases, copy.databases, { recursive: true })
  return { ...copy, secrets: new Map(secrets), preferences: new Map(preferences) }
}

export interface MachineOptions {
  /** What an earlier run has left. */
  readonly disk?: Disk
  readonly life?: Life
  /** One that the test moves: see `createClock`. */
  readonly clock?: ServerClock
  /** How long it waits for a relay. */
  readonly timeoutMs?: number
}

/** For a machine that is busy with other tests, and loads the libraries of the relay slowly. */
const BUSY_MS = 60_000

/** Requests that only look, by the end of their path. All others count as writes. */
const LOOKS =
  /\/(account-ik|batch-get|check|devices|get|list|messages|prekey-bundle|relay-stat|relays|resolve|search|swarm-lookup)$/

/** Tells the time as the test wants it, and nothing corrects that. */
export function createClock() {
  let ahead = 0
  return {
    ...createServerClock(),
    serverTimeNow: (): number => Date.now() + ahead,
    move(ms: number): void {
      ahead += ms
    },
  }
}

export type Machine = ReturnType<typeof createMachine>

/**
 * The disk, the clock and the network of one run of the program, as `createProgram` takes them. Every
 * write passes the `life` by its name: a secret or a preference by its key, a change of the database
 * as "rows", a request by its path, and what goes through the relay as "publish". After `kill` the
 * next run starts on the same `disk`.
 */
export function createMachine(options: MachineOptions = {}) {
  const { disk = createDisk(), life = immortal, clock = createServerClock() } = options
  const { timeoutMs = BUSY_MS } = options
  const never = new Promise<never>(() => {})
  const killed = Promise.withResolvers<void>()
  const { promise: cut, reject: pullPlug } = Promise.withResolvers<never>()
  cut.catch(() => {})
  let isDead = false
  let hasEnded = false
  const databases = new Set<DesktopDatabase>()
  const wakus: WakuTransport[] = []

  /** Nothing begins after the end, and nobody hears how it went. */
  async function alive<T>(work: () => Promise<T>): Promise<T> {
    if (isDead) return never
    const [outcome] = await Promise.allSettled([work()])
    if (isDead) return never
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }
  const read: Life['read'] = (make) => alive(() => life.read(make))
  const write: Life['write'] = (what, make) => alive(() => life.write(what, make))

  /**
   * For waits that hold up more than their own program: the queue of a database's key belongs to the
   * whole process, and a connection ends only with what it began. They fail at the end.
   */
  const orFail =
    <Args extends unknown[], T>(access: (...args: Args) => Promise<T>) =>
    (...args: Args): Promise<T> =>
      Promise.race([access(...args), cut])
  const secrets = secretsOn(disk, { read, write })
  const close = async () => {}
  const storage: MachinePorts['storage'] = {
    secureStorage: { ...secrets, get: orFail(secrets.get), set: orFail(secrets.set), close },
    preferences: { ...preferencesOn(disk, { read, write }), close },
    close,
  }

  /** A transaction is one write: its end is on the disk as a whole, or not at all. */
  const transactions = new AsyncLocalStorage<true>()
  const change = <T>(make: () => Promise<T>): Promise<T> =>
    transactions.getStore() ? make() : write('rows', make)
  const look = <T>(make: () => Promise<T>): Promise<T> =>
    transactions.getStore() ? make() : read(make)

  const living = (db: DesktopDatabase): DesktopDatabase => ({
    execAsync: (script) => change(() => db.execAsync(script)),
    runAsync: (sql, ...parameters) => change(() => db.runAsync(sql, ...parameters)),
    getAllAsync: (sql, ...parameters) => look(() => db.getAllAsync(sql, ...parameters)),
    getFirstAsync: (sql, ...parameters) => look(() => db.getFirstAsync(sql, ...parameters)),
    withTransactionAsync(task) {
      const orNothing = () => Promise.race([transactions.run(true, task), cut])
      return change(() => db.withTransactionAsync(orNothing))
    },
    closeAsync: () => read(() => db.closeAsync()),
  })

  function createSqlDriver(): DesktopSqlDriver {
    const files = createDesktopSqlDriver({ directory: disk.databases })
    return {
      ...files,
      open: (name) =>
        read(async () => {
          const db = await files.open(name)
          databases.add(db)
          return living(db)
        }),
      setAside: (name) => write('rows', () => files.setAside(name)),
      remove: (name) => write('rows', () => files.remove(name)),
    }
  }

  const network: MachinePorts['network'] = {
    clock,
    fetch(input, init) {
      if (hasEnded) return never
      const { pathname } = new URL(input instanceof Request ? input.url : input)
      const send = () => fetch(input, init)
      return LOOKS.test(pathname) ? read(send) : write(pathname, send)
    },
    createWaku({ peers, ...rest }) {
      const waku = createDesktopWaku({ ...rest, timeoutMs, peers: peers && orFail(peers) })
      wakus.push(waku)
      return {
        ...waku,
        get state() {
          return waku.state
        },
        connect: () => read(waku.connect),
        disconnect: () => read(waku.disconnect),
        publish: (...message) => write('publish', () => waku.publish(...message)),
      }
    },
  }

  return {
    disk,
    /** Once `kill` is done. */
    killed: killed.promise,
    ports: {
      storage,
      createSqlDriver,
      network,
      avatars: { fileSystem: createDesktopAvatarFileSystem(disk.avatars, network.fetch) },
      mediaDirectory: disk.media,
      fileDirectory: join(disk.media, 'quorl-file-media'),
    },

    /** The program has stopped in order: a process that is gone repeats no request that had failed. */
    end(): void {
      hasEnded = true
    },

    /** As when the power fails. The program stays silent from then on, and frees its disk. */
    async kill(): Promise<void> {
      isDead = true
      pullPlug(new Error('ERR_KILLED'))
      const ends = [...databases].map((db) => db.closeAsync())
      await Promise.all([...ends, ...wakus.map((waku) => waku.disconnect())])
      killed.resolve()
    },
  }
}
