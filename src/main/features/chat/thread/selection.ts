/*
 * Keeps which messages are marked and whether their deletion awaits a confirmation. The selection
 * holds the page's names for messages, and these become row ids only when something is deleted.
 * Marked messages go in two steps, `request-delete` and `confirm-delete`, while `delete-local`
 * removes a single one without touching the selection.
 */
import type { ThreadSelection } from '../../../../bridge/chat/index.ts'
import type { MessageName } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { deleteRows } from './deleting.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

export const NOTHING_SELECTED: ThreadSelection<MessageName> = {
  active: false,
  ids: [],
  confirmingDelete: false,
}

/** The messages that the user has marked, and how they are deleted from this device. */
export const createSelection: CreateThreadFeature = ({ core, data, scope, getMessage }) => {
  let selection = NOTHING_SELECTED

  /** Two that were marked may have become one since. */
  const names = () => [...new Set(selection.ids.map(data.messageNames.shownAs))]

  /** Fails where one of them can't be deleted. */
  const rowIds = () => names().map((name) => getMessage(name, 'delete-local').id)

  // The selection stays as it is until the deletion is through. After a failure the marks remain,
  // but the user has to ask and confirm again.
  async function finish(deletion: Promise<void>): Promise<void> {
    try {
      await deletion
      selection = NOTHING_SELECTED
    } catch (error) {
      selection = { ...selection, confirmingDelete: false }
      throw error
    }
  }

  return {
    view: () => ({ selection: { ...selection, ids: names() } }),

    commands: {
      'delete-local': ({ messageId }) =>
        deleteRows(core, scope.conversationId, [getMessage(messageId, 'delete-local').id]),

      select({ messageIds }) {
        if (selection.confirmingDelete) throw new DesktopSessionError('ERR_BUSY')
        const ids = new Set(messageIds)
        // Each name is checked before the selection is replaced, so one bad name leaves the old
        // selection as it was.
        for (const name of ids) getMessage(name, 'select')
        selection = { active: true, ids: [...ids], confirmingDelete: false }
      },

      'cancel-selection'() {
        selection = NOTHING_SELECTED
      },

      'request-delete'() {
        if (selection.ids.length === 0) throw new DesktopSessionError('ERR_EMPTY_SELECTION')
        // Called only for its checks: a message that can't be deleted fails here, before the user
        // is asked to confirm.
        rowIds()
        selection = { ...selection, confirmingDelete: true }
      },

      'cancel-delete'() {
        selection = { ...selection, confirmingDelete: false }
      },

      'confirm-delete'() {
        if (!selection.confirmingDelete) throw new DesktopSessionError('ERR_CONFIRMATION_REQUIRED')
        // The ids are looked up anew, since rows may have changed between the question and the
        // answer.
        const deletion = deleteRows(core, scope.conversationId, rowIds())
        // A deletion that is done at once clears the selection before the command returns; only a
        // pending one is waited for.
        if (deletion instanceof Promise) return finish(deletion)
        selection = NOTHING_SELECTED
      },
    },
  }
}
