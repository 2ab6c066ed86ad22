import { NotoTypography } from '@quorl/ui-shared/components'
import { useController } from '../state/index.ts'
import { ContactCreateDialog } from './contact-create-dialog.tsx'
import { createContactLookup } from './contact-lookup.ts'

interface WorkspaceContactLookupProps {
  /** Nothing is drawn while it is false, but whoever was found stays known. */
  visible: boolean
  onClose: () => void
}

/** Finds somebody new. Another key is another search. */
export function WorkspaceContactLookup({
  visible,
  onClose,
  ...ports
}: WorkspaceContactLookupProps & Parameters<typeof createContactLookup>[0]) {
  const control = useController(() => createContactLookup({ ...ports, onClose }))
  if (!control || !visible) return null
  return (
    <NotoTypography>
      <ContactCreateDialog control={control} onClose={onClose} />
    </NotoTypography>
  )
}
