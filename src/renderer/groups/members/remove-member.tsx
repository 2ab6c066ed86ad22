/*
 * Holds the two steps of removing a member: the menu that offers it, and the dialog that asks for
 * confirmation. The menu only reports the choice through `onRemove`. The dialog follows `removal`
 * in the members' state, so it opens, shows progress or failure, and closes as that state changes,
 * and its buttons send commands through the `Roster` controller.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import {
  DesktopConfirmDialog,
  DesktopMenu,
  type MenuAnchor,
  Picture,
} from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import type { MembersText } from './members-text.ts'
import type { Roster } from './roster.ts'

interface GroupRemoveMenuProps {
  anchor: MenuAnchor
  /** There is more than one place to close it by. */
  privacy?: boolean
  locale: UiLocale
  labels: MembersText
  onRemove: () => void
  onClose: () => void
}

/** What the owner can do with somebody in the group. */
export const GroupRemoveMenu = ({
  anchor,
  privacy = false,
  locale,
  labels,
  onRemove,
  onClose,
}: GroupRemoveMenuProps) => (
  <DesktopMenu
    label={labels.remove}
    anchor={anchor}
    locale={locale}
    items={[
      {
        id: 'remove',
        label: labels.remove,
        icon: <Picture {...shellAsset('groupRemoveMember')} width={20} height={20} />,
        danger: true,
      },
      ...(privacy
        ? [
            {
              id: 'cancel',
              label: labels.cancel,
              icon: <Picture {...shellAsset('panelClose')} width={20} height={20} />,
            },
          ]
        : []),
    ]}
    onAction={(id) => {
      // The 'cancel' entry has no action of its own.
      if (id === 'remove') onRemove()
    }}
    onClose={onClose}
  />
)

interface RemoveMemberDialogProps {
  control: Roster
  locale: UiLocale
  labels: MembersText
}

/** Asks whether they are really meant. */
export function RemoveMemberDialog({ control, locale, labels }: RemoveMemberDialogProps) {
  const { data } = useStore(control.members)
  // `attempt` is part of `retryKey` because a refused confirmation may leave `status` as it was.
  // After one refusal "failed 0" becomes "failed 1", and the changed key makes the confirmation
  // usable again.
  const { attempt } = useStore(control.view)
  // `target` is read only after this check, since a closed removal has nobody to ask about.
  if (!data || data.removal.status === 'closed') return null
  const { status, target } = data.removal
  return (
    <DesktopConfirmDialog
      variant="danger"
      testId="group-remove-member"
      title={labels.removeTitle}
      description={labels.removeBody(target.label)}
      failure={status === 'failed' ? labels.operationFailed : undefined}
      confirmLabel={labels.removeConfirm}
      cancelLabel={labels.cancel}
      closeLabel={labels.close}
      locale={locale}
      busy={status === 'removing'}
      targetKey={target.key}
      retryKey={`${status} ${attempt}`}
      cancelOnBackdrop
      insetBackdrop
      onConfirm={control.confirmRemoval}
      onCancel={control.cancelRemoval}
    />
  )
}
