/*
 * Renders a profile from its load state: a loading line, a button to try again, and the card with
 * avatar, presence, actions and fields. The card decides by relation and by the state of each
 * entry what it offers. Refreshing, copying and adding go up as commands, while the choices of the
 * manage menu go up through `onAction`. One menu state serves both the copyable fields and the
 * action row.
 */
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { C, R } from '@quorl/ui-shared/theme'
import { type HTMLAttributes, type ReactNode, useId } from 'react'
import type { ContactProfile, ContactProfileCommand } from '../../bridge/contacts/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { ProfileAvatar, waitingText } from '../product-ui/index.ts'
import { latest } from '../state/index.ts'
import { ContactProfileMenu, type ManageAction } from './contact-profile-menu.tsx'
import { contactLabels, isOnline } from './contacts-text.ts'
import { ProfileActions } from './profile-actions.tsx'
import { useProfileMenu } from './use-profile-menu.ts'
import './contact-profile-card.css'

interface ContactProfileCardProps {
  load: LoadState<ContactProfile>
  /** Of a stranger who has none. */
  defaultAvatarUrl?: string
  /**
   * Gets refresh, begin-add and copy from here, and is also handed on to the action row.
   */
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
  onAction: (action: ManageAction) => void
}

/** Where the focus goes when a dialog closes whose opener is gone. */
export const ADD_BUTTON = '[data-profile-add] button'

/** Everything about somebody. */
export function ContactProfileCard({
  load,
  defaultAvatarUrl,
  onCommand,
  ...rest
}: ContactProfileCardProps) {
  // The three parts below do not exclude each other: if there is a profile to be had from a
  // loading or failed load, its card stays up beside the message.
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

/**
 * By now the load has been resolved, so the card can count on a profile.
 */
interface CardProps extends Omit<ContactProfileCardProps, 'load'> {
  profile: ContactProfile
}

/**
 * A blocked contact gets no action row, only the unblock button unless that entry is hidden. A
 * stranger may fall back on the default avatar and has no remark field.
 */
function Card({ profile, defaultAvatarUrl, onCommand, onUnavailable, onAction }: CardProps) {
  const { did, relation, presence, entries } = profile
  const username = profile.username?.trim()
  const isStranger = relation === 'stranger'
  const isBlocked = relation === 'blocked'
  // Shared by the fields and the action row, so one menu is rendered at a time. It is keyed by its
  // instance, and a new instance mounts a fresh menu instead of reusing the old one's state.
  const menu = useProfileMenu(profile)
  // Names the article after its heading. The id is unique to each card, so two cards on one page
  // do not get mixed up.
  const titleId = useId()

  // Being blocked takes the place of the presence, and the online mark is withheld with it.
  const presenceText = isBlocked ? contactLabels.blocked : contactLabels.presence(presence)
  // Must cover the same entries as the items of the manage menu. If one were left out here, a
  // contact with only that entry would seem to have no menu.
  const hasMore = [entries.editRemark, entries.block, entries.remove].some(
    ({ state }) => state !== 'hidden',
  )

  return (
    <article className="contact-card" aria-labelledby={titleId}>
      <header>
        <ProfileAvatar
          url={profile.avatarUrl ?? (isStranger ? defaultAvatarUrl : undefined)}
          size={80}
        />
        <h1 id={titleId} dir="auto">
          {profile.title}
        </h1>
        {presenceText && (
          <p className="contact-presence" data-online={!isBlocked && isOnline(presence)}>
            {presenceText}
          </p>
        )}
      </header>

      {isBlocked ? (
        entries.unblock.state !== 'hidden' && (
          <WideButton label={contactLabels.unblock} onPress={onUnavailable} />
        )
      ) : (
        <ProfileActions
          profile={profile}
          menu={menu}
          hasMore={hasMore}
          onCommand={onCommand}
          onUnavailable={onUnavailable}
        />
      )}
      {entries.add.state !== 'hidden' && (
        <div data-profile-add>
          <WideButton
            label={contactLabels.addToContacts}
            onPress={() => {
              // A visible entry need not be available. Such a button can still be pressed, but
              // reports that instead of starting to add.
              if (entries.add.state === 'available') onCommand({ action: 'begin-add' })
              else onUnavailable()
            }}
          />
        </div>
      )}

      <div className="contact-fields">
        <Field caption={contactLabels.nickname} value={profile.nickname?.trim()} />
        <Field
          caption={contactLabels.username}
          value={username && `@${username}`}
          {...(username && menu.copyProps('username', 'center'))}
        />
        <Field caption="DID" value={did} monospaced {...menu.copyProps('did', 'center')} />
        {!isStranger && <Field caption={contactLabels.remark} value={profile.remark} />}
      </div>

      {menu.open && (
        <ContactProfileMenu
          key={menu.open.instance}
          target={menu.open.target}
          entries={entries}
          stranger={isStranger}
          onCopy={(field) => onCommand({ action: 'copy', field })}
          onManage={onAction}
          onUnavailable={onUnavailable}
          onClose={menu.close}
        />
      )}
    </article>
  )
}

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

/**
 * Takes any HTML attributes, so that the copy props (focus, context menu, keys) can be spread onto
 * the group itself.
 */
interface FieldProps extends HTMLAttributes<HTMLElement> {
  caption: string
  value?: string
  monospaced?: boolean
}

/**
 * An empty value is treated like a missing one and shows the unset text. The bdi element keeps a
 * right-to-left name from disturbing the text around it.
 */
const Field = ({ caption, value, monospaced, ...rest }: FieldProps) => (
  // biome-ignore lint/a11y/useSemanticElements: there is nothing to fill in
  <div role="group" aria-label={caption} {...rest}>
    <bdi data-monospaced={monospaced} data-unset={!value}>
      {value || contactLabels.unset}
    </bdi>
    <AppText as="p">{caption}</AppText>
  </div>
)
