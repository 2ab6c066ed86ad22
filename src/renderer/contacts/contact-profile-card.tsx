import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { C, R } from '@quorl/ui-shared/theme'
import { type HTMLAttributes, type ReactNode, useId, useState } from 'react'
import type {
  ContactProfile,
  ContactProfileCommand,
  ProfileEntryState,
} from '../../bridge/contacts/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { Avatar, Picture, waitingText } from '../product-ui/index.ts'
import { latest } from '../state/index.ts'
import {
  ContactProfileMenu,
  contactCopyProps,
  type ManageAction,
  type ProfileMenuTarget,
} from './contact-profile-menu.tsx'
import { contactLabels } from './contacts-text.ts'
import './contact-profile-card.css'

interface ContactProfileCardProps {
  load: LoadState<ContactProfile>
  /** Of a stranger who has none. */
  defaultAvatarUrl?: string
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
  onAction: (action: ManageAction | 'call' | 'search' | 'more', trigger: Element) => void
}

/** Where the focus goes when a dialog closes whose opener is gone. */
export const ADD_BUTTON = '[data-profile-add] button'
export const MORE_BUTTON = '[data-profile-action="more"]'

/** Everything about somebody. */
export function ContactProfileCard({
  load,
  defaultAvatarUrl,
  onCommand,
  ...rest
}: ContactProfileCardProps) {
  const profile = latest(load)
  return (
    <div className="contact-profile" aria-busy={load.status === 'loading'}>
      {load.status === 'loading' && <p role="status">{waitingText(contactLabels.loading)}</p>}
      {load.status === 'failed' && (
        <button
          type="button"
          className="contact-profile-retry"
          onClick={() => onCommand({ action: 'refresh' })}
        >
          {contactLabels.failed}
        </button>
      )}
      {profile && (
        <Card
          profile={profile}
          defaultAvatarUrl={defaultAvatarUrl}
          onCommand={onCommand}
          {...rest}
        />
      )}
    </div>
  )
}

interface CardProps extends Omit<ContactProfileCardProps, 'load'> {
  profile: ContactProfile
}

function Card({ profile, defaultAvatarUrl, onCommand, onUnavailable, onAction }: CardProps) {
  const { did, relation, muted, presence, entries } = profile
  const username = profile.username?.trim()
  const isStranger = relation === 'stranger'
  const isBlocked = relation === 'blocked'
  const [menu, setMenu] = useState<{ target: ProfileMenuTarget; instance: number }>()
  const titleId = useId()

  const target = menu?.target
  const isMenuValid =
    target?.did === did && !(target.kind === 'copy' && target.field === 'username' && !username)
  const isOpen = (kind: string, field?: string) =>
    isMenuValid && target?.kind === kind && (!('field' in target) || target.field === field)
  const show = (next: ProfileMenuTarget) =>
    setMenu({ target: next, instance: (menu?.instance ?? 0) + 1 })

  const run = (entry: ProfileEntryState, action: () => void) =>
    entry.state === 'available' ? action() : onUnavailable()

  function toggleMore(trigger: HTMLElement): void {
    if (isOpen('more')) {
      setMenu(undefined)
      return
    }
    trigger.focus({ preventScroll: true })
    show({ kind: 'more', did, trigger })
    onAction('more', trigger)
  }

  const presenceText = isBlocked ? contactLabels.blocked : contactLabels.presence(presence)
  const isOnline = !isBlocked && presence.kind === 'seen' && presence.bucket === 'online'
  const hasMore = [entries.editRemark, entries.block, entries.remove].some(
    ({ state }) => state !== 'hidden',
  )
  const copyProps = (field: 'did' | 'username') => ({
    ...contactCopyProps(field, did, show, 'center'),
    'aria-expanded': isOpen('copy', field),
  })

  return (
    <article className="contact-card" aria-labelledby={titleId}>
      <header>
        <Avatar url={profile.avatarUrl ?? (isStranger ? defaultAvatarUrl : undefined)} size={80} />
        <h1 id={titleId} dir="auto">
          {profile.title}
        </h1>
        {presenceText && (
          <p className="contact-presence" data-online={isOnline}>
            {presenceText}
          </p>
        )}
      </header>

      {isBlocked ? (
        entries.unblock.state !== 'hidden' && (
          <WideButton label={contactLabels.unblock} onPress={onUnavailable} />
        )
      ) : (
        <div className="contact-actions">
          <Tile
            name="message"
            icon="contactProfileMessage"
            entry={entries.message}
            onPress={() => run(entries.message, () => onCommand({ action: 'open-chat' }))}
          />
          <Tile
            name="call"
            icon="contactProfileCall"
            entry={entries.call}
            onPress={(tile) => run(entries.call, () => onAction('call', tile))}
          />
          <Tile
            name={muted ? 'unmute' : 'mute'}
            icon={muted ? 'contactProfileUnmute' : 'contactProfileMute'}
            entry={entries.mute}
            aria-pressed={muted}
            onPress={() =>
              run(entries.mute, () => onCommand({ action: 'set-muted', value: !muted }))
            }
          />
          <Tile
            name="search"
            icon="contactProfileSearch"
            entry={entries.search}
            onPress={(tile) => run(entries.search, () => onAction('search', tile))}
          />
          <Tile
            name="more"
            icon="contactProfileMore"
            entry={{ state: hasMore ? 'available' : 'hidden' }}
            aria-haspopup="menu"
            aria-expanded={isOpen('more')}
            onPress={toggleMore}
          />
        </div>
      )}
      {entries.add.state !== 'hidden' && (
        <div data-profile-add>
          <WideButton
            label={contactLabels.addToContacts}
            onPress={() => run(entries.add, () => onCommand({ action: 'begin-add' }))}
          />
        </div>
      )}

      <div className="contact-fields">
        <Field caption={contactLabels.nickname} value={profile.nickname?.trim()} />
        <Field
          caption={contactLabels.username}
          value={username && `@${username}`}
          {...(username && copyProps('username'))}
        />
        <Field caption="DID" value={did} monospaced {...copyProps('did')} />
        {!isStranger && <Field caption={contactLabels.remark} value={profile.remark} />}
      </div>

      {menu && isMenuValid && (
        <ContactProfileMenu
          key={menu.instance}
          target={menu.target}
          entries={entries}
          stranger={isStranger}
          onCopy={(field) => onCommand({ action: 'copy', field })}
          onManage={onAction}
          onUnavailable={onUnavailable}
          onClose={() => setMenu(undefined)}
        />
      )}
    </article>
  )
}

interface TileProps
  extends Pick<HTMLAttributes<HTMLElement>, 'aria-pressed' | 'aria-haspopup' | 'aria-expanded'> {
  name: 'message' | 'call' | 'mute' | 'unmute' | 'search' | 'more'
  icon: ShellAssetName
  entry: ProfileEntryState
  onPress: (tile: HTMLElement) => void
}

const Tile = ({ name, icon, entry, onPress, ...rest }: TileProps) =>
  entry.state !== 'hidden' && (
    <button
      type="button"
      title={contactLabels[name]}
      data-profile-action={name}
      onClick={({ currentTarget }) => onPress(currentTarget)}
      {...rest}
    >
      <Picture {...shellAsset(icon)} />
      {contactLabels[name]}
    </button>
  )

const WideButton = ({ label, onPress }: { label: ReactNode; onPress: () => void }) => (
  <PrimaryButton
    label={label}
    height={44}
    radius={R.md}
    fontSize={15}
    style={{ inlineSize: '100%', background: C.white }}
    textStyle={{ color: C.inkAccent }}
    onPress={onPress}
  />
)

interface FieldProps extends HTMLAttributes<HTMLElement> {
  caption: string
  value?: string
  monospaced?: boolean
}

const Field = ({ caption, value, monospaced, ...rest }: FieldProps) => (
  // biome-ignore lint/a11y/useSemanticElements: there is nothing to fill in
  <div role="group" aria-label={caption} {...rest}>
    <bdi data-monospaced={monospaced} data-unset={!value}>
      {value || contactLabels.unset}
    </bdi>
    <AppText as="p">{caption}</AppText>
  </div>
)
