/*
 * Draws a text message as a button that opens its address, with a preview card below when there is
 * one. Texts without an address, failed ones and overlong ones go to the chat's plain text bubble
 * instead. The text and the card share one handler, so both open the same address.
 */
import type { MouseEvent } from 'react'
import {
  type BubbleProps,
  FOLDED_LENGTH,
  hasFailed,
  MessageMeta,
  TEXT_MESSAGE,
} from '../chat/index.ts'
import { isSecondClick } from '../product-ui/index.ts'
import { type MessageLink, projectMessageLink } from './message-link.ts'
import './linked-text.css'

const { Bubble: PlainText } = TEXT_MESSAGE

/** A text, of which the address that it is about can be opened. */
export function LinkedText({ chat, message }: BubbleProps<'text'>) {
  const { body, linkPreview } = message
  const { text } = body
  // A longer one is folded: the engine lays out all that it is given.
  const isPlain = hasFailed(message) || text.length > FOLDED_LENGTH
  // The empty object leaves both values undefined, which leads to the plain bubble below without
  // looking for an address.
  const { standalone, preview } = isPlain ? {} : projectMessageLink(text, linkPreview)
  // The preview's address goes first, so a text with words around its address can still be opened.
  const url = preview?.url ?? standalone
  if (url === undefined) return <PlainText chat={chat} message={message} />

  // The second click of a double click is dropped, or the link would open twice.
  const open = (event: MouseEvent) => !isSecondClick(event) && void chat.thread.openLink(url)
  return (
    <>
      <button
        type="button"
        className="message-link"
        data-card={preview !== undefined}
        onClick={open}
      >
        {text}
      </button>
      {preview && <MessageLinkPreviewCard preview={preview} onOpen={open} />}
      <MessageMeta chat={chat} message={message} compactRead={preview !== undefined} />
    </>
  )
}

interface MessageLinkPreviewCardProps {
  preview: NonNullable<MessageLink['preview']>
  onOpen: (event: MouseEvent) => void
}

/** What the page behind the address says of itself. */
const MessageLinkPreviewCard = ({ preview, onOpen }: MessageLinkPreviewCardProps) => (
  <button type="button" className="link-preview" onClick={onOpen}>
    {preview.title && (
      <span className="link-title" data-lines="one">
        {preview.title}
      </span>
    )}
    {preview.description && <span className="link-description">{preview.description}</span>}
    <span data-lines="one" dir="ltr">
      {preview.host}
    </span>
  </button>
)
