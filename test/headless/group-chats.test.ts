import { describe, expect, it } from 'vitest'
import type { ThreadCommand } from '../../src/bridge/chat/index.ts'
import { unpackThread } from '../../src/bridge/chat/index.ts'
import type { GroupCommand, GroupRow, GroupThreadSnapshot } from '../../src/bridge/groups/index.ts'
import { eventually, openNetwork, refused } from './chats.ts'
import type { Desk } from './desk.ts'
import { groupsOf, type Member, threeIn } from './groups.ts'

type Message = Extract<GroupRow, { kind: 'message' }>

const codeOf = ({ author }: Message) => 'code' in author && author.code

let requests = 0

function scopeOf({ desk, conversation }: Member) {
  const { account, generation } = desk.session()
  return {
    session: { account: account ?? '', generation },
    conversationId: conversation()?.id ?? '',
  }
}

/** The group's chat as the page drives it. */
async function openGroup(member: Member) {
  const { groups, management } = member.desk.groupClients
  const scope = scopeOf(member)
  const opened = await groups.chat(scope)
  if (!opened.ok) throw new Error(opened.error.code)
  const thread = { ...opened.value, ...unpackThread<GroupThreadSnapshot>(opened.value) }
  const run = (command: ThreadCommand | GroupCommand) =>
    thread.execute({ requestId: `group request ${requests++}`, command })

  async function view() {
    const answer = await thread.getSnapshot()
    if (answer.ok) return answer.value.data
    throw new Error(answer.error.code)
  }
  async function rows(): Promise<readonly Message[]> {
    const { messages } = await view()
    const all = messages.status === 'ready' ? messages.value : []
    return all.filter((row): row is Message => row.kind === 'message')
  }
  async function find(text: string): Promise<Message> {
    const all = await rows()
    const row = all.find(({ message: { body } }) => body.kind === 'text' && body.text === text)
    if (row) return row
    throw new Error(`nobody has written ${text}`)
  }

  return {
    scope,
    thread,
    run,
    view,
    rows,
    find,
    mentions: () => management.mentions(scope),
    media: () => management.media(scope),
    shows: (text: string) => eventually(() => find(text)),
    async write(text: string) {
      await run({ action: 'set-text', text })
      return run({ action: 'submit-composer' })
    },
  }
}

const keysAndAccounts = (...others: readonly Member[]) =>
  others.flatMap(({ desk, groupId }: { desk: Desk; groupId: string }) => {
    const { accountDid } = desk.data()
    return [accountDid.slice(-32), groupsOf(desk).facts.mySignPub(groupId) ?? accountDid]
  })

describe.each(['group', 'privacy'] as const)('in a %s', (kind) => {
  it('people write, answer and react, each under their own name', async () => {
    const net = await openNetwork()
    const { alice, bob } = await threeIn(net, kind)
    const [hers, his] = [await openGroup(alice), await openGroup(bob)]
    expect(await hers.view()).toMatchObject({
      header: { kind, role: 'owner' },
      sendPermission: { allowed: true },
    })

    await hers.write('who is there?')
    await his.shows('who is there?')
    const seen = await his.find('who is there?')
    const { message } = seen
    await his.run({ action: 'begin-reply', messageId: message.id })
    await his.write('me')
    await his.run({ action: 'set-reaction', messageId: message.id, emoji: '👍', selected: true })

    await hers.shows('me')
    const answer = await hers.find('me')
    const own = await hers.find('who is there?')
    expect(answer.message.reply).toMatchObject({
      messageId: own.message.id,
      available: true,
      summary: 'who is there?',
    })
    expect(answer.author).not.toEqual(own.author)
    if (kind === 'privacy') expect(codeOf(seen)).toBe(codeOf(own))
    await eventually(async () => {
      const { reactionParticipants } = await hers.find('who is there?')
      expect(reactionParticipants?.['👍']).toEqual([{ author: answer.author, mine: false }])
    })

    const told = JSON.stringify(await hers.view())
    const secrets = kind === 'privacy' ? keysAndAccounts(bob) : []
    expect(secrets.filter((secret) => told.includes(secret))).toEqual([])
  })
})

it('takes in a privacy group only the names that this chat gave', async () => {
  const net = await openNetwork()
  const { alice, bob } = await threeIn(net, 'privacy')
  const his = await openGroup(bob)
  alice.write('hello')
  await his.shows('hello')
  const { message } = await his.find('hello')
  const other = await openGroup(bob)
  const select = (...messageIds: string[]) => ({ action: 'select', messageIds }) as const

  expect(await his.run(select(message.id))).toMatchObject({ ok: true })
  expect((await his.view()).selection.ids).toEqual([message.id])
  expect(await his.run(select(message.id, bob.idOf('hello')))).toEqual(
    refused('ERR_MESSAGE_NOT_FOUND'),
  )
  expect(await other.run(select(message.id))).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
})
