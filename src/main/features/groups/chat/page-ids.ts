import type { MessageName } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createTokens, createTokenTable } from '../../../ipc/index.ts'
import type { AnyThreadCommand } from '../../chat/index.ts'

export type PageIds = ReturnType<typeof createPageIds>

/**
 * What the page calls the messages and files of a group. In a privacy group their own ids begin with the
 * author's key, so it gets tokens, which mean something in this chat alone.
 */
export function createPageIds(isAnonymous: boolean) {
  const tokens = createTokens()

  function table(kind: string) {
    const { tokenOf, idOf } = createTokenTable(tokens, kind)
    const known = (shown: string) => (isAnonymous ? idOf(shown) : shown)
    return {
      shown: (id: string): string => (isAnonymous ? tokenOf(id) : id),
      known,
      real(shown: string): string {
        const id = known(shown)
        if (id !== undefined) return id
        throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
      },
    }
  }

  const messages = table('message')
  const assets = table('asset')

  return {
    message: (name: MessageName): string => messages.shown(name),
    asset: assets.shown,
    /** The message's name, if it was ever shown. */
    messageOf: messages.known,
    /** Authors have tokens in every group. */
    senders: createTokenTable(tokens, 'sender'),

    /** A command as the chat knows it. */
    translate(command: AnyThreadCommand): AnyThreadCommand {
      if ('messageId' in command) {
        return { ...command, messageId: messages.real(command.messageId) }
      }
      if ('messageIds' in command) {
        return { ...command, messageIds: command.messageIds.map(messages.real) }
      }
      if ('assetId' in command) return { ...command, assetId: assets.real(command.assetId) }
      return command
    },
  }
}
