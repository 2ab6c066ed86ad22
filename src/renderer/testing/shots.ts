// Takes pictures of the page's screens: `node src/renderer/testing/shots.ts FOLDER`.
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { ConversationListData } from '../../bridge/conversations/index.ts'
import type { PairLoginState } from '../../bridge/login/index.ts'
import { fakeMessage } from './fake-chat.ts'
import { openChat } from './open-chat.ts'
import { ACCOUNT, openBrowser } from './open-page.ts'

type Shoot = (name: string) => Promise<unknown>

const reply = { messageId: '0', author: '你', summary: '周五一起吃饭吗？', available: true }
const own = { fromMe: true, timestamp: Date.now() }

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
  fakeMessage({ ...own, status: 'read', text: 'A longer text wraps at the cap. '.repeat(3) }),
  fakeMessage({ ...own, status: 'delivered', text: '没问题 👍', reply }),
  fakeMessage({ ...own, status: 'sent', text: '我出发了' }),
  fakeMessage({ ...own, status: 'failed', text: '地铁里没有信号' }),
  fakeMessage({ ...own, status: 'sending', text: '到了' }),
].map((message, index) => ({ ...message, id: String(index) }))

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function login(page: Page, shoot: Shoot): Promise<void> {
  const publish = (state: PairLoginState) =>
    page.evaluate((state) => program.pairLogin.publish(state), state)
  for (const [index, theme] of ['一键登录', '私密对话', '身份自主', '多端同步'].entries()) {
    await press(page, theme)
    await shoot(`welcome-${index}`)
  }
  await press(page, '简体中文')
  await shoot('languages')
  await page.keyboard.press('Escape')
  await press(page, '开始使用')
  await shoot('code')
  const attemptId = 'attempt-1'
  await publish({ phase: 'expired', attemptId })
  await shoot('code-expired')
  await publish({ phase: 'failed', attemptId, error: { code: 'ERR_PAIR_AUTHORIZATION' } })
  await shoot('code-refused')
}

async function workspace(page: Page, shoot: Shoot): Promise<void> {
  const publish = (list: ConversationListData) =>
    page.evaluate((list) => program.conversations.query.publish(list), list)
  await shoot('workspace')
  await openChat(page, MESSAGES)
  await shoot('chat')
  await page.getByRole('button', { name: '展开' }).scrollIntoViewIfNeeded()
  await page.getByRole('textbox', { name: '输入消息' }).fill('写到\n第三行\n的草稿')
  await press(page, '语音通话')
  await shoot('chat-folded')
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
  await publish({ connection: 'connecting', conversations: { status: 'ready', value: [] } })
  await shoot('empty')
  const error = { code: 'ERR_CONVERSATIONS_TRANSPORT' } as const
  await publish({ connection: 'failed', conversations: { status: 'failed', error } })
  await shoot('list-failed')
}

const arabic = (_: Page, shoot: Shoot) => shoot('arabic')

const [, , folder = '.'] = process.argv
const browser = await openBrowser()
for (const size of ['usual', 'least'] as const) {
  for (const [visit, options] of [
    [login, {}],
    [workspace, { account: ACCOUNT }],
    [arabic, { locale: 'ar' }],
  ] as const) {
    const page = await browser.open(size, options)
    await visit(page, async (name) => {
      await page.waitForTimeout(400) // until what fades has come to rest
      await page.screenshot({ path: join(folder, `${name}-${size}.png`) })
    })
  }
}
await browser.close()
