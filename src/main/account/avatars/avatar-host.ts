import { randomUUID } from 'node:crypto'
import { hasCode } from '@quorl/app-core/lib'
import { AVATAR_GROUPS, builtinAvatarById } from '@quorl/ui-shared/assets/avatars'
import type {
  AvatarCatalogEntry,
  AvatarChoice,
  AvatarDraft,
  AvatarPickResult,
  BridgeResult,
} from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { builtinAvatarUrl, draftAvatarUrl } from './avatar-url.ts'

export interface Picture {
  /** What is uploaded. */
  readonly bytes: Uint8Array
  /** What the page is shown meanwhile: a PNG. */
  readonly preview: Uint8Array
}

/** They ask the user for a file. Null when the user gives none. */
export interface AvatarPickers {
  /** The middle of the picture, as a PNG. */
  pickSquare(windowId: number): Promise<Uint8Array | null>
  /** The file as it is. */
  pickOriginal(windowId: number): Promise<Picture | null>
}

/** The form that the pictures are for. */
export interface AvatarForm {
  readonly windowId: number
  readonly account: string
  /** Throws once the form or its session is over. */
  assertOpen(): void
  /** Gives the reference under which others find the picture. */
  upload(bytes: Uint8Array, signal: AbortSignal): Promise<string>
}

export interface AvatarFlow {
  catalog(): BridgeResult<readonly AvatarCatalogEntry[]>
  pick(): Promise<BridgeResult<AvatarPickResult>>
  /** Nothing for a choice that can't be used. A file that was taken so stays until it is released. */
  resolve(choice: AvatarChoice): AvatarDraft | undefined
  /** Goes on until it is done or the signal fires, although the picture is released meanwhile. */
  upload(grant: string, signal: AbortSignal): Promise<string>
  release(grant: string): BridgeResult
  close(): void
}

export type GroupAvatarHost = ReturnType<typeof createGroupAvatarHost>

interface Draft extends Picture {
  readonly windowId: number
  isValid(): boolean
}

const DONE: BridgeResult = { ok: true, value: undefined }
const STALE = { ok: false, error: { code: 'ERR_STALE_SESSION' } } as const
const rejected = (issue: 'too-large' | 'unreadable'): BridgeResult<AvatarPickResult> => ({
  ok: true,
  value: { kind: 'rejected', issue },
})

/** Picked files, which only their window is shown, and only while the form that they are for is open. */
export function createGroupAvatarHost({ pickSquare, pickOriginal }: AvatarPickers) {
  const drafts = new Map<string, Draft>()

  function draftAt(url: string): Draft | undefined {
    const draft = drafts.get(url)
    return draft?.isValid() ? draft : undefined
  }

  function openFlow(form: AvatarForm, pickPicture: () => Promise<Picture | null>): AvatarFlow {
    const { windowId, account, assertOpen, upload } = form
    /** The addresses of the pictures, by the grants that name them. */
    const picked = new Map<string, string>()
    let isClosed = false
    let candidate: string | undefined

    function isValid(): boolean {
      if (isClosed) return false
      try {
        assertOpen()
        return true
      } catch {
        return false
      }
    }

    function release(grant: string): BridgeResult {
      drafts.delete(picked.get(grant) ?? '')
      picked.delete(grant)
      if (grant === candidate) candidate = undefined
      return DONE
    }

    return {
      catalog() {
        if (!isValid()) return STALE
        const entries = AVATAR_GROUPS.flatMap(({ slug, title, items }) =>
          items.map(({ id }) => ({
            id,
            displayUrl: builtinAvatarUrl(account, id),
            category: { id: slug, name: title },
          })),
        )
        return { ok: true, value: entries }
      },

      async pick() {
        if (!isValid()) return STALE
        const picture = await pickPicture()
        if (!isValid()) return STALE
        if (!picture) return { ok: true, value: { kind: 'cancelled' } }
        if (candidate) release(candidate)
        const grant = randomUUID()
        const displayUrl = draftAvatarUrl(account, grant)
        candidate = grant
        picked.set(grant, displayUrl)
        drafts.set(displayUrl, { ...picture, windowId, isValid })
        return {
          ok: true,
          value: { kind: 'selected', avatar: { kind: 'local', grant, displayUrl } },
        }
      },

      resolve(choice) {
        if (!isValid()) return undefined
        if (choice.kind === 'default') return choice
        if (choice.kind === 'builtin') {
          const { id } = choice
          return builtinAvatarById(id) && { ...choice, displayUrl: builtinAvatarUrl(account, id) }
        }
        const displayUrl = picked.get(choice.grant)
        if (choice.grant === candidate) candidate = undefined
        return displayUrl === undefined ? undefined : { ...choice, displayUrl }
      },

      async upload(grant, signal) {
        const draft = draftAt(picked.get(grant) ?? '')
        if (!draft) throw new DesktopSessionError('ERR_FILE_GRANT')
        return upload(draft.bytes, signal)
      },

      release,

      close() {
        isClosed = true
        for (const grant of [...picked.keys()]) release(grant)
      },
    }
  }

  return {
    /** Whether the window's page may load the picture. */
    allowed: (url: string, windowId: number): boolean => draftAt(url)?.windowId === windowId,

    preview: (url: string): Uint8Array | undefined => draftAt(url)?.preview,

    flow: (form: AvatarForm): AvatarFlow =>
      openFlow(form, async () => {
        const bytes = await pickSquare(form.windowId)
        return bytes && { bytes, preview: bytes }
      }),

    /** For the account's own picture, which is kept whole, and cannot be taken back. */
    profileFlow(form: AvatarForm): AvatarFlow {
      const flow = openFlow(form, () => pickOriginal(form.windowId))
      return {
        ...flow,
        resolve: (choice) => (choice.kind === 'default' ? undefined : flow.resolve(choice)),
        async pick() {
          try {
            return await flow.pick()
          } catch (error) {
            if (hasCode(error, 'ERR_AVATAR_TOO_LARGE')) return rejected('too-large')
            if (hasCode(error, 'ERR_AVATAR_IMAGE')) return rejected('unreadable')
            throw error
          }
        },
      }
    },
  }
}
