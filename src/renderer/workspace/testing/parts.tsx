// The workspace with a made-up part at each of its places, as a capability of its own would add them.
import { useState } from 'react'
import {
  type BubbleProps,
  type MessageMenuProps,
  MessageMeta,
  type OpenChat,
  useOpenedMessage,
} from '../../chat/index.ts'
import { DesktopMenu } from '../../product-ui/index.ts'
import { WORKSPACE } from '../../start/features.ts'
import { mountWorkspace } from '../../testing/mount-workspace.tsx'
import { type CreateWorkspacePart, conversationsPart, DetailsPanel } from '../index.ts'

function ContactBubble({ chat, message }: BubbleProps<'contact'>) {
  return (
    <>
      Card of {message.body.name}
      <button
        type="button"
        onClick={() => chat.opened.update({ 'contact-card': { messageId: message.id } })}
      >
        View
      </button>
      <MessageMeta chat={chat} message={message} />
    </>
  )
}

function ContactCard({ chat }: { chat: OpenChat }) {
  const body = useOpenedMessage(chat, 'contact-card')?.message.body
  return body?.kind === 'contact' && <p>{body.did}</p>
}

const ContactMenu = ({ chat, message, anchor, onClose }: MessageMenuProps<'contact'>) => (
  <DesktopMenu
    label="Card"
    anchor={anchor}
    items={[{ id: 'copy', label: `Copy ${message.body.name}` }]}
    onAction={() => void chat.thread.execute({ action: 'copy', messageId: message.id })}
    onClose={onClose}
  />
)

const madeUp: CreateWorkspacePart = (workspace) => ({
  tabs: {
    contacts: {
      label: 'Everybody',
      column: () => <p>Alice, Bob</p>,
      main: () => <p>About Alice</p>,
    },
  },
  details: ({ children }) => (
    <>
      {children}
      <DetailsPanel
        open
        variant="chat-info"
        title="Facts"
        closeLabel="Close"
        onClose={() => workspace.onNotice('closed')}
      />
    </>
  ),
  createKinds: { contact: () => workspace.onNotice('created') },
  overlays: { 'chat-profile': () => <p>An overlay</p> },
  openAccounts: () => workspace.cover(<button type="button">Leave</button>),

  chat: () => ({
    pane: ({ children }) => (
      <section aria-label="Around" style={{ blockSize: '100%' }}>
        {children}
      </section>
    ),
    header: () => <h1>Somebody</h1>,
    banner: () => <p>A banner</p>,
    composer: ({ children }) => {
      const [isMuted, setMuted] = useState(false)
      if (isMuted) return <p>You are muted</p>
      return (
        <>
          <button type="button" onClick={() => setMuted(true)}>
            Mute me
          </button>
          {children}
        </>
      )
    },
    attachmentControl: () => <button type="button">My files</button>,
    mentionInput: ({ children }) => <section aria-label="Mentions">{children}</section>,
    layers: { 'contact-card': ContactCard },
    besideMessage: ({ message }) => <input type="checkbox" aria-label={`Choose ${message.id}`} />,
    close: () => workspace.onNotice('left'),
  }),
})

mountWorkspace({
  ...WORKSPACE,
  bodies: { ...WORKSPACE.bodies, contact: { Bubble: ContactBubble, Menu: ContactMenu } },
  parts: [conversationsPart, madeUp],
})
