import {
  createKeyedQueue,
  createListeners,
  createSlots,
  didKey,
  mapConcurrent,
  messageOf,
  sleep,
} from '../../../lib/index.ts'
import type { AvatarFiles } from './files.ts'

export interface AvatarTarget {
  readonly kind: 'user' | 'group'
  /** A person's DID hex, or the group's id. */
  readonly id: string
}

/** The picture that is shown for somebody, and where its file lies. */
export interface AvatarDisplayRow extends AvatarTarget {
  readonly ref: string
  readonly uri: string
}

/** Where one account keeps which pictures it shows. */
export interface AvatarRepository {
  load(): Promise<readonly AvatarDisplayRow[]>
  /** Answers whether the row was stored, and still valid then. */
  save(row: AvatarDisplayRow, valid: () => boolean): Promise<boolean>
  usesRef(ref: string): Promise<boolean>
}

type Files = Pick<
  AvatarFiles,
  | 'readAvatarFile'
  | 'prepareAvatarFile'
  | 'removeAvatarFile'
  | 'pruneAvatarFiles'
  | 'cancelAvatarDownloads'
>

/** An account that is loaded. Work that outlives it finds another one, or none. */
interface Context {
  readonly account: string
  readonly repository: AvatarRepository
  isReady: boolean
}

interface Wish {
  readonly target: AvatarTarget
  /** What was asked for last. */
  ref: string
  watchers: number
  isUpdating: boolean
  failures: number
}

const RESTORED_AT_ONCE = 8
/** Pictures that need no file come by the thousand, and the program has to go on meanwhile. */
const BUILT_IN_AT_ONCE = 8
/** By then, what was too busy for a picture may have time for it. */
const LATER_MS = 11 * 60_000
const MOST_LATER_TRIES = 2
const ID = /^[0-9a-f]{32}$/

const isPhoto = (ref: string) => ref.startsWith('avatar/')
const isBuiltIn = (ref: string) => ref.startsWith('builtin:')

export const avatarTargetKey = ({ kind, id }: AvatarTarget): string => `${kind}:${id}`

const warning = (what: string, details: object) => (error: unknown) =>
  console.warn(`[avatar-display] ${what}`, { ...details, message: messageOf(error) })

export type AvatarDisplayCache = ReturnType<typeof createAvatarDisplayCache>

/**
 * Which picture is shown for everybody, over restarts too. The next one takes its place once its
 * file is here, so that nobody loses their picture while another is on its way.
 */
export function createAvatarDisplayCache(files: Files) {
  const listeners = createListeners<[]>(warning('listener failed', {}))
  const inTurn = createKeyedQueue()
  const aFewAtATime = createSlots(BUILT_IN_AT_ONCE)
  let context: Context | undefined
  let displays = new Map<string, AvatarDisplayRow>()
  let wishes = new Map<string, Wish>()
  /** How many look at each reference. */
  let looks = new Map<string, number>()
  const fileWork = new Map<Promise<unknown>, string>()
  let later: ReturnType<typeof setTimeout> | undefined

  /** Or a picture could be deleted between its choice and the note that it is in use. */
  function withAvatarFile<T>(account: string, ref: string, work: () => Promise<T>): Promise<T> {
    const running = inTurn(`${account}:${ref}`, work)
    const forget = () => fileWork.delete(running)
    fileWork.set(running, account)
    running.then(forget, forget)
    return running
  }

  async function fileWorkEnded(account: string): Promise<void> {
    const ofAccount = [...fileWork].filter(([, owner]) => owner === account)
    await Promise.allSettled(ofAccount.map(([work]) => work))
  }

  async function pruneUnused(from: Context, ref: string): Promise<void> {
    const isUnwanted = () => context === from && !looks.get(ref)
    if (!isPhoto(ref) || !isUnwanted()) return
    await withAvatarFile(from.account, ref, async () => {
      if (!isUnwanted() || (await from.repository.usesRef(ref)) || !isUnwanted()) return
      await files.removeAvatarFile(from.account, ref)
    })
  }

  async function update(from: Context, wish: Wish, ref: string): Promise<void> {
    const { account, repository } = from
    const { target } = wish
    const key = avatarTargetKey(target)
    const valid = () => context === from && wishes.get(key) === wish && wish.ref === ref
    try {
      const replaced = await withAvatarFile(account, ref, async () => {
        if (!valid()) return
        if (isBuiltIn(ref)) await aFewAtATime(() => sleep(0))
        const uri = isBuiltIn(ref) ? ref : await files.prepareAvatarFile(account, ref, target.kind)
        const row = { ...target, ref, uri }
        if (!valid() || !(await repository.save(row, valid)) || !valid()) return
        const previous = displays.get(key)
        displays.set(key, row)
        listeners.emit()
        return previous
      })
      if (replaced && replaced.ref !== ref) await pruneUnused(from, replaced.ref)
    } catch (error) {
      if (context === from) {
        warning('keep previous avatar', { ...target, ref })(error)
        if (++wish.failures <= MOST_LATER_TRIES) later ??= setTimeout(tryLater, LATER_MS)
      }
    }
    await pruneUnused(from, ref).catch(warning('unused cleanup failed', { ref }))
  }

  /** One update at a time for each, and the last wish counts. */
  async function request(wish: Wish): Promise<void> {
    const from = context
    const { ref } = wish
    const key = avatarTargetKey(wish.target)
    if (!from?.isReady || wish.isUpdating || displays.get(key)?.ref === ref) return
    if (!isPhoto(ref) && !isBuiltIn(ref)) return
    wish.isUpdating = true
    await update(from, wish, ref)
    wish.isUpdating = false
    if (wishes.get(key) !== wish) return
    if (wish.watchers === 0) wishes.delete(key)
    else if (wish.ref !== ref) void request(wish)
  }

  function retryVisible(): void {
    for (const wish of wishes.values()) if (wish.watchers > 0) void request(wish)
  }

  function tryLater(): void {
    later = undefined
    for (const wish of wishes.values()) {
      if (wish.watchers > 0 && wish.failures <= MOST_LATER_TRIES) void request(wish)
    }
  }

  function reset(): void {
    clearTimeout(later)
    later = undefined
    if (context) files.cancelAvatarDownloads(context.account)
    context = undefined
    displays = new Map()
    wishes = new Map()
    looks = new Map()
    listeners.emit()
  }

  /** Only what is on the disk already: the timeline waits for it. */
  async function restoreRow({ account }: Context, row: AvatarDisplayRow) {
    try {
      const uri = isBuiltIn(row.ref) ? row.ref : await files.readAvatarFile(account, row.ref)
      return uri ? { ...row, uri } : undefined
    } catch (error) {
      warning('file restore failed', { ref: row.ref })(error)
    }
  }

  async function restore(from: Context): Promise<void> {
    const { account, repository } = from
    const isCurrent = () => context === from
    await fileWorkEnded(account)
    if (!isCurrent()) return
    const rows = await repository.load()
    const found = await mapConcurrent(rows, RESTORED_AT_ONCE, (row) => restoreRow(from, row))
    if (!isCurrent()) return
    for (const row of found) if (row) displays.set(avatarTargetKey(row), row)
    const kept = rows.map(({ ref }) => ref)
    await files.pruneAvatarFiles(account, kept, isCurrent)
  }

  return {
    subscribe: listeners.add,
    reset,

    /** Never fails: a picture that cannot be read is fetched again when somebody looks at it. */
    async load(did: string, repository: AvatarRepository): Promise<void> {
      reset()
      const account = didKey(did)
      if (!ID.test(account)) return
      const next: Context = { account, repository, isReady: false }
      context = next
      await restore(next).catch(warning('local restore failed', { account }))
      if (context !== next) return
      next.isReady = true
      listeners.emit()
      retryVisible()
    },

    /** When it is worth trying again, as when the network is back. */
    retryVisible,

    /** Holds for one load of an account, and null while there is none. */
    contextToken: (): object | null => context ?? null,

    /** Keeps the picture for as long as somebody looks. Nothing for whoever has missed a change. */
    watch(target: AvatarTarget, ref: string, token: object): (() => void) | undefined {
      const from = context
      if (!from || token !== from || !ID.test(target.id) || !ref) return
      const key = avatarTargetKey(target)
      const wish = wishes.get(key) ?? { target, ref, watchers: 0, isUpdating: false, failures: 0 }
      let isWatching = true
      wishes.set(key, wish)
      if (wish.ref !== ref) wish.failures = 0
      wish.ref = ref
      wish.watchers++
      looks.set(ref, (looks.get(ref) ?? 0) + 1)
      void request(wish)

      return () => {
        if (!isWatching || context !== from) return
        isWatching = false
        looks.set(ref, (looks.get(ref) ?? 0) - 1)
        if (--wish.watchers === 0 && !wish.isUpdating) wishes.delete(key)
        pruneUnused(from, ref).catch(warning('cleanup failed', { ref }))
      }
    },

    displayedRef: (targetKey: string): string | null => displays.get(targetKey)?.ref ?? null,
    displayedUri: (targetKey: string): string | null => displays.get(targetKey)?.uri ?? null,
  }
}
