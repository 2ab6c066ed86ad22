// Takes pictures of the page's screens: `node src/renderer/testing/shots.ts FOLDER`. With
// `--languages` it takes those that are there in every language, or with `--languages de th` in
// some, and names each text that is cut off or lies on another.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import type { Page } from 'playwright-core'
import type { ConversationListData } from '../../bridge/conversations/index.ts'
import { fakeMessage } from './fake-chat.ts'
import { groupJoining } from './group-invite-shots.ts'
import { groupChats } from './group-shots.ts'
import { login } from './login-shots.ts'
import { media } from './media-shots.ts'
import { openChat } from './open-chat.ts'
import { ACCOUNT, openBrowser } from './open-page.ts'
import { shootLanguages } from './shots-in-languages.ts'

/**
 * Has to be awaited before the next step, or that step would change the screen while the picture
 * is taken.
 */
type Shoot = (name: string) => Promise<unknown>

/**
 * Points at the first message of a list, since both lists below number their messages from 0.
 */
const reply = { messageId: '0', author: '你', summary: '周五一起吃饭吗？', available: true }
const own = { fromMe: true, timestamp: Date.now() }
/**
 * Given to every message of both lists, so that the menu of any of them can offer these.
 */
const actions = ['delete-local', 'reply', 'copy', 'forward', 'select', 'react', 'edit'] as const
const reactions = [
  { emoji: '❤️', count: 2, mine: true },
  { emoji: '👍', count: 1, mine: false },
  { emoji: '🥹', count: 120, mine: false },
]

/** One of each kind of bubble. */
const MESSAGES = [
  fakeMessage({ text: Array.from({ length: 40 }, (_, line) => `第 ${line + 1} 行`).join('\n') }),
  fakeMessage({
    text: '好啊，七点在老地方见。\n要是下雨就改到公司楼下那家，我先去占位子。',
    reply,
  }),
  fakeMessage({ body: { kind: 'undecryptable' } }),
  fakeMessage({ body: { kind: 'unsupported' } }),
  fakeMessage({ text: 'مرحبا، كيف حالك اليوم؟', editedAt: 1 }),
  fakeMessage({ body: { kind: 'call', mediaType: 'video', result: 'missed' } }),
  fakeMessage({
    ...own,
    body: { kind: 'call', mediaType: 'audio', result: 'answered', durationMs: 125_000 },
  }),
  fakeMessage({
    ...own,
    status: 'read',
    text: 'A longer text wraps at the cap. '.repeat(3),
    reactions,
  }),
  fakeMessage({ ...own, status: 'delivered', text: '没问题 👍', reply, editedAt: 1, reactions }),
  fakeMessage({ ...own, status: 'sent', text: '我出发了' }),
  fakeMessage({ ...own, status: 'failed', text: '地铁里没有信号' }),
  fakeMessage({ ...own, status: 'sending', text: '到了' }),
].map((message, index) => ({ ...message, id: String(index), actions }))

/**
 * The order counts: in the dialog for forwarding the second becomes a group, the third can't be
 * selected, and the first is the one that gets ticked.
 */
const FORWARD_TARGETS = ['李雷', '周末徒步小分队', '王芳']

/**
 * The whole name has to match. Playwright refuses to click when several elements fit, and a part
 * of a name would fit more of them.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

/** All that can be done with the messages of an open chat. */
async function messages(page: Page, shoot: Shoot): Promise<void> {
  // Ids are places in the list, counted from 0: 8 is the delivered reply with reactions, 9 the
  // sent message after it. A message put in before them shifts these numbers.
  const bubble = (id: number) => page.locator(`[data-message-id="${id}"] .bubble`)
  await openChat(page, MESSAGES)
  await bubble(8).click({ button: 'right' })
  await shoot('message-menu')
  await press(page, '更多')
  await shoot('message-reactions')
  await page.keyboard.press('Escape')
  await press(page, '发送失败')
  await shoot('message-failed')
  await page.keyboard.press('Escape')
  await press(page, '表情')
  await shoot('composer-emoji')
  await page.keyboard.press('Escape')
  // The selection begins at message 9, and the checkbox then adds message 8, which is found by its
  // text.
  await bubble(9).click({ button: 'right' })
  await page.getByRole('menuitem', { name: '选择' }).click()
  await page.getByRole('checkbox', { name: /没问题/ }).check()
  await shoot('message-selection')
  await press(page, '删除')
  await shoot('message-deletion')
  await page.keyboard.press('Escape')
  // This function runs in the page and can't see the constants here, so the names are handed over
  // as an argument.
  await page.evaluate((names) => {
    const thread = program.chat.thread()
    thread.targets.recent = names.map((name, index) => ({
      id: name,
      name,
      kind: index === 1 ? 'group' : 'direct',
      selectable: index !== 2,
    }))
    // The targets are set before this, so that they are there when the state turns to choosing.
    thread.change({ forward: { status: 'choosing', messageIds: ['1'] } })
  }, FORWARD_TARGETS)
  await page.getByRole('checkbox', { name: FORWARD_TARGETS[0] }).click()
  await shoot('message-forward')
  // The outcome is written into the state without sending anything: three names give three failed
  // items, all for message 1.
  await page.evaluate((names) => {
    const failed = { status: 'failed', error: { code: 'ERR_SEND_FAILED' } } as const
    const items = names.map((targetId) => ({ messageId: '1', targetId, ...failed }))
    program.chat.thread().change({ forward: { status: 'partial-failure', batchId: '1', items } })
  }, FORWARD_TARGETS)
  await shoot('message-forward-failed')
}

/**
 * The order matters towards the end: the empty and the failed list replace the conversations, so
 * whatever clicks on one of them has to come before.
 */
async function workspace(page: Page, shoot: Shoot): Promise<void> {
  // Replaces the whole list of conversations in the page. The list travels as an argument and so
  // has to be plain data.
  const publish = (list: ConversationListData) =>
    page.evaluate((list) => program.conversations.query.publish(list), list)
  await shoot('workspace')
  await page.getByRole('button', { name: /徒步/ }).click({ button: 'right' })
  await shoot('conversation-menu')
  await page.getByRole('menuitem', { name: '删除' }).click()
  await shoot('conversation-delete')
  await press(page, '取消')
  await press(page, '新建聊天')
  await shoot('create-menu')
  await page.keyboard.press('Escape')
  await openChat(page, MESSAGES)
  await shoot('chat')
  await page.getByRole('button', { name: '展开' }).scrollIntoViewIfNeeded()
  // Two line breaks make a draft of three lines, for a composer higher than usual.
  await page.getByRole('textbox', { name: '输入消息' }).fill('写到\n第三行\n的草稿')
  await press(page, '语音通话')
  await shoot('chat-folded')
  // Puts a reply into the composer and has the program refuse to submit it. Other actions get
  // `undefined` and aren't refused. It must be in place before the button for sending is pressed.
  await page.evaluate((target) => {
    const thread = program.chat.thread()
    thread.change({ composer: { mode: 'reply', text: '很长的话', target } })
    thread.refuse = ({ action }) =>
      action === 'submit-composer' ? 'ERR_MESSAGE_TOO_LONG' : undefined
  }, reply)
  await press(page, '发送')
  await shoot('chat-too-long')
  await page.keyboard.press('Escape')
  await page.evaluate(() => program.chat.thread().query.emit({ kind: 'invalidated' }))
  await shoot('chat-failed')
  await press(page, '设置')
  await shoot('settings')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /匿名树洞/ }).click()
  await shoot('group')
  // An empty list that is `ready` differs from one that failed, which comes next with an error in
  // place of a value.
  await publish({ connection: 'connecting', conversations: { status: 'ready', value: [] } })
  await shoot('empty')
  const error = { code: 'ERR_CONVERSATIONS_TRANSPORT' } as const
  await publish({ connection: 'failed', conversations: { status: 'failed', error } })
  await shoot('list-failed')
}

async function contacts(page: Page, shoot: Shoot): Promise<void> {
  await press(page, '联系人')
  await shoot('contacts')
  await press(page, '排序')
  await shoot('contacts-sort')
  await page.getByRole('menuitemradio', { name: '按姓名' }).click()
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await shoot('contacts-by-name')
  await press(page, '更多')
  await shoot('contact-menu')
  await page.getByRole('menuitem', { name: '编辑备注名' }).click()
  await shoot('contact-remark')
  await press(page, '取消')
  await press(page, '更多')
  await page.getByRole('menuitem', { name: '删除联系人' }).click()
  await shoot('contact-remove')
  // Confirms the removal, so this contact is gone for the rest of the visit. Other visits load
  // their own page with a new program and aren't affected.
  await press(page, '删除')
  await shoot('contact-removed')
  const search = page.getByRole('textbox', { name: '搜索', exact: true })
  // The search starts with Enter, not while typing, so each query needs both steps.
  await search.fill('lei')
  await search.press('Enter')
  await shoot('contacts-found')
  await search.fill('nobody')
  await search.press('Enter')
  await shoot('contacts-not-found')
  await search.fill('')
  await press(page, '新建联系人')
  await shoot('lookup')
  const lookup = page.getByRole('textbox', { name: '搜索 DID / 用户名' })
  // Four letters give the picture of a query that is too short; the eight of the next one are
  // enough, and its result is waited for.
  await lookup.fill('xiao')
  await shoot('lookup-too-short')
  await lookup.fill('xiaohong')
  await page.getByRole('button', { name: /xiaohong/ }).waitFor()
  await shoot('lookup-found')
  await page.getByRole('button', { name: /xiaohong/ }).click()
  await shoot('stranger')
  await press(page, '添加为联系人')
  await shoot('contact-add')
}

/** The people of open chats. */
async function people(page: Page, shoot: Shoot): Promise<void> {
  // Finds a conversation by a part of its button's name, unlike `press`, which wants the whole.
  // That is why `press` with the same name can reach another button once the chat is open.
  const chat = (name: string) => page.getByRole('button', { name: new RegExp(name) }).click()
  await chat('韩梅梅')
  await press(page, '聊天信息')
  await shoot('chat-info')
  // Looks only inside the side panel, as the rest of the page may have a button of the same name.
  await page.getByRole('complementary').getByRole('button', { name: '更多' }).click()
  await shoot('chat-info-menu')
  await page.keyboard.press('Escape')
  await press(page, '编辑')
  await shoot('chat-info-edit')
  await press(page, '取消')
  await page.getByRole('complementary').getByRole('button', { name: '关闭' }).click()
  await press(page, '韩梅梅')
  await shoot('chat-card')
  await chat('新朋友')
  await shoot('chat-stranger')
  await press(page, '小红')
  await shoot('chat-card-stranger')
  await press(page, '聊天信息')
  await shoot('chat-info-stranger')
  await page.getByRole('complementary').getByRole('button', { name: '关闭' }).click()
  await page
    .getByRole('button', { name: /为联系人$/ })
    .first()
    .click()
  await shoot('chat-page')
  // The id is `f6` with 30 zeros after it, 32 characters in all, and has to be that of the contact
  // whose chat is open.
  await page.evaluate(() => program.contacts.change('f6'.padEnd(32, '0'), { blocked: true }))
  await shoot('chat-blocked')
}

/**
 * An open invitation to a group that isn't private. The cards below spread it and override single
 * fields, as for the expired one with no members.
 */
const invite = {
  kind: 'group-invite',
  name: '周末徒步',
  groupId: 'c0ffee'.padEnd(32, '0'),
  privacy: false,
  memberCount: 12,
  state: 'open',
  expired: false,
} as const
const url = 'https://www.example.org/trails/west'

/** What messages bring besides words. */
const CARDS = [
  fakeMessage({ body: { kind: 'contact', did: ACCOUNT, name: '李雷' }, reactions }),
  fakeMessage({ ...own, status: 'read', body: { kind: 'contact', did: ACCOUNT, name: 'Lucy' } }),
  fakeMessage({ body: invite }),
  fakeMessage({ body: { ...invite, privacy: true, state: 'expired', memberCount: 0 } }),
  fakeMessage({ ...own, status: 'sent', body: invite }),
  fakeMessage({
    text: `周六走这条路线吧 ${url}`,
    linkPreview: {
      url,
      title: '西山步道：从山门到观景台',
      description: '全程九公里，沿途有三处补给点。雨后路滑，请穿防滑的鞋子，并在天黑之前下山。',
    },
  }),
  fakeMessage({
    ...own,
    status: 'read',
    text: url,
    linkPreview: { url, title: 'West trail' },
    reply,
  }),
  fakeMessage({ ...own, status: 'delivered', text: url }),
].map((message, index) => ({ ...message, id: String(index), actions }))

async function cards(page: Page, shoot: Shoot): Promise<void> {
  await openChat(page, CARDS)
  await shoot('cards')
  await page.getByRole('button', { name: '加入群聊' }).scrollIntoViewIfNeeded()
  await shoot('cards-above')
  // Several cards can have this button, so the first is taken; without that Playwright would
  // refuse to choose.
  await page.getByRole('button', { name: '查看' }).first().click()
  await shoot('card-details')
}

/** The way to a new group. */
async function groupCreation(page: Page, shoot: Shoot): Promise<void> {
  // Needs the button for a new chat within reach, so an earlier group has to be left before it is
  // called again.
  const begin = async (kind: string) => {
    await press(page, '新建聊天')
    await page.getByRole('menuitem', { name: kind }).click()
  }
  await begin('新建群组')
  for (const name of ['李雷', 'Person 3']) await page.getByRole('checkbox', { name }).click()
  await shoot('group-members')
  await page.getByRole('textbox', { name: /搜索 DID/ }).fill('nobody')
  await shoot('group-members-not-found')
  // The search that found nobody is still in its field; the two people ticked before it are the
  // ones to go on with.
  await press(page, '下一步')
  await page.getByRole('textbox', { name: '群名称' }).fill('周末徒步')
  await shoot('group-details')
  await press(page, '点击设置群头像')
  await shoot('group-picture-menu')
  await page.getByRole('menuitem', { name: '选择头像' }).click()
  await page.getByRole('button', { name: '情绪 2' }).click()
  await shoot('group-pictures')
  await press(page, '设为头像')
  await shoot('group-with-picture')
  await press(page, '创建')
  await shoot('group-creating')
  // Sets the failure by hand after the picture of the creation under way, so that both states are
  // sure to be seen.
  await page.evaluate(() => {
    const error = { code: 'ERR_GROUP_CREATE_FAILED' } as const
    program.groupCreation.change({ progress: { status: 'create-failed', requestId: '1', error } })
  })
  await shoot('group-create-failed')
  // Leaves the failed group, so that the second kind can be begun from the menu.
  await press(page, '返回')
  await begin('新建隐私群')
  await shoot('privacy-group-details')
}

/**
 * Each entry pairs a visit with the options of its page. The login goes without an account, since
 * with one somebody would be signed in already. The ten visits at two sizes make twenty pages.
 */
const VISITS = [
  [login, {}],
  [workspace, { account: ACCOUNT }],
  [contacts, { account: ACCOUNT }],
  [messages, { account: ACCOUNT }],
  [people, { account: ACCOUNT }],
  [cards, { account: ACCOUNT }],
  [media, { account: ACCOUNT }],
  [groupCreation, { account: ACCOUNT }],
  [groupChats, { account: ACCOUNT }],
  [groupJoining, { account: ACCOUNT }],
] as const

/**
 * The flag takes no value, so language codes after it count as positionals, just like the folder.
 */
const { values, positionals } = parseArgs({
  options: { languages: { type: 'boolean' } },
  allowPositionals: true,
})
/**
 * The first positional is the folder even with the flag: `out --languages de th` gives `out` and
 * the two codes, while `--languages de th` alone would save into `de` and take only `th`.
 */
const [folder = '.', ...languages] = positionals
const browser = await openBrowser()

/**
 * The name becomes the file's name, so two shots of one name in a run would leave only the later
 * picture.
 */
async function save(page: Page, name: string): Promise<void> {
  await page.waitForTimeout(400) // until what fades has come to rest
  await page.screenshot({ path: join(folder, `${name}.png`) })
}

if (values.languages) await shootLanguages(browser, languages, save)
else {
  // Each screen is taken at both sizes, with the size at the end of the name: `chat` gives
  // `chat-usual.png` and `chat-least.png`.
  for (const size of ['usual', 'least'] as const) {
    for (const [visit, options] of VISITS) {
      const page = await browser.open(size, options)
      await visit(page, (name) => save(page, `${name}-${size}`))
    }
  }
}
// Comes after all visits, as it also deletes the temporary folder from which the pages were
// loaded.
await browser.close()
