/*
 * Works out which dialog follows a command in a contact's profile. `next` changes neither the
 * editor nor the profile: it returns a new editor or an error code, and the caller keeps the
 * result. The one thing remembered between calls is the name that was being typed when a removal
 * was asked for.
 */
import { type ErrorCode, limitIdentityFieldEdit } from '@quorl/app-core/lib'
import {
  CONTACT_REMARK_MAX_UNITS,
  type ContactEditor,
  type ContactProfile,
  type ContactProfileCommand,
} from '../../../bridge/contacts/index.ts'

type Command = Extract<
  ContactProfileCommand,
  {
    action: 'begin-add' | 'begin-edit-remark' | 'cancel-editor' | 'request-remove' | 'set-remark'
  }
>

/** Whether the dialog still makes sense for the person. */
export function fitsRelation(editor: ContactEditor, { relation }: ContactProfile): boolean {
  // While saving, the relation may already have changed through that very save, so the dialog
  // isn't judged by it.
  if (editor.status === 'closed' || editor.phase === 'saving') return true
  return relation === (editor.status === 'adding' ? 'stranger' : 'contact')
}

/**
 * The dialogs in which somebody is added, named or removed. Where `canRemoveWhileNaming`, a removal
 * that is not confirmed leads back to the name as it was typed.
 */
export function createContactEditor(canRemoveWhileNaming: boolean) {
  // Set anew at each `request-remove`, and undefined where that didn't come from naming.
  let typed: string | undefined

  return {
    /** The dialog after the command, or the code of what forbids it. */
    next(
      editor: ContactEditor,
      command: Command,
      { relation, remark }: ContactProfile,
    ): ContactEditor | ErrorCode {
      const isClosed = editor.status === 'closed'
      switch (command.action) {
        case 'begin-add':
          // The relation is checked before the dialog: for somebody who is a contact already the
          // code is `ERR_FORBIDDEN`, even with a dialog open.
          if (relation !== 'stranger') return 'ERR_FORBIDDEN'
          if (!isClosed) return 'ERR_INVALID_STATE'
          return { status: 'adding', phase: 'input', remark: '' }
        case 'begin-edit-remark':
          if (relation !== 'contact') return 'ERR_FORBIDDEN'
          if (!isClosed) return 'ERR_INVALID_STATE'
          return { status: 'editing-remark', phase: 'input', remark: remark ?? '' }
        case 'set-remark': {
          // Only the dialogs with a name field have `remark`; a closed one and the removal have
          // none.
          if (!('remark' in editor)) return 'ERR_INVALID_STATE'
          const { status, remark: before } = editor
          const next = limitIdentityFieldEdit(before, command.remark, CONTACT_REMARK_MAX_UNITS)
          return { status, phase: 'input', remark: next }
        }
        case 'request-remove': {
          if (relation !== 'contact') return 'ERR_FORBIDDEN'
          const isNaming = canRemoveWhileNaming && editor.status === 'editing-remark'
          if (!isClosed && !isNaming) return 'ERR_INVALID_STATE'
          // With `canRemoveWhileNaming`, typing "Bo" and asking for removal keeps "Bo" here. The
          // first cancel then returns to naming with "Bo", the second closes the dialog.
          typed = isNaming ? editor.remark : undefined
          return { status: 'confirming-remove', phase: 'input' }
        }
        case 'cancel-editor':
          if (isClosed) return 'ERR_INVALID_STATE'
          if (editor.status !== 'confirming-remove' || typed === undefined) {
            return { status: 'closed' }
          }
          return { status: 'editing-remark', phase: 'input', remark: typed }
      }
    },
  }
}
