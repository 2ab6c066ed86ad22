import { createHash } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import { parse } from 'node:path'
import { pipeline } from 'node:stream/promises'
import {
  type ChatMessage,
  type Conversation,
  frameReply,
  type InviteCard,
  mediaFrameItems,
} from '@quorl/app-core/domains/message'
import sharp from 'sharp'
import { messageContent } from '../../src/main/features/chat/index.ts'
import type { Answer, Resident } from './resident.ts'

type Media = NonNullable<ReturnType<typeof messageContent>['media']>

/** What a newcomer may try next, one for each of their first texts. */
const HINTS = [
  'Now click this message with the right button: 回复 is “reply”.',
  'The paper clip brings pictures and files. I like both.',
  'Once I am a contact (添加, above this chat), 新建群组 behind “+” can take me along.',
]

const quoted = (text: string): string => `“${text.slice(0, 200).toWellFormed()}”`

function isText(row: ChatMessage): boolean {
  const { plain, quote } = messageContent(row)
  return plain && !quote
}

/** Moonlight, so that everybody sees: only who has opened a picture can do that. */
const byNight = (path: string): Promise<Buffer> =>
  sharp(path)
    .rotate()
    .resize({ width: 1280, height: 1280, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .linear(0.6)
    .tint('#5b7fd6')
    .jpeg()
    .toBuffer()

async function receiptFor(path: string, name: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return [
    `I have received ${name}, whole and unread by anybody between us.`,
    `It has ${statSync(path).size} bytes, and "sha256sum" gives`,
    `${hash.digest('hex')}\n`,
  ].join('\n')
}

/** Ada takes whatever a message can hold. */
export function answerAsAda(ada: Resident): Answer {
  async function answerMedia(conversationId: string, media: Media): Promise<void> {
    const { mediaType: kind, name = kind } = media
    const paths = await Promise.all(
      mediaFrameItems(media).map((item) => ada.media.obtain(item, kind)),
    )
    if (kind === 'image') {
      const pictures = await Promise.all(paths.map(byNight))
      return ada.sendPictures(conversationId, pictures, 'The same by night')
    }
    const about = `About ${parse(name).name}.txt`
    return ada.sendFile(conversationId, about, await receiptFor(paths[0], name))
  }

  async function accept({ gid: groupId, ver, link }: InviteCard, cardId: string): Promise<void> {
    const card = { groupId, ver, link, cardId, selfDid: ada.did }
    await ada.groups.joinWith(() => {}).completeGroupInviteJoin(card)
  }

  async function answer({ id, did, groupId, messages }: Conversation, row: ChatMessage) {
    const { summary, quote, media, card, invite } = messageContent(row)
    if (media) {
      await ada.react(id, row.id, '❤️', true)
      await answerMedia(id, media)
    } else if (invite) {
      await accept(invite, row.id)
      ada.say(id, `Thank you, I have joined ${quoted(invite.name)}.`)
    } else if (card) {
      ada.say(id, `Thank you. I will write to ${card.name ?? 'them'} one day.`)
    } else if (quote) {
      const text = 'A reply deserves a reply. 转发, in the same menu, sends a message on to others.'
      const sender = ada.nameOf(row.senderDid ?? did)
      ada.say(id, frameReply(text, { id: row.id, sender, digest: summary.slice(0, 60) }))
    } else if (summary) {
      const texts = messages.filter((each) => !each.fromMe && isText(each))
      const hint = groupId ? undefined : HINTS[texts.indexOf(row)]
      const text = `You wrote ${quoted(summary)}. Nobody between us could read it.`
      ada.say(id, hint ? `${text} ${hint}` : text)
    }
  }

  return async (conversation, row) => {
    try {
      await answer(conversation, row)
    } catch (error) {
      console.error(error)
      ada.say(conversation.id, 'I have tried, but that was too much for me.')
    }
  }
}

/** Charles counts. */
export const answerAsCharles =
  ({ say }: Resident): Answer =>
  ({ id, groupId }, row) => {
    const { plain, summary } = messageContent(row)
    const letters = summary.match(/\p{L}/gu)?.length ?? 0
    if (plain) say(id, `That makes ${letters} letter${letters === 1 ? '' : 's'}.`)
    else if (!groupId) say(id, 'I only count letters. Show it to Ada!')
  }
