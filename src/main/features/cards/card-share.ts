/*
 * Runs the sending of one card at a time through a forward batch. `begin` makes the batch from the
 * framed text and fills `current`, which the other methods share; `targets` and `send` need it to
 * be choosing, while `retry` only needs it to exist. `follow` waits for the outcome and closes the
 * share on success; after a failure it stays for `retry`. Refreshes from the data and from sent
 * texts report that the view may have changed.
 */
import { type AppCore, messageStateOf } from '@quorl/app-core/api'
import type { SentText } from '@quorl/app-core/domains/message'
import type { TargetPage, TargetQuery } from '../../../bridge/chat/index.ts'
import type { CardShareView } from '../../../bridge/index.ts'
import { type AccountData, oncePerTurn } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { createChatForward, type ForwardBatch } from '../forward/index.ts'

export interface CardSharePorts {
  readonly core: AppCore
  readonly data: AccountData
  /** The view may be another. */
  changed(): void
  /** Everything that this request has sent has left, or `failed` to. */
  finished(requestId: string, failed: boolean): void
}

interface Share {
  readonly forward: ForwardBatch
  readonly releases: readonly (() => void)[]
  /** The names and pictures of those who can be chosen are needed no longer. */
  unwatch(): void
}

const CARD = 'card'

export type CardShare<Input> = ReturnType<typeof createCardShare<Input>>

/** Sends one card, whose text `frame` gives, into the chats that the user chooses. */
export function createCardShare<Input>(ports: CardSharePorts, frame: (input: Input) => string) {
  const { core, data, changed, finished } = ports
  let current: Share | undefined

  function requireShare(): Share {
    if (!current) throw new DesktopSessionError('ERR_INVALID_STATE')
    return current
  }

  function requireChoosing(): Share {
    const share = requireShare()
    if (share.forward.view().status === 'choosing') return share
    throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  function view(): CardShareView {
    const shown = current?.forward.view() ?? { status: 'closed' }
    if (!('items' in shown)) return { status: shown.status }
    const items = shown.items.map(({ messageId, ...item }) => item)
    return { ...shown, items }
  }

  function close(): void {
    const ending = current
    // Cleared before the releases run, so that a refresh they set off finds no share and does
    // nothing.
    current = undefined
    for (const release of ending?.releases ?? []) release()
    ending?.unwatch()
  }

  async function follow(share: Share, requestId: string, sent: Promise<void>): Promise<void> {
    share.unwatch()
    // A rejection becomes `true` here, so the promise that callers drop with `void` does not
    // reject over a failed send.
    const failed = await sent.then(
      () => false,
      () => true,
    )
    // A share that was closed or replaced meanwhile reports nothing.
    if (share !== current) return
    // Closing comes before `finished`, so whoever is told can already begin another share.
    if (!failed) close()
    finished(requestId, failed)
  }

  return {
    view,
    close,

    begin(input: Input): void {
      if (current) throw new DesktopSessionError('ERR_BUSY')
      const card = { name: CARD, text: frame(input) }
      const forward = createChatForward({ core, data, source: () => [card] })
      forward.begin([CARD])

      function refresh(sent?: SentText): void {
        // Until `current` is set below, and again once the share is closed, a refresh is ignored.
        if (current?.forward !== forward) return
        const before = forward.view().status
        forward.refresh(sent)
        // What had failed has left in its chat: no request waits for it here.
        if (before === 'partial-failure' && forward.view().status === 'closed') close()
        changed()
      }
      const releases = [
        data.subscribe(oncePerTurn(refresh)),
        messageStateOf(core).onSent((text) => refresh(text)),
      ]
      let unwatch: (() => void) | undefined = data.display.watchForwardContacts()
      current = {
        forward,
        releases,
        unwatch() {
          // Both `follow` and `close` come here; clearing the function makes the second call do
          // nothing.
          unwatch?.()
          unwatch = undefined
        },
      }
    },

    async targets(query: TargetQuery): Promise<TargetPage> {
      const share = requireChoosing()
      if (query.source === 'contacts') await data.contacts.localReady()
      // Loading contacts takes time, in which the share may have been closed, replaced or moved on
      // from choosing, so it is asked for again.
      if (share !== requireChoosing()) throw new DesktopSessionError('ERR_INVALID_STATE')
      return share.forward.targets(query)
    },

    send(requestId: string, targetIds: readonly string[]): void {
      const share = requireChoosing()
      // The outcome is reported through `finished`; the request itself returns before it is known.
      void follow(share, requestId, share.forward.submit(targetIds))
    },

    /** Sends again to those whom it has not reached. */
    retry(requestId: string, batchId: string): void {
      const share = requireShare()
      void follow(share, requestId, share.forward.retry(batchId))
    },
  }
}
