import { type HTMLAttributes, useState } from 'react'
import type { ContactProfile } from '../../bridge/contacts/index.ts'
import {
  type CopyField,
  contactCopyProps,
  type ProfileMenuTarget,
} from './contact-profile-menu.tsx'

export type ProfileMenu = ReturnType<typeof useProfileMenu>

/** Which menu of somebody's profile is open, if any. With the person or the field it goes, too. */
export function useProfileMenu({ did, username }: Pick<ContactProfile, 'did' | 'username'>) {
  const [menu, setMenu] = useState<{ target: ProfileMenuTarget; instance: number }>()
  const target = menu?.target
  const isGone = target?.kind === 'copy' && target.field === 'username' && !username?.trim()
  const open = target?.did === did && !isGone ? menu : undefined

  const isOpen = (kind: ProfileMenuTarget['kind'], field?: CopyField) =>
    open?.target.kind === kind && (!('field' in open.target) || open.target.field === field)

  const show = (next: ProfileMenuTarget) =>
    setMenu({ target: next, instance: (menu?.instance ?? 0) + 1 })
  const close = () => setMenu(undefined)

  return {
    /** Each instance is a menu of its own: it is the menu's key. */
    open,
    isMoreOpen: isOpen('more'),
    close,

    toggleMore(trigger: HTMLElement): void {
      if (isOpen('more')) {
        close()
        return
      }
      trigger.focus({ preventScroll: true })
      show({ kind: 'more', did, trigger })
    },

    copyProps: (
      field: CopyField,
      keyboardAnchor?: 'bottom' | 'center',
    ): HTMLAttributes<HTMLElement> => ({
      ...contactCopyProps(field, did, show, keyboardAnchor),
      'aria-expanded': isOpen('copy', field),
    }),
  }
}
