/*
 * Takes pictures of group chats and of the media shared in them. The same talk is put into the
 * page's histories under the id of a conversation, which is then opened by a click. From there the
 * pictures follow typing, refused permissions or tabs. The ids of the messages matter, as the fake
 * groups derive the writers from them.
 */
import type { Page } from 'playwright-core'
import { fakeMessage } from './fake-chat.ts'

type Shoot = (name: string) => Promise<unknown>

const reactions = [
  { emoji: '👍', count: 2, mine: false },
  { emoji: '❤️', count: 1, mine: true },
]
const own = { fromMe: true, status: 'read' } as const
/**
 * Quoted twice in the talk, once as available and once with that turned off.
 */
const reply = { messageId: '0', author: '李雷', summary: '周六几点集合？', available: true }

/** By several people, of whom each but the last writes twice. */
const TALK = [
  fakeMessage({ text: '周六几点集合？' }),
  fakeMessage({ text: '我带水和帽子', reactions }),
  fakeMessage({ text: '七点在山门', reply }),
  fakeMessage({ text: '好', reply: { ...reply, available: false } }),
  fakeMessage({ body: { kind: 'undecryptable' } }),
  fakeMessage({ text: '别忘了地图', ...own }),
  fakeMessage({ text: '不见不散', ...own, reactions }),
  fakeMessage({ text: '收到 👍' }),
].map((message, index) => ({
  ...message,
  id: `${index}`,
  actions: ['delete-local', 'reply', 'copy', 'forward', 'select', 'react'],
}))

/**
 * The history has to be there before the click that opens the conversation. It travels as JSON
 * text and is parsed in the page; void keeps evaluate from returning the map. The wait for an
 * author's name shows that the messages have been drawn.
 */
async function open(page: Page, id: string): Promise<void> {
  await page.evaluate(
    ([id, history]) => void program.chat.histories.set(id, JSON.parse(history)),
    [id, JSON.stringify({ messages: TALK })],
  )
  await page.locator(`[data-conversation-id="${id}"]`).click()
  await page.locator('.author-name').first().waitFor()
}

/** What sets the chats of groups apart. */
export async function groupChats(page: Page, shoot: Shoot): Promise<void> {
  // Conversation 5 is the one that the fake groups present as a privacy group; 4 is an ordinary
  // one.
  await open(page, '5')
  await shoot('privacy-group-chat')
  await open(page, '4')
  await shoot('group-chat')
  // Typed key by key, so that the field gets keyboard events as from a user; the list of
  // candidates opens in answer.
  await page.locator('textarea').pressSequentially('@')
  await page.getByRole('listbox').waitFor()
  await shoot('group-mentions')
  // Takes the @ out again, so that the refusals below don't show it.
  await page.locator('textarea').fill('')
  const mute = { scope: 'all' } as const
  for (const refusal of [
    { reason: 'muted', mute },
    { reason: 'key-recovering' },
    { reason: 'loading' },
  ] as const) {
    // Each refusal replaces the whole permission, so the mute of the first doesn't linger in the
    // next ones.
    const sendPermission = { allowed: false, ...refusal } as const
    await page.evaluate((changes) => program.groups.change('4', changes), { sendPermission })
    await shoot(`group-${refusal.reason}`)
  }
}

/** What was shared in a group, in the system's language. None of it is found by its texts. */
export async function groupMedia(page: Page, shoot: Shoot): Promise<void> {
  await open(page, '4')
  await page.locator('.chat-header button').last().click()
  await page.locator('[data-group-info-row="media"]').click()
  const tabs = page.getByTestId('group-media').getByRole('tab')
  // Named by position, so the pictures keep their names in any language.
  for (const [index, tab] of (await tabs.all()).entries()) {
    await tab.click()
    await shoot(`group-media-${index}`)
  }
}
