/*
 * Puts the parts that copy, hold, view and serve files behind one object. A call that names a
 * window and session first turns them into a scope through `current`, which throws when the
 * session is over, and checks that scope again after a wait before it goes on. Files come in
 * through `acquire`, which copies them and files them as a selection in `held`; views and voices
 * are then served by URL from `resources`. Work that uses the copies goes through `track`, so that
 * `dispose` can wait for it before it closes the store.
 */
import type { AppCore } from '@quorl/app-core/api'
import { FILE_TRANSFER_MAX_BYTES } from '@quorl/app-core/domains/message'
import { FilePlatformError } from '@quorl/platform-desktop/files'
import type { ChatFileSelection } from '../../../../bridge/chat/index.ts'
import type { DesktopOwner } from '../../../account/owner/index.ts'
import { createAcquire, type FileItem } from './acquire.ts'
import type { ChatFiles } from './chat-files.ts'
import { createDropTickets, MOST_PATHS } from './drop-tickets.ts'
import { type ChatFileEntry, fileResource } from './entry.ts'
import { exportCopy, mayOpen, mayOpenDownload } from './exports.ts'
import { type ChatFileScope, createFileGrants } from './grants.ts'
import { createHeldFiles, type Selected } from './held-files.ts'
import { createLazyStore } from './lazy-store.ts'
import type { NativeFileHost } from './native-host.ts'
import { createMediaResources } from './resources.ts'
import { createViewing } from './viewing.ts'

export interface ChatFilesPorts {
  readonly owner: Pick<DesktopOwner<AppCore>, 'assertSession' | 'onChange' | 'session'>
  /** Of this profile alone: what lies there is deleted. */
  readonly directory: string
  readonly host: NativeFileHost
}

/**
 * Matches the bare type alone: `audio/ogg` passes, `audio/ogg; codecs=opus` does not.
 */
const VOICES = /^audio\/(aac|mp4|m4a|x-m4a|mpeg|wav|x-wav|ogg|webm)$/

/** Nobody else's words are behind the address that the user sees. */
function webAddress(text: string): string {
  const { protocol, username, password, href } = new URL(text)
  // `URL` gives the scheme in lower case with its colon. A user name is refused because in
  // `shop@host` the part before the @ can read like the site, while the link leads to what follows
  // it.
  if (['http:', 'https:'].includes(protocol) && !username && !password) return href
  throw new FilePlatformError('ERR_ARGUMENT')
}

/** Work that must have ended before the files go that it uses. */
function createPending() {
  // Holds promises that never reject, so one failed piece of work can't end the wait in `settle`
  // early.
  const pending = new Set<Promise<void>>()
  return {
    track<T>(work: Promise<T>): Promise<T> {
      const forget = () => void pending.delete(settled)
      const settled = work.then(forget, forget)
      pending.add(settled)
      // The caller gets the original promise and with it the failure; only the set has the one
      // that swallows it.
      return work
    },
    async settle(): Promise<void> {
      // `Promise.all` sees only what is in the set when it is called. Work that was added during
      // the wait, such as the release of copies, takes another round.
      while (pending.size > 0) await Promise.all(pending)
    },
  }
}

export function createChatFiles({ owner, directory, host }: ChatFilesPorts): ChatFiles {
  const store = createLazyStore(directory, FILE_TRANSFER_MAX_BYTES)
  const { track, settle } = createPending()
  const grants = createFileGrants(owner)
  const { current, assertValid } = grants
  const resources = createMediaResources(grants)
  const tickets = createDropTickets(grants)
  const held = createHeldFiles({ store, grants, resources, track })
  const take = createAcquire({ store, host, grants, resources })
  const viewing = createViewing({ store, host, grants, held, resources })
  const busy = new Set<number>()

  /** Nothing of an account is left for the next one. */
  function forgetAll(): void {
    // Leases end here too, unlike in `resetWindow`, because they belong to the account and not to
    // a window.
    held.revokeAll()
    tickets.clear()
    resources.clear()
  }
  const releaseOwner = owner.onChange(forgetAll)

  async function acquire(
    scope: ChatFileScope,
    source: ChatFileSelection['source'],
    items: readonly FileItem[],
  ): Promise<Selected> {
    if (items.length > MOST_PATHS) throw new FilePlatformError('ERR_BUSY')
    held.assertRoom()
    // Filled by the callback as each entry is made, so that those made before a failure are known
    // and can be given back.
    const entries: ChatFileEntry[] = []
    try {
      const rejected = await take(scope, source, items, (entry) => entries.push(entry))
      // A window that was reset during the copying could not revoke these entries, as no selection
      // held them yet. `select` follows without a wait, so nothing can come between.
      assertValid(scope)
      return held.select(scope, entries, { source, rejected })
    } catch (error) {
      await held.revoke(entries)
      throw error
    }
  }

  const acquirePaths = (
    scope: ChatFileScope,
    source: ChatFileSelection['source'],
    paths: readonly string[],
  ): Promise<Selected> => {
    const items = paths.map((path) => ({ path }))
    return track(acquire(scope, source, items))
  }

  /** One dialog, paste or drop of a window at a time. */
  async function alone<T>({ windowId }: ChatFileScope, work: () => Promise<T>): Promise<T> {
    // A second call fails at once and does not queue. Other windows are not held up.
    if (busy.has(windowId)) throw new FilePlatformError('ERR_BUSY')
    busy.add(windowId)
    try {
      // Without `await`, the `finally` would free the window while the work still runs.
      return await work()
    } finally {
      busy.delete(windowId)
    }
  }

  return {
    async pick(windowId, session, mode) {
      const scope = current(windowId, session)
      return alone(scope, async () => {
        const paths = await host.pick(windowId, mode)
        // The dialog can stay open for long; the session may have ended or the window been reset
        // meanwhile.
        assertValid(scope)
        if (!paths) return { kind: 'cancelled' }
        return acquirePaths(scope, mode === 'media' ? 'media-picker' : 'file-picker', paths)
      })
    },

    async paste(windowId, session) {
      const scope = current(windowId, session)
      return alone(scope, async () => {
        const pasted = await host.paste()
        assertValid(scope)
        if (pasted.kind === 'files') {
          if (pasted.paths.length === 0) return { kind: 'unsupported' }
          return acquirePaths(scope, 'paste-files', pasted.paths)
        }
        if (pasted.kind !== 'image') return pasted
        // A pasted image has bytes but no path or name, so it gets a fixed name.
        const picture = { name: 'Screenshot.png', bytes: pasted.bytes }
        return track(acquire(scope, 'paste-image', [picture]))
      })
    },

    // No session is passed, so the ticket is bound to the one that the owner has now.
    captureDrop: (windowId, paths) => tickets.add(current(windowId), paths),

    async drop(windowId, session, ticket) {
      const scope = current(windowId, session)
      const paths = tickets.take(ticket, scope)
      return alone(scope, () => acquirePaths(scope, 'drop', paths))
    },

    // `async` turns a throw of `current` into a rejected promise, which is what callers of the
    // interface expect.
    release: async (windowId, session, selectionId) =>
      held.release(current(windowId, session), selectionId),

    preview: async (windowId, session, assetId, allowHostVideo = false, attempt) =>
      viewing.preview(current(windowId, session), assetId, allowHostVideo, attempt),

    closePreview(windowId, session, url) {
      const scope = current(windowId, session)
      const resource = resources.get(url)
      // Unknown URLs are ignored, and so are message thumbnails: they are added without a `source`
      // and go by their own `release`.
      if (!resource?.source) return
      grants.assertSame(resource.scope, scope)
      resources.remove(url)
    },

    async saveAs(windowId, session, assetId, assertCurrent) {
      const scope = current(windowId, session)
      const { asset, snapshot } = held.entryOf(scope, assetId)
      const path = await host.save(windowId, asset.name)
      assertValid(scope)
      if (path === null) return { cancelled: true }
      // Asks for the entry anew, because its selection can be released while the dialog is open or
      // the file is written. `entryOf` checks the scope as well.
      const assertWanted = () => {
        assertCurrent?.()
        held.entryOf(scope, assetId)
      }
      assertWanted()
      await track(store.save(snapshot, path, assertWanted))
      assertValid(scope)
      return { cancelled: false }
    },

    async openFile(windowId, session, assetId, reveal) {
      const scope = current(windowId, session)
      const { asset, snapshot } = held.entryOf(scope, assetId)
      // `report.pdf` is opened unless `reveal` is set; `setup.exe` is shown in its folder either
      // way.
      await (reveal || !mayOpen(asset.name) ? host.reveal : host.open)(snapshot.path)
      assertValid(scope)
    },

    async copyText(windowId, session, text) {
      const scope = current(windowId, session)
      await host.copy(text)
      assertValid(scope)
    },

    async openLink(windowId, session, url) {
      const scope = current(windowId, session)
      await host.openLink(webAddress(url))
      assertValid(scope)
    },

    claimSelection: (windowId, session, selectionId) =>
      held.claim(current(windowId, session), selectionId),

    retainForSend: async (windowId, session, selectionId, remaining) =>
      held.lease(current(windowId, session), selectionId, remaining),

    sendSource(leaseId, token) {
      const { snapshot, thumbnail } = held.leased(leaseId, token)
      return { path: snapshot.path, thumbnail }
    },

    async readSend(leaseId, token) {
      const bytes = await store.read(held.leased(leaseId, token).snapshot)
      // The second look keeps the bytes back if the lease was released or the account changed
      // during the read.
      held.leased(leaseId, token)
      return bytes
    },

    releaseSend: held.releaseLease,

    registerDownloaded: async (windowId, session, path, name, attempt) =>
      track(viewing.registerDownloaded(current(windowId, session), path, name, attempt)),

    voiceUrl(windowId, session, assetId, mime) {
      const { scope, snapshot } = held.entryOf(current(windowId, session), assetId)
      // The page names the type and the resource is served under it, so only the listed kinds of
      // audio pass.
      if (!VOICES.test(mime)) throw new FilePlatformError('ERR_MEDIA_UNSUPPORTED')
      return resources.add(fileResource(store, scope, snapshot, mime))
    },

    async openDownloaded(windowId, session, path, name, reveal, assertCurrent) {
      const scope = current(windowId, session)
      const assertWanted = () => {
        assertValid(scope)
        assertCurrent()
      }
      const copy = await track(exportCopy(path, name, assertWanted))
      // Judges the name that the copy really got from `exportCopy`, which may differ from the one
      // that was given.
      await (reveal || !mayOpenDownload(copy) ? host.reveal : host.open)(copy)
    },

    messageThumbnail(windowId, session, mime, read) {
      // Has no `size`, since the bytes are only known once `read` has been asked.
      const url = resources.add({ scope: current(windowId, session), mime, read })
      return { url, release: () => resources.remove(url) }
    },

    allowedResource: resources.allowed,
    resourceAttempt: (url) => resources.get(url)?.attempt,
    resource: resources.slice,

    resetWindow(windowId) {
      // Raises the epoch first, so that work still under way for the old document fails at its
      // next check. Leases stay.
      grants.reset(windowId)
      held.revokeWindow(windowId)
      tickets.removeWindow(windowId)
      resources.removeWindow(windowId)
    },

    async dispose() {
      // The order matters: new calls are refused first, then `forgetAll` starts the last releases,
      // `settle` waits for them, and only then may the store close.
      grants.end()
      releaseOwner()
      forgetAll()
      await settle()
      await store.close()
    },
  }
}
