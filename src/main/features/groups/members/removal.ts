import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MembersFlow } from './members-form.ts'
import { requireMember } from './operations.ts'

interface Pending {
  /** A DID, or the signing key of an author. */
  readonly key: string
  /** By which the page's chat names the author. */
  readonly senderKey?: string
}

/** Somebody is removed from the group, once the owner has confirmed that they are meant. */
export function createRemoval(flow: MembersFlow) {
  const { data, tokens, change, checkOwner, view } = flow
  let pending: Pending | undefined

  function ask(next: Pending, target: { readonly key: string; readonly label: string }): void {
    pending = next
    change({ removal: { status: 'confirming', target } })
  }

  /** They may have left, or be somebody else by now. */
  async function checkTarget({ key, senderKey }: Pending, memberKey: string): Promise<void> {
    if (senderKey === undefined) {
      requireMember(flow, memberKey)
    } else if ((await data.author(senderKey)).key !== key) {
      throw new DesktopSessionError('ERR_INVALID_STATE')
    }
    checkOwner('any')
  }

  return {
    ask(memberKey: string): void {
      checkOwner()
      const { key, name } = requireMember(flow, memberKey)
      ask({ key }, { key: memberKey, label: name })
    },

    async askForAuthor(senderKey: string): Promise<void> {
      checkOwner('any')
      if (view().kind !== 'privacy') throw new DesktopSessionError('ERR_FORBIDDEN')
      const { key, label } = await data.author(senderKey)
      checkOwner('any')
      ask({ key, senderKey }, { key: tokens('anonymous', key), label })
    },

    cancel(): void {
      checkOwner('any')
      pending = undefined
      change({ removal: { status: 'closed' } })
    },

    async confirm(): Promise<void> {
      checkOwner('any')
      const { removal } = view()
      const target = pending
      if (!target || removal.status === 'closed' || removal.status === 'removing') {
        throw new DesktopSessionError('ERR_INVALID_STATE')
      }
      const { status, target: shown } = removal
      change({ removal: { status: 'removing', target: shown } })
      try {
        // After a try whose answer was lost, they may be out already.
        if (status === 'confirming') await checkTarget(target, shown.key)
        await data.remove(target.key)
        pending = undefined
        change({ removal: { status: 'closed' } })
        flow.update()
      } catch (error) {
        const code = flow.writeFailed(error)
        change({ removal: { status: 'failed', target: shown, error: { code } } })
      }
    },
  }
}
