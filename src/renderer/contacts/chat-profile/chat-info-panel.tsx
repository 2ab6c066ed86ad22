import { shellAsset } from '@quorl/ui-shared/assets'
import type { HTMLAttributes, ReactNode } from 'react'
import type { ContactProfile, ContactProfileCommand } from '../../../bridge/contacts/index.ts'
import { IconButton, ProfileAvatar } from '../../product-ui/index.ts'
import { ContactProfileMenu } from '../contact-profile-menu.tsx'
import { contactLabels } from '../contacts-text.ts'
import { ProfileActions } from '../profile-actions.tsx'
import { useProfileMenu } from '../use-profile-menu.ts'
import { PresenceLine } from './presence-line.tsx'
import { StrangerActions } from './stranger-actions.tsx'
import './chat-info-panel.css'

interface ChatInfoPanelProps {
  profile: ContactProfile
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
}

/** The peer of a one-to-one chat, beside it. */
export function ChatInfoPanel({ profile, onCommand, onUnavailable }: ChatInfoPanelProps) {
  const { did, title, avatarUrl, nickname, remark, relation, entries } = profile
  const username = profile.username?.trim()
  const isContact = relation === 'contact'
  const menu = useProfileMenu(profile)
  const copyDid = () => onCommand({ action: 'copy', field: 'did' })
  const unset = isContact ? contactLabels.unset : undefined

  function editRemark(): void {
    if (entries.editRemark.state === 'available') onCommand({ action: 'begin-edit-remark' })
    else onUnavailable()
  }

  return (
    <div className="chat-info">
      <header className="panel-identity">
        {avatarUrl ? (
          <ProfileAvatar url={avatarUrl} size={64} />
        ) : (
          <span className="chat-info-initial" aria-hidden>
            {String.fromCodePoint(title.codePointAt(0) ?? 0x20)}
          </span>
        )}
        <h3 dir="auto">{title}</h3>
        {isContact ? username && <p dir="ltr">@{username}</p> : <PresenceLine of={profile} />}
      </header>

      {isContact ? (
        <ProfileActions
          profile={profile}
          menu={menu}
          hasMore
          isInChat
          onCommand={onCommand}
          onUnavailable={onUnavailable}
        />
      ) : (
        <StrangerActions entries={entries} onCommand={onCommand} onUnavailable={onUnavailable} />
      )}

      <div className="chat-info-fields">
        <Field label={contactLabels.nickname} value={nickname?.trim()} unset={unset} />
        <Field
          label={contactLabels.username}
          value={username && `@${username}`}
          unset={unset}
          {...(username && { dir: 'ltr', ...menu.copyProps('username') })}
        />
        <Field
          label="DID"
          value={did}
          aside={
            <IconButton
              label={contactLabels.copyDid}
              icon={shellAsset('contactProfileCopy')}
              size={24}
              onClick={copyDid}
            />
          }
          {...menu.copyProps('did')}
        />
        {isContact && entries.editRemark.state !== 'hidden' && (
          <button type="button" aria-label={contactLabels.editRemark} onClick={editRemark}>
            <RemarkField remark={remark} />
          </button>
        )}
        {isContact && entries.editRemark.state === 'hidden' && <RemarkField remark={remark} />}
      </div>

      {menu.open && (
        <ContactProfileMenu
          key={menu.open.instance}
          target={menu.open.target}
          entries={entries}
          sidePanel
          onCopy={(field) => onCommand({ action: 'copy', field })}
          onManage={(action) => (action === 'edit-remark' ? editRemark() : onUnavailable())}
          onUnavailable={onUnavailable}
          onClose={menu.close}
        />
      )}
    </div>
  )
}

interface FieldProps extends HTMLAttributes<HTMLElement> {
  label: string
  value?: string
  /** Without it, an empty field is left out. */
  unset?: string
  aside?: ReactNode
}

const Field = ({ label, value, unset, aside, ...rest }: FieldProps) =>
  (value || unset) && (
    <div className="chat-info-field">
      <p>{label}</p>
      {/* biome-ignore lint/a11y/useSemanticElements: there is nothing to fill in */}
      <div role="group" aria-label={label} {...rest}>
        <bdi data-unset={!value}>{value || unset}</bdi>
      </div>
      {aside}
    </div>
  )

const RemarkField = ({ remark }: { remark?: string }) => (
  <span className="chat-info-field">
    <span>{contactLabels.remark}</span>
    <bdi data-unset={!remark}>{remark || contactLabels.addRemark}</bdi>
    <small>{contactLabels.privateOnly}</small>
  </span>
)
