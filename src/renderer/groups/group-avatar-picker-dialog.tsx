import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import { AvatarCatalog, type AvatarChooser, DesktopDialog } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { GroupCreateText } from './group-create-text.ts'

interface GroupAvatarPickerDialogProps {
  chooser: Pick<AvatarChooser, 'choose' | 'dismiss' | 'open' | 'view'>
  /** The built-in picture that the group has now. */
  current?: string
  labels: Pick<
    GroupCreateText,
    | 'applyAvatar'
    | 'avatarCategory'
    | 'avatarOption'
    | 'cancel'
    | 'chooseAvatar'
    | 'close'
    | 'failed'
    | 'loading'
  >
  /** Of the texts. It decides the direction, too. */
  locale: UiLocale
  /** A selector of what gets the focus when its former place is gone. */
  returnFocus?: string
}

/** The built-in pictures, of which a group can have one. It is drawn while the chooser is open. */
export function GroupAvatarPickerDialog({
  chooser,
  current,
  labels,
  locale,
  returnFocus = '[data-testid=conversations-create]',
}: GroupAvatarPickerDialogProps) {
  const { catalog } = useStore(chooser.view)
  const [chosen, setChosen] = useState(current)
  const isKnown = catalog.status === 'ready' && catalog.value.some(({ id }) => id === chosen)

  return (
    <DesktopDialog
      className="group-avatar-picker"
      testId="group-avatar-picker"
      title={labels.chooseAvatar}
      closeLabel={labels.close}
      locale={locale}
      initialFocus=".avatar-catalog"
      returnFocus={returnFocus}
      secondary={{ label: labels.cancel, onPress: chooser.dismiss }}
      primary={{
        label: labels.applyAvatar,
        disabled: !isKnown,
        onPress: () => chosen !== undefined && void chooser.choose(chosen),
      }}
      onClose={chooser.dismiss}
    >
      <AvatarCatalog
        catalog={catalog}
        selectedId={chosen}
        size={56}
        labels={{
          list: labels.chooseAvatar,
          loading: labels.loading,
          retry: labels.failed,
          category: labels.avatarCategory,
          option: labels.avatarOption,
        }}
        onSelect={setChosen}
        onRetry={() => void chooser.open()}
      />
    </DesktopDialog>
  )
}
