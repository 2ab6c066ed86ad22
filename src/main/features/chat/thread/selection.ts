import type { ThreadSelection } from '../../../../bridge/chat/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

const NONE: ThreadSelection = { active: false, ids: [], confirmingDelete: false }

export interface SelectionPorts {
  /** Fails where a message is gone, or does not allow that. */
  check(messageId: string, action: 'select' | 'delete-local'): unknown
  deleteAll(messageIds: readonly string[]): void
}

/** The messages that the user has marked, and may be about to delete. */
export function createSelection({ check, deleteAll }: SelectionPorts) {
  let selection = NONE

  const checkDeletion = () => {
    for (const id of selection.ids) check(id, 'delete-local')
  }

  return {
    view: (): ThreadSelection => selection,

    select(messageIds: readonly string[]): void {
      if (selection.confirmingDelete) throw new DesktopSessionError('ERR_BUSY')
      for (const id of messageIds) check(id, 'select')
      selection = { active: true, ids: [...new Set(messageIds)], confirmingDelete: false }
    },

    cancel(): void {
      selection = NONE
    },

    requestDelete(): void {
      if (selection.ids.length === 0) throw new DesktopSessionError('ERR_EMPTY_SELECTION')
      checkDeletion()
      selection = { ...selection, confirmingDelete: true }
    },

    cancelDelete(): void {
      selection = { ...selection, confirmingDelete: false }
    },

    confirmDelete(): void {
      if (!selection.confirmingDelete) throw new DesktopSessionError('ERR_CONFIRMATION_REQUIRED')
      checkDeletion()
      deleteAll(selection.ids)
      selection = NONE
    },
  }
}
