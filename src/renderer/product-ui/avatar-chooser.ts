import type {
  AvatarCatalogEntry,
  AvatarChoice,
  AvatarPickResult,
  AvatarsClient,
  BridgeResult,
  ErrorCode,
  LoadState,
} from '../../bridge/index.ts'
import { createStore } from '../state/index.ts'

export interface AvatarChooserView {
  /** Whether the built-in pictures are on show. */
  readonly isOpen: boolean
  readonly catalog: LoadState<readonly AvatarCatalogEntry[]>
  /** A choice is on its way, or the user is looking through their files. */
  readonly isBusy: boolean
}

type Issue = Extract<AvatarPickResult, { kind: 'rejected' }>['issue']

interface AvatarChooserOptions {
  /** That of the form's flow: what it doesn't answer any more is dropped. */
  ask<V>(
    operation: (handle: { readonly avatars: AvatarsClient }) => Promise<BridgeResult<V>>,
  ): Promise<BridgeResult<V> | undefined>
  /** Puts a picture into the form. Tells whether the form has taken it. */
  select(choice: AvatarChoice): Promise<boolean>
  /** No file could be picked. */
  failed(code: ErrorCode): void
  /** The file won't do. Only some forms look that closely. */
  rejected?(issue: Issue): void
}

export type AvatarChooser = ReturnType<typeof createAvatarChooser>

/** Lets a form have a picture: a built-in one, or a file of the user's. One choice at a time. */
export function createAvatarChooser({ ask, select, failed, rejected }: AvatarChooserOptions) {
  const view = createStore<AvatarChooserView>({
    isOpen: false,
    catalog: { status: 'loading' },
    isBusy: false,
  })
  let lastReading = 0

  /** While one choice is made, another one is dropped. */
  async function alone(action: () => Promise<void>): Promise<void> {
    if (view.get().isBusy) return
    view.update({ isBusy: true })
    await action()
    view.update({ isBusy: false })
  }

  async function release(grant: string): Promise<void> {
    const answer = await ask(({ avatars }) => avatars.release(grant))
    if (answer?.ok === false) {
      console.warn('[avatar-chooser] release_failed', { code: answer.error.code })
    }
  }

  return {
    view,
    alone,

    /** Shows the built-in pictures, and reads them anew. So it is the way to try again, too. */
    async open(): Promise<void> {
      const reading = ++lastReading
      view.update({ isOpen: true, catalog: { status: 'loading' } })
      const answer = await ask(({ avatars }) => avatars.catalog())
      if (!answer || reading !== lastReading) return
      view.update({
        catalog: answer.ok
          ? { status: 'ready', value: answer.value }
          : { status: 'failed', error: answer.error },
      })
    },

    dismiss: () => view.update({ isOpen: false }),

    /** Takes a built-in picture. Also if the form refuses it, they are out of the way then. */
    choose: (id: string) =>
      alone(async () => {
        await select({ kind: 'builtin', id })
        view.update({ isOpen: false })
      }),

    /** Lets the user pick a file. */
    pick: () =>
      alone(async () => {
        const answer = await ask(({ avatars }) => avatars.pick())
        if (answer?.ok === false) failed(answer.error.code)
        if (!answer?.ok) return
        const picked = answer.value
        if (picked.kind === 'rejected') rejected?.(picked.issue)
        if (picked.kind !== 'selected') return
        const { grant } = picked.avatar
        if (!(await select({ kind: 'local', grant }))) await release(grant)
      }),
  }
}
