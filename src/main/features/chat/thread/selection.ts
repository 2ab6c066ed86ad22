import type { ThreadSelection } from '../../../../bridge/chat/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

export const NOTHING_SELECTED: ThreadSelection = {
  active: false,
  ids: [],
  confirmingDelete: false,
}

/** The messages that the user has marked, and how they are deleted from this device. */
export const createSelection: CreateThreadFeature = ({ core, scope, getMessage }) => {
  const { beginMergeBatch, endMergeBatch, deleteMessageLocal } = core.messages
  let selection = NOTHING_SELECTED

  function checkDeletion(): void {
    for (const id of selection.ids) getMessage(id, 'delete-local')
  }

  function deleteSelected(): void {
    beginMergeBatch()
    try {
      for (const id of selection.ids) deleteMessageLocal(scope.conversationId, id)
    } finally {
      endMergeBatch()
    }
  }

  return {
    view: () => ({ selection }),

    commands: {
      'delete-local'({ messageId }) {
        deleteMessageLocal(scope.conversationId, getMessage(messageId, 'delete-local').id)
      },

      select({ messageIds }) {
        if (selection.confirmingDelete) throw new DesktopSessionError('ERR_BUSY')
        for (const id of messageIds) getMessage(id, 'select')
        selection = { active: true, ids: [...new Set(messageIds)], confirmingDelete: false }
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
        deleteSelected()
        selection = NOTHING_SELECTED
      },
    },
  }
}
