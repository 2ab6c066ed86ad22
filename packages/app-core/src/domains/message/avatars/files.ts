import {
  AppCoreError,
  createSlots,
  type ErrorCode,
  hasCode,
  messageOf,
  orAborted,
} from '../../../lib/index.ts'
import type { AvatarTarget } from './display-cache.ts'
import { type AvatarFileSystem, isUsable } from './file-system.ts'
import { accountFolder, avatarHash } from './reference.ts'

type Kind = AvatarTarget['kind']

export interface AvatarFilesPorts {
  readonly fileSystem: AvatarFileSystem
  /**
   * In pixels. Fails for what is no picture, or none that could be shown, and with
   * "ERR_AVATAR_LEFT_ALONE" for what has failed just now and is not tried again so soon.
   */
  measureImage(
    uri: string,
    kind: Kind,
  ): Promise<{ readonly width: number; readonly height: number }>
  /** The address at which this one picture may be fetched. */
  presignMedia(ref: string, method: 'get'): Promise<string>
}

interface Download {
  readonly file: Promise<string>
  readonly cancellation: AbortController
}

export const AVATAR_DOWNLOAD_TIMEOUT_MS = 15_000
export const AVATAR_RETRY_DELAYS_MS = [1_000, 3_000, 8_000] as const

/** Whoever opens a long list asks for all of its pictures at once, and each has its deadline. */
const DOWNLOADS_AT_ONCE = 8

/** A picture, or what is left of one on its way. Nothing else in the folder is ours. */
const OWN_FILE = /^([0-9a-f]{64})(\.tmp-\d+)?$/

const failure = (code: ErrorCode, detail = 'the picture is not here') =>
  new AppCoreError(code, detail)
const cancelled = () => failure('ERR_AVATAR_CANCELLED', 'nobody needs the picture any more')

const warning = (what: string, ref: string) => (error: unknown) =>
  console.warn(`[avatar-files] ${what}`, { ref, message: messageOf(error) })

async function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, ms)
  await orAborted(signal, promise).finally(() => clearTimeout(timer))
}

export type AvatarFiles = ReturnType<typeof createAvatarFiles>

/** One file for each picture that an account shows. Under its name there is never a part of it. */
export function createAvatarFiles({ fileSystem, measureImage, presignMedia }: AvatarFilesPorts) {
  const { documentDirectory, cacheDirectory } = fileSystem
  const downloads = new Map<string, Download>()
  const inTurn = createSlots(DOWNLOADS_AT_ONCE)
  let temporaries = 0

  function folderOf(account: string): string | null {
    const folder = accountFolder(account)
    return folder ? `${documentDirectory}avatar-cache/${folder}/` : null
  }

  function avatarFileUri(account: string, ref: string): string | null {
    const [folder, hash] = [folderOf(account), avatarHash(ref)]
    return folder && hash ? folder + hash : null
  }

  async function assertImage(uri: string, kind: Kind, signal: AbortSignal): Promise<void> {
    const { width, height } = await orAborted(signal, measureImage(uri, kind))
    if (!(width > 0 && height > 0)) throw failure('ERR_AVATAR_IMAGE', 'the picture has no size')
  }

  /** Moves onto `uri` what `fill` has put beside it, and leaves nothing else behind. */
  async function place(
    account: string,
    ref: string,
    uri: string,
    fill: (temporary: string) => Promise<void>,
  ): Promise<string> {
    const temporary = `${uri}.tmp-${++temporaries}`
    await fileSystem.makeDirectoryAsync(folderOf(account) ?? '')
    try {
      await fill(temporary)
      await fileSystem.moveAsync({ from: temporary, to: uri })
      return uri
    } finally {
      await fileSystem.deleteAsync(temporary).catch(warning('cleanup failed', ref))
    }
  }

  /** The account's own picture as it was uploaded, or a file of an earlier version. */
  async function adopt(
    account: string,
    ref: string,
    uri: string,
    kind: Kind,
    signal: AbortSignal,
  ): Promise<string | undefined> {
    const copies = [
      `${documentDirectory}own-avatar/${accountFolder(account)}/${avatarHash(ref)}`,
      `${cacheDirectory}avatar-${ref.replace(/[^A-Za-z0-9]/g, '_')}`,
    ]
    for (const copy of copies) {
      try {
        if (!(await isUsable(fileSystem, copy))) continue
        await assertImage(copy, kind, signal)
        return await place(account, ref, uri, (to) => fileSystem.copyAsync({ from: copy, to }))
      } catch (error) {
        signal.throwIfAborted()
        warning('old cache unavailable', ref)(error)
      }
    }
  }

  async function transfer(ref: string, to: string, signal: AbortSignal): Promise<void> {
    const url = await presignMedia(ref, 'get')
    signal.throwIfAborted()
    const task = fileSystem.createDownloadResumable(url, to)
    const stop = () => void task.cancelAsync()
    signal.addEventListener('abort', stop, { once: true })
    const { status } = await task.downloadAsync()
    signal.throwIfAborted()
    if (status < 200 || status > 299) throw failure(`ERR_AVATAR_HTTP_${status}`)
    if (!(await isUsable(fileSystem, to))) throw failure('ERR_AVATAR_EMPTY')
  }

  async function attempt(ref: string, to: string, cancellation: AbortSignal): Promise<void> {
    const deadline = new AbortController()
    const timer = setTimeout(
      () => deadline.abort(failure('ERR_AVATAR_TIMEOUT')),
      AVATAR_DOWNLOAD_TIMEOUT_MS,
    )
    const signal = AbortSignal.any([cancellation, deadline.signal])
    const work = transfer(ref, to, signal)
    // What is stopped may still write for a moment, after its file was deleted.
    const sweep = async () => {
      if (signal.aborted) await fileSystem.deleteAsync(to)
    }
    work.then(sweep, sweep).catch(warning('late cleanup failed', ref))
    await orAborted(signal, work).finally(() => clearTimeout(timer))
  }

  async function download(
    account: string,
    ref: string,
    uri: string,
    kind: Kind,
    signal: AbortSignal,
  ): Promise<string> {
    for (let tries = 1; ; tries++) {
      try {
        return await place(account, ref, uri, async (to) => {
          await inTurn(async () => {
            signal.throwIfAborted()
            await attempt(ref, to, signal)
          })
          // Has its own limits. Whoever waits for those of others here takes up no download's place.
          await assertImage(to, kind, signal)
        })
      } catch (error) {
        signal.throwIfAborted()
        warning('download failed', ref)(error)
        const delay = AVATAR_RETRY_DELAYS_MS[tries - 1]
        // The reference names the very bytes: those that are too many stay so.
        const isInVain = hasCode(error, 'ERR_AVATAR_TOO_LARGE', 'ERR_AVATAR_LEFT_ALONE')
        if (delay === undefined || isInVain) throw error
        await pause(delay, signal)
      }
    }
  }

  async function prepare(account: string, ref: string, kind: Kind, signal: AbortSignal) {
    const uri = avatarFileUri(account, ref)
    if (!uri) throw failure('ERR_AVATAR_KEY', 'the reference names no picture')
    if (await isUsable(fileSystem, uri)) return uri
    signal.throwIfAborted()
    const adopted = await adopt(account, ref, uri, kind, signal)
    return adopted ?? download(account, ref, uri, kind, signal)
  }

  function cancel(account: string): Promise<string>[] {
    const running = [...downloads].filter(([key]) => key.startsWith(`${account.toLowerCase()}:`))
    return running.map(([key, { file, cancellation }]) => {
      downloads.delete(key)
      cancellation.abort(cancelled())
      return file
    })
  }

  return {
    avatarFileUri,

    async readAvatarFile(account: string, ref: string): Promise<string | null> {
      const uri = avatarFileUri(account, ref)
      return uri && (await isUsable(fileSystem, uri)) ? uri : null
    },

    /** Whoever asks while the picture is on its way waits for the same one. */
    prepareAvatarFile(account: string, ref: string, kind: Kind = 'user'): Promise<string> {
      const key = `${account.toLowerCase()}:${ref}`
      const running = downloads.get(key)
      if (running) return running.file
      const cancellation = new AbortController()
      const file = prepare(account, ref, kind, cancellation.signal).finally(() => {
        if (downloads.get(key)?.cancellation === cancellation) downloads.delete(key)
      })
      downloads.set(key, { file, cancellation })
      return file
    },

    cancelAvatarDownloads(account: string): void {
      void Promise.allSettled(cancel(account))
    },

    async removeAvatarFile(account: string, ref: string): Promise<void> {
      const uri = avatarFileUri(account, ref)
      if (uri) await fileSystem.deleteAsync(uri)
    },

    /** Stops in its middle when the caller's account is no longer the current one. */
    async pruneAvatarFiles(
      account: string,
      kept: readonly string[],
      isCurrent = () => true,
    ): Promise<void> {
      const folder = folderOf(account)
      if (!folder || !(await fileSystem.getInfoAsync(folder)).exists) return
      const hashes = new Set(kept.map(avatarHash))
      for (const name of await fileSystem.readDirectoryAsync(folder)) {
        if (!isCurrent()) return
        const [, hash, temporary] = OWN_FILE.exec(name) ?? []
        if (hash && (temporary || !hashes.has(hash))) await fileSystem.deleteAsync(folder + name)
      }
    },

    /** For an account that leaves this installation. */
    async removeAvatarAccountFiles(account: string): Promise<void> {
      const folder = folderOf(account)
      if (!folder) return
      await Promise.allSettled(cancel(account)) // or one of them would make the folder again
      await fileSystem.deleteAsync(folder)
    },
  }
}
