/*
 * Shows a group's picture, name and optional subtitle in invitations. The name is cut to one line,
 * with the whole of it in the title.
 */
import { AppText } from '@quorl/ui-shared/components'
import { GroupAvatar } from '../../product-ui/index.ts'
import './group-face.css'

/**
 * `kind`, `size` and `url` go to the avatar untouched, through the rest of the props.
 */
interface GroupFaceProps {
  kind: 'group' | 'privacy'
  size: 48 | 64
  url?: string
  name: string
  subtitle?: string
}

/** Which group an invitation is for. */
export const GroupFace = ({ name, subtitle, ...picture }: GroupFaceProps) => (
  <div className="group-face">
    <GroupAvatar {...picture} />
    <AppText as="p" dir="auto" title={name} numberOfLines={1}>
      {name}
    </AppText>
    {subtitle && <AppText as="small">{subtitle}</AppText>}
  </div>
)
