import type { ThreadSelection } from '../../../../bridge/chat/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { deleteRows } from './deleting.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

export const NOTHING_SELECTED: ThreadSelection = {
  active: false,
  ids: [],
  confirmingDelete: false,
}

/** The messages that the user has marked, and how they are deleted from this device. */
export const createSelection: CreateThreadFeature = ({ core, scope, getMessage }) => {
  let selection = NOTHING_SELECTED

  function checkDeletion(): void {
    for (const id of selection.ids) getMessage(id, 'delete-local')
  }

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
    view: () => ({ selection }),

    onSent({ rowId, id }) {
      const ids = selection.ids.map((selected) => (selected === rowId ? id : selected))
      selection = { ...selection, ids }
    },

    commands: {
      'delete-local': ({ messageId }) =>
        deleteRows(core, scope.conversationId, [getMessage(messageId, 'delete-local').id]),

      select({ messageIds }) {
        if (selection.confirmingDelete) throw new DesktopSessionError('ERR_BUSY')
        const ids = new Set(messageIds.map((id) => getMessage(id, 'select').id))
        selection = { active: true, ids: [...ids], confirmingDelete: false }
      },

      'cancel-selection'() {
        selection = NOTHING_SELECTED
      },

      'request-delete'() {
        if (selection.ids.length === 0) throw new DesktopSessionError('ERR_EMPTY_SELECTION')
        checkDeletion()
        selection = { ...selection, confirmingDelete: true }
      },

      'cancel-delete'() {
        selection = { ...selection, confirmingDelete: false }
      },

      'confirm-delete'() {
        if (!selection.confirmingDelete) throw new DesktopSessionError('ERR_CONFIRMATION_REQUIRED')
        checkDeletion()
        const deletion = deleteRows(core, scope.conversationId, selection.ids)
        if (deletion instanceof Promise) return finish(deletion)
        selection = NOTHING_SELECTED
      },
    },
  }
}
