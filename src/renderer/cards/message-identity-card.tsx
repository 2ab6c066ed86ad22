/*
 * Draws contacts and group invitations as cards with one frame: a picture, a name, a second line
 * and something to do. The buttons carry nothing out themselves. They put the message's id into
 * `chat.opened` under the key of the layer to show, and that layer has to find the message by its
 * id.
 */
import { PrimaryButton } from '@quorl/ui-shared/components'
import { nameInitial } from '@quorl/ui-shared/formatters'
import { R } from '@quorl/ui-shared/theme'
import { type ReactNode, useState } from 'react'
import { type BubbleProps, hasFailed, MessageMeta, t } from '../chat/index.ts'
import { GroupAvatar } from '../product-ui/index.ts'
import { formatInviteCardSubtitle, inviteCardLook } from './invite-card.ts'
import './message-identity-card.css'

/** Somebody's picture, or the first letter of their name where it can't be had. */
function IdentityAvatar({ url, name }: { url?: string; name: string }) {
  // Keeps the address that failed and not a mere flag, so that another address gets its own try.
  // After a.png has failed, a change to b.png shows an image again, with no reset needed.
  const [failedUrl, setFailedUrl] = useState<string>()
  return (
    <span className="identity-avatar" aria-hidden>
      {url && url !== failedUrl ? (
        <img src={url} alt="" draggable={false} onError={() => setFailedUrl(url)} />
      ) : (
        nameInitial(name)
      )}
    </span>
  )
}

interface MessageIdentityCardProps extends BubbleProps {
  avatar: ReactNode
  name: string
  subtitle: string
  /** What can be done with it. */
  children: ReactNode
}

/**
 * `row` gathers what is left of the props, the chat and the message, to hand them on to the
 * message's meta line. That line is drawn only for a message that has failed; otherwise the card
 * ends with its children.
 */
function MessageIdentityCard({
  avatar,
  name,
  subtitle,
  children,
  ...row
}: MessageIdentityCardProps) {
  return (
    <div className="identity-card">
      <header>
        {avatar}
        <div>
          <p title={name} data-lines="one">
            {name}
          </p>
          <p data-lines="one">{subtitle}</p>
        </div>
      </header>
      {children}
      {hasFailed(row.message) && <MessageMeta {...row} />}
    </div>
  )
}

/**
 * Keeps the size and shape of the button the same on both kinds of card.
 */
const CardButton = ({ label, onPress }: { label: string; onPress: () => void }) => (
  <PrimaryButton label={label} height={38} radius={R.sm} fontSize={14} onPress={onPress} />
)

/** Somebody whom the sender recommends. */
export function ContactCard({ chat, message }: BubbleProps<'contact'>) {
  // A contact without a picture's address gets the initial at once, with no image tried.
  const { name, avatarUrl } = message.body
  return (
    <MessageIdentityCard
      chat={chat}
      message={message}
      avatar={<IdentityAvatar url={avatarUrl} name={name} />}
      name={name}
      subtitle={t('名片')}
    >
      <CardButton
        label={t('查看')}
        onPress={() => chat.opened.update({ 'contact-card': { messageId: message.id } })}
      />
    </MessageIdentityCard>
  )
}

/** An invitation into a group. */
export function GroupInviteCard({ chat, message }: BubbleProps<'group-invite'>) {
  const { id, fromMe, body } = message
  // The name may be empty, in which case the card says "群聊" in its place.
  const { name, groupId, privacy, avatarUrl, memberCount, state } = body
  // The direction decides as much as the state: a pending invitation is a button when received,
  // and a note when sent from here. Open and pending ones lead to the same layer.
  const { label, actionable } = inviteCardLook(fromMe ? 'sent' : 'received', state)
  return (
    <MessageIdentityCard
      chat={chat}
      message={message}
      avatar={
        <GroupAvatar
          kind={privacy ? 'privacy' : 'group'}
          size={40}
          url={avatarUrl}
          groupId={groupId}
        />
      }
      name={name || t('群聊')}
      subtitle={formatInviteCardSubtitle(memberCount)}
    >
      {actionable ? (
        <CardButton
          label={t(label)}
          onPress={() => chat.opened.update({ 'join-group': { messageId: id } })}
        />
      ) : (
        <p className="identity-note">{t(label)}</p>
      )}
    </MessageIdentityCard>
  )
}
